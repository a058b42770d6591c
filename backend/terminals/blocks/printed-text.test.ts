/*
 * Checks `hasOpenLine` against raw shell output, with and without full-screen programs.
 */
import { expect, test } from 'vitest'
import { hasOpenLine } from './printed-text.ts'

// The vim output never leaves the full screen, so everything from `1049h` on is dropped.
test.each([
  ['$ sleep 9\r\n\x1b[?2004l\r', false],
  ['one\r\ntwo', true],
  ['$ vim\r\n\x1b[22;0;0t\x1b[?1049h\x1b[H~\r\n~', false],
  ['$ less\r\n\x1b[?1049ha\x1b[?1049lDone', true],
])('a line is open only if text follows the last line break: %j', (output, isOpen) =>
  expect(hasOpenLine(Buffer.from(output))).toBe(isOpen),
)
