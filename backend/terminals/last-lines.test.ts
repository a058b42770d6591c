/*
 * Checks how many lines stay and which modes precede them.
 */
import { expect, test } from 'vitest'
import { keepLastLines } from './last-lines.ts'

const keep = (text: string, lines: number) => keepLastLines(Buffer.from(text), lines).toString()

// In the last row, `?25h` replaces the earlier `?25l`, so only the later state is written.
test.each([
  ['a\nb\nc\n$ ', 2, 'b\nc\n$ '],
  ['a\nb\n$ ', 2, 'a\nb\n$ '],
  ['\nb\nc', 2, '\nb\nc'],
  ['', 2, ''],
  ['\u001b[?1049h\u001b[?25lvi\n\u001b[?25h\nb\né', 1, '\u001b[?1049h\u001b[?25hb\né'],
])('%j', (text, lines, kept) => expect(keep(text, lines)).toBe(kept))
