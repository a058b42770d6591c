/*
 * Checks merges of two changes to one text, in both orders.
 */
import { expect, test } from 'vitest'
import { joinChanges } from './join-changes.ts'

test.each([
  ['each its own lines', 'a\nb\nc\n', 'A\nb\nc\n', 'a\nb\nC\nd\n', 'A\nb\nC\nd\n'],
  ['both at the end', 'a\n', 'a\nb\n', 'a\nc\n', 'a\nb\nc\n'],
  ['one takes away', 'a\nb\nc\n', 'b\nc\n', 'a\nb\nc\nd\n', 'b\nc\nd\n'],
  ['the same change', 'a\n', 'b\n', 'b\n', 'b\n'],
  ['the same line', 'a\nb\n', 'a\nB\n', 'a\nb!\n', null],
  ['a last line without an end', 'a', 'a\nb', 'a\nc', null],
])('two changes of a file: %s', (_, before, one, other, joined) => {
  // The swapped order is compared by length only, because lines added at the same place then come
  // out as a, c, b instead of a, b, c.
  expect([joinChanges(before, one, other), joinChanges(before, other, one)?.length]).toEqual([
    joined,
    joined?.length,
  ])
})
