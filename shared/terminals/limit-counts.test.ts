import xterm from '@xterm/headless'
import { expect, test } from 'vitest'
import { limitCounts } from './limit-counts.ts'

test('no sequence can occupy a terminal for long, and lines are still inserted and scrolled', async () => {
  const terminal = new xterm.Terminal({ cols: 20, rows: 4, scrollback: 100, allowProposedApi: true })
  limitCounts(terminal)
  const show = async (output: string) => {
    await new Promise<void>(done => terminal.write(`\x1bc1\r\n2\r\n3\x1b[H${output}`, done))
    const { active } = terminal.buffer
    return Array.from({ length: 4 }, (_, row) =>
      active.getLine(active.baseY + row)!.translateToString(true),
    ).join()
  }
  for (const final of 'bIZLMST') await show(`x\x1b[2147483647${final}`)
  expect(await show('\x1b[L')).toBe(',1,2,3')
  expect(await show('\x1b[2M')).toBe('3,,,')
  expect(await show('\x1b[S')).toBe('2,3,,')
  expect(await show('x\x1b[3b')).toBe('xxxx,2,3,')
})
