import { availableParallelism } from 'node:os'

/** Who takes longer, be it for a hook or a huge repository, keeps nobody waiting any more. */
const LONG_MS = 1000

/**
 * Lets only so many programs start at once: each start holds up the process that does it. What was asked last goes first, as
 * somebody looks at it now; a list of all repositories can wait.
 */
export function createFewAtOnce(places = Math.max(4, availableParallelism())) {
  const waiting: (() => void)[] = []
  let taken = 0
  return async <T>(run: () => Promise<T>): Promise<T> => {
    if (taken < places) taken++
    else await new Promise<void>(begin => waiting.push(begin))
    let isLeaving = false
    const leave = () => {
      if (isLeaving) return
      isLeaving = true
      const next = waiting.pop()
      if (next) next()
      else taken--
    }
    const tooLong = setTimeout(leave, LONG_MS)
    try {
      return await run()
    } finally {
      clearTimeout(tooLong)
      leave()
    }
  }
}
