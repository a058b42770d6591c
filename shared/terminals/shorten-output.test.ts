import xterm from '@xterm/headless'
import { expect, test } from 'vitest'
import { endsWithinSequence, shortenOutput } from './shorten-output.ts'

const SCROLLBACK = 30
const SIZE = { cols: 20, rows: 6 }

/** The content of a terminal after an output: all cells with their colours, and the cursor. */
async function show(parts: (string | Uint8Array)[]): Promise<string> {
  const terminal = new xterm.Terminal({ ...SIZE, scrollback: SCROLLBACK, allowProposedApi: true })
  for (const part of parts) await new Promise<void>(done => terminal.write(part, done))
  const { active } = terminal.buffer
  const cell = active.getNullCell()
  const rows = Array.from({ length: active.length }, (_, row) =>
    Array.from({ length: SIZE.cols }, (__, column) => {
      active.getLine(row)!.getCell(column, cell)
      return [cell.getChars(), cell.getFgColor(), cell.getBgColor(), cell.isBold(), cell.isInverse()].join()
    }).join('|'),
  )
  return [...rows, active.cursorX, active.cursorY].join('\n')
}

let seed = 7
const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
const PIECES = [
  'abc',
  'wide 語 letters',
  'é',
  '\t',
  '\b',
  '\r',
  '\x1b[K',
  '\x1b[1;31m',
  '\x1b[42m',
  '\x1b[0m',
  '\x1b[m',
]
PIECES.push('\x1b[38;5;0m', '\x1b[0;7m', '\x1b[3\x1b[32m', 'x'.repeat(45))

test('a terminal looks the same with the shortened output', async () => {
  let left = 0
  for (let round = 0; round < 60; round++) {
    const line = () =>
      `${Array.from({ length: random(5) }, () => PIECES[random(PIECES.length)]).join('')}\r\n`
    const before = `\x1b[33mbefore ${line()}`
    const text = `${Array.from({ length: 60 + random(60) }, line).join('')}$ `
    const bytes = new TextEncoder().encode(text)
    const { cut, standIn } = shortenOutput(bytes, SCROLLBACK + SIZE.rows)
    left += cut
    expect(await show([before, standIn, bytes.subarray(cut)])).toBe(await show([before, bytes]))
  }
  expect(left).toBeGreaterThan(10_000)
})

test.each([
  '\x1b]633;C\x07',
  '\x1b]0;title\x07',
  '\x1b[?25l',
  '\x1b[2J',
  '\x1b[3A',
  '\x1b7',
  '\x0e',
  '\u0085',
  '\x1b[31',
])('output that begins with %j is not shortened', piece => {
  const text = `${piece}\r\n${'line\r\n'.repeat(50)}`
  expect(shortenOutput(new TextEncoder().encode(text), 36)).toMatchObject({ cut: 0, blockedAt: 0 })
})

test.each([
  ['abc', false, false],
  ['abc', true, true],
  ['\x1b', false, true],
  ['\x1b[3', false, true],
  ['\x1b[31mred', true, false],
  ['\x1b]0;tit', false, true],
  ['\x1b]0;title\x07$ ', false, false],
  ['\x1bPq#0', false, true],
  ['\x1bPq#0\x1b\\', false, false],
])('%j ends within an escape sequence', (text, before, after) =>
  expect(endsWithinSequence(new TextEncoder().encode(text), before)).toBe(after),
)
