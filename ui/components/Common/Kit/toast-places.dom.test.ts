/*
 * Checks where toasts stand, with effect scopes in place of mounted components. All toasts share
 * one module-wide set of places, so each test must release those it opened, or they would shift
 * the next test's positions.
 */
import { effectScope } from 'vue'
import { expect, test, vi } from 'vitest'
import { useToastPlace } from './toast-places.ts'

function come(): { start: () => number; go: () => void } {
  const scope = effectScope()
  const start = scope.run(() => useToastPlace(() => null))!
  return { start: () => start.value, go: () => scope.stop() }
}

test('a toast keeps its position while others come and go, and all stay on screen', () => {
  const [first, second] = [come(), come()]
  const stands = second.start()
  expect(stands).toBeGreaterThan(first.start())
  first.go()
  const third = come()
  expect([second.start(), third.start() > stands]).toEqual([stands, true])
  // At 46 + 16 = 62 pixels each, 50 toasts overrun the part of the window they may fill, so one
  // takes the gap left at 0.
  const more = Array.from({ length: 50 }, come)
  expect(more.map(({ start }) => start())).toContain(0)
  expect(second.start()).toBe(stands)
  for (const { go } of [second, third, ...more]) go()
})

test('a toast fills the gap of a removed one only after the pointer has rested', () => {
  vi.useFakeTimers()
  const [first, second] = [come(), come()]
  const stands = second.start()
  first.go()
  // Each move comes 600 ms after the last, before the 1000 ms of rest are over, so the wait starts
  // again.
  for (let i = 0; i < 5; i++) {
    vi.advanceTimersByTime(600)
    window.dispatchEvent(new Event('pointermove'))
  }
  expect(second.start()).toBe(stands)
  vi.advanceTimersByTime(1500)
  expect(second.start()).toBe(0)
  second.go()
  vi.useRealTimers()
})
