import { Terminal } from '@xterm/headless'
import type { ILinkProvider, Terminal as Widget } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { installTerminalLinks } from './terminal-buffer.ts'

test('a link is found in a line that fills the whole terminal', async () => {
  const terminal = new Terminal({ cols: 20, rows: 4, scrollback: 0, allowProposedApi: true })
  await new Promise<void>(done =>
    terminal.write(`${'x'.repeat(100)} https://shop.example ${'x'.repeat(20)}`, done),
  )
  let provider: ILinkProvider | undefined
  const registerLinkProvider = (one: ILinkProvider) => void (provider = one)
  const widget = { buffer: terminal.buffer, cols: 20, options: {}, registerLinkProvider }
  const nothing = () => {}
  installTerminalLinks(widget as unknown as Widget, { cwd: () => '/', open: nothing, hover: nothing })
  const links = await new Promise(done => provider!.provideLinks(2, done))
  expect(links).toMatchObject([{ text: 'https://shop.example' }])
})
