/*
 * Feeds raw terminal bytes to plainTerminalOutput and compares the text that remains, with one
 * case for each kind of content that has to disappear.
 */
import { expect, test } from 'vitest'
import { plainTerminalOutput } from './plain-output.ts'

test.each([
  ['colours', '\u001B[31;1mError:\u001B[0m no\r\n', 'Error: no'],
  ['marks of shell integration', '\u001B]133;C\u0007hello\u001B]0;a title\u001B\\!\n', 'hello!'],
  ['overwritten parts of a line', 'at 10 %\rat 100 %\r\ndone', 'at 100 %\ndone'],
  ['a sequence that was cut off', 'end\u001B[3', 'end'],
])('leaves out %s', (_, raw, text) => {
  expect(plainTerminalOutput(new TextEncoder().encode(raw))).toBe(text)
})
