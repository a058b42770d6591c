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

/** Whether git commands that the person has started are running or waiting in this folder. */
export const hasOrders = (cwd: string): boolean => last.has(cwd)
/** Whether the last queued command is the same. People press a button again if they see no progress. */
export const isRepeated = (cwd: string, what: string): boolean => last.get(cwd)?.what === what
/** Whether another branch will be checked out before the next command runs. That command is then meant for the new branch. */
export const willSwitch = (cwd: string): boolean => last.get(cwd)?.switches === true

/**
 * Runs the git commands of a folder one after another. If the person presses "Commit" while a file is still being staged, the
 * commit includes that file, but no file that is staged later. A command that resolves to false or null has failed.
 */
export async function doInTurn<T>(
  cwd: string,
  work: () => Promise<T>,
  {
    needsAllBefore = false,
    switches = false,
    what,
  }: {
    /** If an earlier command in the queue has failed, this one isn't run. It would act on the wrong files or commit. */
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
/** Waits until no commands are running or waiting in the folder. For commands that need their result, such as push. */
export async function untilDone(cwd: string): Promise<void> {
  while (last.has(cwd)) await last.get(cwd)?.end
}
