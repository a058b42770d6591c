/*
 * Checks that a line only gets markup made for the same text.
 */
import { expect, test } from 'vitest'
import { findLineHtml } from './useDiffHighlights.ts'

test('after a file has changed, a line only uses the highlighting of the same text', () => {
  const text = { lines: ['let a', '}', 'end'], markup: ['<b>let</b> a', '}', '<i>end</i>'] }
  const find = (newNumber: number, line: string) =>
    findLineHtml(
      { old: null, new: text, byText: null },
      { kind: 'context', text: line, oldNumber: 1, newNumber },
    )
  expect(find(1, 'let a')).toBe('<b>let</b> a')
  expect(find(1, 'let b')).toBeNull()
  expect(find(4, 'end')).toBe('<i>end</i>')
})
