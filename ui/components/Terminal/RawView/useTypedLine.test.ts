/*
 * Replays typing at a prompt in an xterm terminal and checks which line `useTypedLine` reports at
 * the end. Each table row holds a title, the prompt, the expected line or null, and the steps. A
 * step first passes its keys to `note`, then prints the shell's answer, so the screen lags behind
 * the keys.
 */
import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { useTypedLine } from './useTypedLine.ts'

const ENTER = ['\r', '\r\n'] as const
/** Each step is what is typed and what the shell prints for it; a single text is typed and echoed as it is. */
type Step = string | readonly [typed: string, printed: string]

test.each<[string, string, string | null, ...Step[]]>([
  ['typed letters are the line', '$ ', 'git st', 'git', ' st'],
  ['the line of PowerShell', 'PS C:\\shop> ', 'git', 'git'],
  ['the line of cmd', 'C:\\shop>', 'git', 'git'],
  ['a deleted letter is gone', '# ', 'gi', 'git', ['\x7f', '\b \b']],
  ['a late echo counts as far as it has come', '$ ', 'gi', ['git', 'gi']],
  ['each line begins anew', '$ ', 'ls', 'cd', ENTER, ['', '$ '], 'ls'],
  ['after a history key only the shell knows the line', '$ ', null, ['\x1b[A', 'git push'], ' '],
  ['the next line is known again', '$ ', 'ls', ['\x1b[A', 'git'], ENTER, ['', '$ '], 'ls'],
  ["the terminal's replies aren't typed", '$ ', 'ls', ['\x1b[?62;4c', ''], 'ls'],
  ["a program's question isn't a prompt", 'Name: ', null, 'Ada'],
  ["another program's prompt isn't the shell's", '>>> ', null, 'print'],
  ['a password is never shown', '$ ', null, 'su', ENTER, ['', 'Password: '], ['secret', '']],
])('%s', async (_, prompt, line, ...steps) => {
  const terminal = new Terminal({ allowProposedApi: true })
  // `write` parses its text later, so each step waits for the callback; otherwise the buffer would
  // be read too early.
  const print = (text: string) => new Promise<void>(done => terminal.write(text, done))
  await print(prompt)
  const { note, readLine } = useTypedLine(
    () => terminal,
    () => true,
  )
  for (const step of steps) {
    const [typed, printed] = typeof step === 'string' ? [step, step] : step
    // An escape sequence goes in whole, because a lone `\x1b` isn't recognised as a reply and
    // would make the line unknown.
    for (const sign of typed.startsWith('\x1b') ? [typed] : typed) note(sign)
    await print(printed)
  }
  expect(readLine()).toEqual(line === null ? null : { text: line, cursor: line.length })
})
