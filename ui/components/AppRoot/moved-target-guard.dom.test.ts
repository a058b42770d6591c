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
  // The words beside it press it, too.
  const words = document.createElement('label')
  words.getBoundingClientRect = () => new DOMRect(400, 0, 90, 20)
  words.append(close)
  document.body.append(words)
  vi.advanceTimersByTime(1000)
  tell('pointermove', 5)
  vi.advanceTimersByTime(100)
  let isHeard = false
  words.addEventListener('click', () => (isHeard = true))
  for (const type of ['pointerdown', 'click'])
    words.dispatchEvent(
      new MouseEvent(type, { clientX: 480, clientY: 10, detail: 1, bubbles: true, cancelable: true }),
    )
  expect(isHeard).toBe(true)
  scope.stop()
  words.remove()
  vi.useRealTimers()
})

test('a press is left out on another button that has replaced the one the hand went for', () => {
  vi.useFakeTimers()
  const scope = effectScope()
  scope.run(useMovedTargetGuard)
  const at = { clientX: 10, clientY: 10, bubbles: true, cancelable: true }
  function addButton(name: string): HTMLButtonElement {
    const button = document.createElement('button')
    button.ariaLabel = name
    button.getBoundingClientRect = () => new DOMRect(0, 0, 20, 20)
    document.body.append(button)
    return button
  }
  const reach = () => document.body.dispatchEvent(new MouseEvent('pointermove', at))
  const send = () =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  function pressReplaced(by: string, after: number, isCovered = false, act = reach): boolean {
    const stop = addButton('Stop')
    vi.advanceTimersByTime(1000)
    act()
    vi.advanceTimersByTime(100)
    if (!isCovered) stop.remove()
    const next = addButton(by)
    let isPressed = false
    next.addEventListener('click', () => (isPressed = true))
    vi.advanceTimersByTime(after)
    for (const type of ['pointerdown', 'click'])
      next.dispatchEvent(new MouseEvent(type, { ...at, detail: 1 }))
    stop.remove()
    next.remove()
    return isPressed
  }
  expect(pressReplaced('Send', 100)).toBe(false)
  expect(pressReplaced('Send', 750)).toBe(true)
  expect(pressReplaced('Stop', 100)).toBe(true)
  // A menu that opens over it.
  expect(pressReplaced('Rename', 100, true)).toBe(true)
  // Who has brought it there by key may want it at once.
  expect(pressReplaced('Send', 100, false, send)).toBe(true)
  scope.stop()
  vi.useRealTimers()
})
