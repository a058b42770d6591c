/*
 * Checks where a dropped tab lands, where the marking line is drawn and which tab counts as hit.
 */
import { expect, test } from 'vitest'
import {
  insertionIndexAt,
  insertionOffset,
  insertionTarget,
  isSamePlace,
  tabHitAt,
} from './tab-strip-geometry.ts'

/**
 * The middles are 30 and 64, and the index grows just beyond them. For `a` the edge is min(8, 40 /
 * 4) = 8, so it is hit from 18 to 42. For `b` it is min(8, 20 / 4) = 5, which gives 59 to 69.
 */
const tabs = [
  { id: 'a', start: 10, end: 50 },
  { id: 'b', start: 54, end: 74 },
]

test.each([
  // position, expected index, expected offset, expected tab
  [0, 0, 10, null],
  [17, 0, 10, null],
  [18, 0, 10, 'a'],
  [42, 1, 52, 'a'],
  [43, 1, 52, null],
  [59, 1, 52, 'b'],
  [70, 2, 74, null],
  [900, 2, 74, null],
])('a tab dropped at position %i is inserted at the right index', (position, index, offset, hit) => {
  expect(insertionIndexAt(position, tabs)).toBe(index)
  expect(insertionOffset(index, tabs)).toBe(offset)
  expect(tabHitAt(position, tabs)).toBe(hit)
})
test('insertionTarget converts an index to a place before or after a tab', () => {
  expect(insertionTarget(1, ['a', 'b'])).toEqual({ targetTabId: 'b', placement: 'before' })
  expect(insertionTarget(2, ['a', 'b'])).toEqual({ targetTabId: 'b', placement: 'after' })
  expect(insertionTarget(0, [])).toBeNull()
})
test('isSamePlace is true for both places beside the tab itself', () => {
  expect([0, 1, 2, 3].map(index => isSamePlace(index, 'b', ['a', 'b', 'c']))).toEqual([
    false,
    true,
    true,
    false,
  ])
})
