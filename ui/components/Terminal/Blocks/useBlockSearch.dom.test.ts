/*
 * Runs the block search on a real stream, view model and terminal widget, with the worker replaced
 * by a mirror in the same thread. `print` sends each text to both the widget and the stream, as
 * the search reads the rows of the one and marks matches in the other. The output then outgrows
 * the screen, and the active match must stay the same.
 */
import type { TerminalBlock, TerminalSize } from '@shared/contract/terminals.ts'
import { Terminal } from '@xterm/headless'
import { Terminal as Widget } from '@xterm/xterm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import type { LiveNews } from '@/model/terminals/blocks/block-worker-client.ts'
import { LiveMirror } from '@/model/terminals/blocks/live-mirror.ts'
import { useBlockSearch } from './useBlockSearch.ts'
import { useBlocksViewModel } from './useBlocksViewModel.ts'
import { useTerminalBlockStream } from './useTerminalBlockStream.ts'

vi.mock('@/model/terminals/blocks/block-worker-client.ts', () => ({
  createLiveBlockTerminal(size: TerminalSize, onNews: (news: LiveNews) => void) {
    const mirror = new LiveMirror(Terminal, size, onNews)
    return {
      write: (chunks: Uint8Array[]) => mirror.write(chunks),
      // This promise never settles, so the block stays live for the whole test.
      end: () => new Promise(() => {}),
      dispose: () => mirror.dispose(),
    }
  },
}))

test('searches the output of a running command, and keeps the active match when it leaves the screen', async () => {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const nothing = () => {}
  const stream = useTerminalBlockStream({ loadOutput: () => Promise.reject(new Error('not needed')) })
  // With 4 rows and no scrollback, the widget soon loses the first requests, and only the view
  // model still has them.
  const widget = new Widget({ cols: 40, rows: 4, scrollback: 0, allowProposedApi: true })
  const mark = vi.spyOn(widget, 'registerDecoration')
  const start = () => {
    const model = useBlocksViewModel({
      stream,
      size: () => ({ cols: 40, rows: 4 }),
      layout: () => ({ headerHeight: 30, tailMoreHeight: 24, cellHeight: 17 }),
      folds: { read: () => [], write: nothing },
      writeLive: nothing,
      refillLive: nothing,
      onError: nothing,
    })
    return useBlockSearch({
      paneId: 'pane',
      model,
      terminal: () => widget,
      reveal: nothing,
      focusTerminal: nothing,
      isCovered: () => false,
      onError: nothing,
    })
  }
  // `runWithContext` lets the composables inject outside a component, and the effect scope lets
  // the test stop their watchers.
  const search = createApp({}).runWithContext(() => scope.run(start))!
  const shell = { sawMarks: true, atPrompt: true, bracketedPaste: true }
  // The prompt `$ ` takes up bytes 0 and 1, so output starts at 2. Adding `text.length` works
  // because the texts are ASCII.
  let end = 2
  const print = (text: string, news: Parameters<typeof stream.onBytes>[4] = null) => {
    const from = end
    end += text.length
    widget.write(text)
    stream.onBytes(1, from, new TextEncoder().encode(text), false, news, end)
  }
  stream.onBytes(1, 0, new TextEncoder().encode('$ '), true, { epoch: 1, revision: 1, blocks: [], shell }, 2)
  const block = { id: 'a', command: 'serve', status: 'running', outputStart: 2, retainedStart: 2 }
  const upserts = [{ ...block, outputEnd: null } as TerminalBlock]
  print('request 1\r\nrequest 2\r\n', {
    fromRevision: 1,
    revision: 2,
    upserts,
    shell: { ...shell, atPrompt: false },
  })

  search.searchOpen.value = true
  search.searchTerm.value = 'request'
  // A new search starts at the last match, so two matching rows give index 1.
  await expect.poll(() => search.searchMatches.value).toMatchObject({ index: 1, total: 2 })
  await expect.poll(() => mark.mock.lastCall?.[0]).toMatchObject({ layer: 'top', marker: { line: 1 } })
  for (let number = 3; number <= 9; number++) print(`request ${number}\r\n`)
  // Seven more matches arrive below, and the index stays 1 because `request 2` is still the active
  // match.
  await expect.poll(() => search.searchMatches.value).toMatchObject({ index: 1, total: 9 })
})
