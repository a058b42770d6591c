import { Terminal } from '@xterm/headless'
import type { Terminal as Widget } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { resizeTerminalGrid } from './terminal-fit.ts'

test('a full terminal that becomes narrower keeps its prompt, and what is typed stands behind it', async () => {
  const terminal = new Terminal({ cols: 150, rows: 10, scrollback: 100, allowProposedApi: true })
  Object.assign((terminal as unknown as { _core: object })._core, { _renderService: { clear: () => {} } })
  const write = (text: string) => new Promise<void>(done => terminal.write(text, done))
  await write(`${'0'.repeat(400)}\r\n`.repeat(100))
  await write('# ')
  resizeTerminalGrid(terminal as unknown as Widget, { cols: 60, rows: 10 })
  await write('echo hi')
  const { active } = terminal.buffer
  expect(active.getLine(active.baseY + active.cursorY)!.translateToString(true)).toBe('# echo hi')
  expect(active.length).toBe(110)
})
