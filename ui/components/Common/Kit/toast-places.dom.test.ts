import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { useToastPlace } from './toast-places.ts'

function come(): { start: () => number; go: () => void } {
  const scope = effectScope()
  const start = scope.run(() => useToastPlace(() => null))!
  return { start: () => start.value, go: () => scope.stop() }
}

test('a message stays where it is while others come and go, and none ends up out of sight', () => {
  const [first, second] = [come(), come()]
  const stands = second.start()
  expect(stands).toBeGreaterThan(first.start())
  first.go()
  const third = come()
  expect([second.start(), third.start() > stands]).toEqual([stands, true])
  const more = Array.from({ length: 50 }, () => {
    const next = come()
    setTimeout(next.go)
    return next.start()
  })
  expect(more).toContain(0)
  expect(second.start()).toBe(stands)
})
