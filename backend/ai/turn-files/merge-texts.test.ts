import { expect, test } from 'vitest'
import { mergeTexts } from './merge-texts.ts'

test.each([
  ['each its own lines', 'a\nb\nc\n', 'A\nb\nc\n', 'a\nb\nC\nd\n', 'A\nb\nC\nd\n'],
  ['one around the other', 'a\nb\nc\n', 'A\nb\nC\n', 'a\nB\nc\n', 'A\nB\nC\n'],
  ['both at the end', 'a\n', 'a\nb\n', 'a\nc\n', 'a\nb\nc\n'],
  [
    'both at the end, with the same bracket',
    '{\n}\n',
    '{\n}\n{\na\n}\n',
    '{\n}\n{\nb\n}\n',
    '{\n}\n{\na\n}\n{\nb\n}\n',
  ],
  ['both at the end, with the same line', 'a\n', 'a\nb\n', 'a\nb\nc\n', undefined],
  ['one takes away', 'a\nb\nc\n', 'b\nc\n', 'a\nb\nc\nd\n', 'b\nc\nd\n'],
  ['the same change', 'a\n', 'b\n', 'b\n', 'b\n'],
  ['the same change, and another', 'a\nx\nb\n', 'A\nx\nb\n', 'A\nx\nB\n', 'A\nx\nB\n'],
  ['the same line', 'a\nb\n', 'a\nB\n', 'a\nb!\n', undefined],
  ['a last line without an end', 'a', 'a\nb', 'a\nc', undefined],
])('two changes of a file: %s', (_, before, one, other, merged) => {
  expect([mergeTexts(before, one, other), mergeTexts(before, other, one)?.length]).toEqual([
    merged,
    merged?.length,
  ])
})
