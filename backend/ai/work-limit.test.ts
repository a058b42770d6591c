/*
 * Checks with fake timers that a pause doesn't use up the limit.
 */
import { expect, test, vi } from 'vitest'
import { WorkLimit } from './work-limit.ts'

test("an agent's time limit stops while the agent waits", () => {
  vi.useFakeTimers()
  const end = vi.fn()
  const limit = new WorkLimit(1000, end)
  vi.advanceTimersByTime(900)
  limit.pause()
  vi.advanceTimersByTime(3_600_000)
  limit.run()
  // Of 1000 ms, 900 are used, so 99 more fall just short.
  vi.advanceTimersByTime(99)
  expect(end).not.toHaveBeenCalled()
  vi.advanceTimersByTime(2)
  expect(end).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
