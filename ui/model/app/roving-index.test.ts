import { expect, test } from 'vitest'
import { nextRowCellIndex, rovingIndexForKey } from './roving-index.ts'

const press = (key: string, more = {}) => ({
  key,
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
  ...more,
})
test.each([
  ['ArrowDown', 4, { wrap: true }, 0],
  ['ArrowUp', 0, { wrap: true }, 4],
  ['ArrowDown', 4, {}, 4],
  ['ArrowRight', 1, {}, null],
  ['ArrowRight', 1, { orientation: 'horizontal' as const }, 2],
  ['End', 1, {}, 4],
  ['PageUp', 3, {}, null],
  ['PageUp', 3, { pageSize: 10 }, 0],
  ['x', 3, {}, null],
])('%s at %i with %j leads to %s', (key, index, options, expected) => {
  expect(rovingIndexForKey(press(key), index, 5, options)).toBe(expected)
  expect(rovingIndexForKey(press(key, { ctrlKey: true }), index, 5, options)).toBeNull()
  expect(rovingIndexForKey(press(key), 0, 0, options)).toBeNull()
})

test('ArrowUp and ArrowDown go to the nearest cell of the next row, even if it is shorter', () => {
  const cell = (left: number, top: number) => ({ left, top })
  const cells = [cell(0, 0), cell(10, 0), cell(20, 0), cell(0, 10), cell(10, 10)]
  expect(nextRowCellIndex(cells, 2, 1)).toBe(4)
  expect(nextRowCellIndex(cells, 4, -1)).toBe(1)
  expect(nextRowCellIndex(cells, 4, 1)).toBeNull()
})
