/*
 * Runs `calculate` on a table of texts and compares each result exactly.
 */
import { expect, test } from 'vitest'
import { calculate } from './calculator.ts'

// The last row gives null because its 60 nested brackets exceed `MAX_DEPTH`, 50.
test.each([
  ['12*3', 36],
  ['2 + 3 * 4', 14],
  ['(2 + 3) * 4 - -1', 21],
  ['2 ^ 3 ^ 2', 512],
  ['0.1 + 0.2', 0.3],
  ['1234567 * 7654321', 9449772114007],
  ['10 / 4 % 2', 0.5],
  ['1 / 0', null],
  ['2 +', null],
  ['v1.2-beta', null],
  ['42', null],
  ['('.repeat(60) + '1+1' + ')'.repeat(60), null],
])('%s', (text, value) => expect(calculate(text)).toBe(value))
