import { Terminal } from '@xterm/headless'
import type { Terminal as Widget } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'
import { resizeTerminalGrid } from './terminal-fit.ts'

function openWidget(cols: number, selection?: object): Widget {
  const terminal = new Terminal({ cols, rows: 10, scrollback: 100, allowProposedApi: true })
  Object.assign((terminal as unknown as { _core: object })._core, { _renderService: { clear: () => {} } })
  Object.assign(terminal, { getSelectionPosition: () => undefined }, selection)
  return terminal as unknown as Widget
}

test('the same words stay selected in another width', async () => {
  const select = vi.fn<(column: number, row: number, length: number) => void>()
  const terminal = openWidget(40, {
    select,
    getSelection: () => 'these',
    getSelectionPosition: () => ({ start: { x: 5, y: 2 }, end: { x: 10, y: 2 } }),
  })
  await new Promise<void>(done => terminal.write(`${'0'.repeat(60)}\r\npick these`, done))
  resizeTerminalGrid(terminal, { cols: 8, rows: 10 })
  // With 8 columns, the line above takes eight rows instead of two, so the selected word moves to row 8.
  expect(select).toHaveBeenCalledWith(5, 8, 5)
})

test('a full terminal that becomes narrower keeps its prompt, followed by typed text', async () => {
  const terminal = openWidget(150)
  const write = (text: string) => new Promise<void>(done => terminal.write(text, done))
  await write(`${'0'.repeat(400)}\r\n`.repeat(100))
  await write('# ')
  resizeTerminalGrid(terminal, { cols: 60, rows: 10 })
  await write('echo hi')
  const { active } = terminal.buffer
  expect(active.getLine(active.baseY + active.cursorY)!.translateToString(true)).toBe('# echo hi')
  expect(active.length).toBe(110)
})
