/** The last one is used for every further try. */
const RETRY_DELAYS_MS = [2000, 5000, 10_000, 30_000]

export interface RetryLadder {
  /** Tries again in a while, unless a try is already waiting. */
  schedule: () => void
  /** The next failure starts with the shortest wait again. */
  succeeded: () => void
}

/** Repeats what failed without being asked, waiting longer from time to time. */
export function createRetryLadder(run: () => void): RetryLadder {
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    schedule() {
      if (timer !== undefined) return
      const wait = RETRY_DELAYS_MS[failures++] ?? RETRY_DELAYS_MS.at(-1)
      timer = setTimeout(() => {
        timer = undefined
        run()
      }, wait)
    },
    succeeded() {
      clearTimeout(timer)
      timer = undefined
      failures = 0
    },
  }
}
