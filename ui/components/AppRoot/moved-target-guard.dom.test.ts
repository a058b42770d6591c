import { effectScope } from 'vue'
import { expect, test, vi } from 'vitest'
import { useMovedTargetGuard } from './useMovedTargetGuard.ts'

test('a press is left out on what has come there while the hand was on its way', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  scope.run(useMovedTargetGuard)
  let pressed = 0
  const close = document.createElement('button')
  close.addEventListener('click', () => pressed++)
  document.body.append(close)
  let left = 70
  close.getBoundingClientRect = () => new DOMRect(left, 0, 20, 20)

  const tell = (type: string, clientX: number, detail = 1) =>
    close.dispatchEvent(
      new MouseEvent(type, { clientX, clientY: 10, detail, bubbles: true, cancelable: true }),
    )
  function press(clientX: number, count = 1): number {
    pressed = 0
    for (const type of ['pointermove', 'pointerdown', 'click'])
      tell(type, clientX, type === 'click' ? count : 0)
    return pressed
  }
  function moveAndPress({ to, after = 100 }: { to: number; after?: number }): number {
    vi.advanceTimersByTime(1000)
    tell('pointermove', 5)
    vi.advanceTimersByTime(100)
    left = to
    vi.advanceTimersByTime(after)
    return press(to + 10)
  }

  expect(moveAndPress({ to: 100 })).toBe(0)
  expect(press(110, 2)).toBe(0)
  expect(press(110)).toBe(1)
  expect(moveAndPress({ to: 150, after: 750 })).toBe(1)
  expect(moveAndPress({ to: 153 })).toBe(1)
  expect(moveAndPress({ to: 200 })).toBe(0)
  // Keys press without a pointer.
  tell('click', 0, 0)
  expect(pressed).toBe(1)

  // Who scrolls to it knows that it moves.
  vi.advanceTimersByTime(1000)
  tell('pointermove', 5)
  vi.advanceTimersByTime(100)
  tell('wheel', 5)
  left = 300
  expect(press(310)).toBe(1)
  scope.stop()
  close.remove()
  vi.useRealTimers()
})
