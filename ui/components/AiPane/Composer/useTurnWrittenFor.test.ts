/*
 * Checks for how long after a failure a follow-up still counts as written for the turn that ran.
 * The session fails first, then the prompt is changed after each pause on a faked clock.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useTurnWrittenFor } from './useTurnWrittenFor.ts'

afterEach(() => void vi.useRealTimers())

// Pauses are in milliseconds. After 400 the limit moves from 700 to 1100, so a change at 1300 is
// too late. Eight pauses of 400 push the limit up to 2500 at most, which the change at 2800
// misses.
test.each([
  ['sent just as the turn fails', 't1', [100], true],
  ['written on without a pause', 't1', [400, 400, 400, 400], true],
  ['written on for so long that the failure was seen', 't1', Array.from({ length: 8 }, () => 400), false],
  ['sent once the failure can have been read', 't1', [400, 900], false],
  ['written in another thread that had failed', 't2', [100], false],
])('a follow-up %s', async (_, threadId, pauses, expected) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const session = shallowRef({ threadId: 't1', status: 'streaming' } as PageAiSession)
  const scope = effectScope()
  const turn = scope.run(() => useTurnWrittenFor(() => session.value))!
  expect(turn.isOn()).toBe(true)
  session.value = { threadId, status: 'error' } as PageAiSession
  // The watcher has to see the failure before the clock moves, as it takes the time of the failure
  // from it.
  await nextTick()
  for (const pause of pauses) {
    vi.advanceTimersByTime(pause)
    turn.writeOn()
  }
  expect(turn.isOn()).toBe(expected)
  scope.stop()
})
