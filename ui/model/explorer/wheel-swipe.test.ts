import { expect, test } from 'vitest'
import { createWheelSwipeRecognizer, isSwipeFar, swipeOffset } from './wheel-swipe.ts'

/** Runs wheel events that are 10 ms apart, and returns the recognized strokes. */
function swipe(deltas: readonly [x: number, y: number][], { blockedFrom = Infinity, mayGo = true } = {}) {
  const recognizer = createWheelSwipeRecognizer()
  const answers = deltas.map(([deltaX, deltaY], index) =>
    recognizer.wheel({ deltaX, deltaY, at: index * 10, blocked: index >= blockedFrom }, () => mayGo),
  )
  answers.push(recognizer.release())
  return answers.flatMap(({ strokes }) => strokes.map(({ kind, x }) => `${kind} ${x}`)).join(', ')
}

test.each([
  [
    'sideways',
    [
      [10, 1],
      [20, 1],
    ],
    {},
    'begin 10, update 30, end 30',
  ],
  [
    'down',
    [
      [1, 10],
      [20, 1],
    ],
    {},
    '',
  ],
  [
    'diagonally',
    [
      [10, 9],
      [20, 1],
    ],
    {},
    '',
  ],
  ['over an element that scrolls itself', [[10, 1]], { mayGo: false }, ''],
  [
    'and a key is pressed meanwhile',
    [
      [10, 1],
      [20, 1],
    ],
    { blockedFrom: 1 },
    'begin 10, cancel 10',
  ],
  [
    'and the momentum continues',
    [
      [10, 1],
      [20, 1],
      [18, 0],
      [16, 0],
    ],
    {},
    'begin 10, update 30, end 30',
  ],
] satisfies [string, [number, number][], object, string][])('a swipe %s', (_, deltas, options, expected) => {
  expect(swipe(deltas, options)).toBe(expected)
})

test.each([
  ['a third of the way', 90, 0, true],
  ['a fifth of the way', 60, 0, false],
  ['a quick flick', 20, 0.6, true],
  ['a slow one', 20, 0.4, false],
  ['a tiny one', 12, 2, false],
  ['back at the end', 60, -2, false],
])('%s switches the panel: %s px at %s', (_, x, velocityX, expected) => {
  expect(isSwipeFar({ x, velocityX }, 300)).toBe(expected)
})
test('a swipe past the last panel moves it only slightly', () => {
  expect(swipeOffset(5000, 300, false)).toBeLessThanOrEqual(45)
  expect(swipeOffset(5000, 300, true)).toBe(300)
})
