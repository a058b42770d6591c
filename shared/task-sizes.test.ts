/*
 * Feeds the normalizers of task sizes with incomplete, duplicate and invalid data, as stored
 * settings may contain it, and checks that a usable list always comes out.
 */
import { expect, test } from 'vitest'
import { normalizeRetiredTaskSizes, normalizeTaskSizes } from './task-sizes.ts'

test('the built-in sizes always exist, in their order and with their shapes', () => {
  expect(normalizeTaskSizes(null).map(({ label }) => label)).toEqual(['S', 'M', 'L', 'XL'])
  const sizes = normalizeTaskSizes([
    { id: 'c', label: ' ' },
    { id: 'xl', shape: 'singleThread' },
    { id: 'c' },
  ])
  // The second `c` is dropped. The missing `s`, `m` and `l` are inserted at 0, 1 and 2, which
  // moves `c` and `xl` behind them.
  expect(sizes.map(({ id }) => id)).toEqual(['s', 'm', 'l', 'c', 'xl'])
  expect(sizes[3]).toEqual({ id: 'c', label: 'C' })
  // The stored `singleThread` loses against the fixed shape of a built-in size.
  expect(sizes[4]!.shape).toBe('slices')
})

test('a size may be named like a built-in property of objects', () => {
  expect(normalizeTaskSizes([{ id: 'constructor' }]).at(-1)).toEqual({
    id: 'constructor',
    label: 'CONSTRUCTOR',
  })
})

test('values of a size are limited to their range, and empty ones are removed', () => {
  const sizes = normalizeTaskSizes([
    {
      id: 'big',
      label: 'A label of twenty chars',
      shape: 'workstreams',
      minWorkstreams: 9,
      maxWorkstreams: 3,
      minSlices: 0,
      maxReviewIterations: 2.5,
      reviewFocuses: [' a ', 'a', '', 3],
      childSizes: ['xl', 'm', 'none', 'm'],
      stepModes: { review: 'human', planning: 'robot' },
      ai: { planning: { effort: 'low', model: ' ' }, review: {} },
    },
  ])
  // `toStrictEqual` also fails for fields that are present but undefined. The minimum of 9 is
  // lowered to the maximum of 3, and `xl` can't be a child because its shape is `slices`.
  expect(sizes.at(-1)).toStrictEqual({
    id: 'big',
    label: 'A label of twent',
    shape: 'workstreams',
    minWorkstreams: 3,
    maxWorkstreams: 3,
    minSlices: 2,
    maxReviewIterations: 3,
    reviewFocuses: ['a'],
    childSizes: ['m'],
    stepModes: { review: 'human' },
    ai: { planning: { effort: 'low' } },
  })
})

test('removed sizes are kept in the order of their removal', () => {
  // The repeated `c1` moves to the end, and `s` is skipped as a built-in size.
  expect(normalizeRetiredTaskSizes(['s', 'c1', 'c2', 'c1', 3], [])).toEqual(['c2', 'c1'])
  expect(normalizeRetiredTaskSizes(['s'], [])).toBeUndefined()
})
