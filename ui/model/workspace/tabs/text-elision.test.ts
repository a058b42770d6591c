/*
 * Checks that the length limit and both cuts count code points.
 */
import { expect, test } from 'vitest'
import { elideLongText } from './text-elision.ts'

test('a long text loses its middle, and characters stay whole', () => {
  // Exactly at the limit, so it comes back unchanged, although it has 16,000 UTF-16 units.
  const short = '😀'.repeat(8000)
  expect(elideLongText(short)).toEqual({ text: short, truncated: false, originalCharCount: 8000 })
  const { text } = elideLongText(`a${short}`)
  expect(text).toBe(`a${'😀'.repeat(5999)}\n…[1 characters elided]…\n${'😀'.repeat(2000)}`)
})
