import { type Failure, KnownError, toFailure } from '@shared/errors.ts'
import { shallowReactive } from 'vue'
import { tellCommitFirst } from './slow-work.ts'

interface Order {
  what?: string
  /** Whether another branch is checked out by then. */
  switches: boolean
  /** Gives what has failed first since nothing was to be done, or null. */
  end: Promise<Failure | null>
}
const last = shallowReactive(new Map<string, Order>())

/** Whether something that a person asked for in this checkout is still to be done. */
export const hasOrders = (cwd: string): boolean => last.has(cwd)
/** Whether this is what was asked for last and is still to be done: who sees no sign yet presses again. */
export const isRepeated = (cwd: string, what: string): boolean => last.get(cwd)?.what === what
/** Whether what is asked for next is meant for another branch than the one that is still shown. */
export const willSwitch = (cwd: string): boolean => last.get(cwd)?.switches === true

/**
 * What a person asks for in a checkout is done in that order, each with what the one before has left. So a commit takes the file that
 * is still being staged as it is asked for, and not the one that is chosen after it. Work that gives false or null has failed.
 */
export async function doInTurn<T>(
  cwd: string,
  work: () => Promise<T>,
  {
    needsAllBefore = false,
    switches = false,
    what,
  }: {
    /** It would take along what was meant for something else: it is refused once anything before it has failed. */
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
/** For what concerns the result, such as a push. */
export async function untilDone(cwd: string): Promise<void> {
  while (last.has(cwd)) await last.get(cwd)?.end
}
