/** Delays before the first, second and further attempts. The last one is used for all that follow. */
const RETRY_DELAYS_MS = [2000, 5000, 10_000, 30_000]

export interface RetryLadder {
  /** Runs the next attempt after a delay, unless an attempt is already scheduled. */
  schedule: () => void
  succeeded: () => void
}

/** Repeats a failed action automatically, with growing delays. */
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
