import { type Failure, KnownError, toFailure } from '@shared/errors.ts'
import { shallowReactive } from 'vue'
import { tellCommitFirst } from './slow-work.ts'

interface Order {
  what?: string
  switches: boolean
  /** Resolves once this command and those before it are done, with the first failure or null. */
  end: Promise<Failure | null>
}
const last = shallowReactive(new Map<string, Order>())

/** Whether commands of the person are running or queued in this checkout. */
export const hasOrders = (cwd: string): boolean => last.has(cwd)
/** Whether the last queued command is the same. People press a button again if they see no progress. */
export const isRepeated = (cwd: string, what: string): boolean => last.get(cwd)?.what === what
/** Whether a queued command checks out another branch. The next command is then meant for that branch. */
export const willSwitch = (cwd: string): boolean => last.get(cwd)?.switches === true

/**
 * Runs the commands of a checkout one after another. So a commit includes the file that is still being staged when it is pressed,
 * and not the one staged after it. Work that resolves to false or null has failed.
 */
export async function doInTurn<T>(
  cwd: string,
  work: () => Promise<T>,
  {
    needsAllBefore = false,
    switches = false,
    what,
  }: {
    /** Refuses to run if a command before it in the queue failed, as it would act on the wrong files or commit. */
    needsAllBefore?: boolean
    switches?: boolean
    what?: string
  } = {},
): Promise<T> {
  const before = last.get(cwd)
  if (before) tellCommitFirst(cwd)
  let failure: Failure | null = null
  const run = (before?.end ?? Promise.resolve(null)).then(async failed => {
    failure = failed
    if (needsAllBefore && failed)
      throw new KnownError(
        `What you asked for just before was not done. ${failed.message}`.trim(),
        failed.reason,
      )
    return await work()
  })
  const end = run.then(
    result => failure ?? (result === false || result === null ? { message: '' } : null),
    (error: unknown) => failure ?? toFailure(error),
  )
  last.set(cwd, { what, switches: switches || before?.switches === true, end })
  try {
    return await run
  } finally {
    if (last.get(cwd)?.end === end) last.delete(cwd)
  }
}
/** Waits until the checkout's queue is empty, for commands such as push that need its result. */
export async function untilDone(cwd: string): Promise<void> {
  while (last.has(cwd)) await last.get(cwd)?.end
}
