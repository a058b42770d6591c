import { toErrorMessage } from '@shared/errors.ts'
import { shallowReactive } from 'vue'
import { tellCommitFirst } from './slow-work.ts'

/** Each gives what has failed first since nothing was to be done, or null. */
const last = shallowReactive(new Map<string, Promise<string | null>>())

/** Whether something that a person asked for in this checkout is still to be done. */
export const hasOrders = (cwd: string): boolean => last.has(cwd)

/**
 * What a person asks for in a checkout is done in that order, each with what the one before has left. So a commit takes the file that
 * is still being staged as it is asked for, and not the one that is chosen after it. Work that gives false has failed.
 */
export async function doInTurn<T>(
  cwd: string,
  work: () => Promise<T>,
  /** It would take along what was meant for something else: it is refused once anything before it has failed. */
  { needsAllBefore = false } = {},
): Promise<T> {
  const before = last.get(cwd)
  if (before) tellCommitFirst(cwd)
  let failure: string | null = null
  const run = (before ?? Promise.resolve(null)).then(async failed => {
    failure = failed
    if (needsAllBefore && failed !== null)
      throw new Error(`What you asked for just before was not done. ${failed}`.trim())
    return await work()
  })
  const end = run.then(
    result => failure ?? (result === false ? '' : null),
    (error: unknown) => failure ?? toErrorMessage(error),
  )
  last.set(cwd, end)
  try {
    return await run
  } finally {
    if (last.get(cwd) === end) last.delete(cwd)
  }
}
/** For what concerns the result, such as a push. */
export async function untilDone(cwd: string): Promise<void> {
  while (last.has(cwd)) await last.get(cwd)
}
