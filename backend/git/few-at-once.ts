import { availableParallelism } from 'node:os'

/**
 * After this time, a running call no longer counts towards the limit, so that a slow hook or a huge repository doesn't block
 * others.
 */
const LONG_MS = 1000

/**
 * Limits how many git processes start at once, because each start blocks this process. The newest call goes first: a person is
 * waiting for it, while older ones, such as a list of all repositories, can wait.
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
