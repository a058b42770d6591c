import type { TerminalBlock } from '@shared/contract/terminals.ts'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useLiveBlock } from './useLiveBlock.ts'
import { useTerminalBlockStream } from './useTerminalBlockStream.ts'

const worker = vi.hoisted(() => ({ written: '' }))
vi.mock('@/model/terminals/blocks/block-worker-client.ts', () => ({
  createLiveBlockTerminal: () => ({
    write: (chunks: Uint8Array[]) => (worker.written += Buffer.concat(chunks).toString()),
    end: () => new Promise(() => {}),
    dispose: () => {},
  }),
}))

const bytes = (text: string) => new TextEncoder().encode(text)

test('a command that prints as it starts and then waits is followed from its first letter', () => {
  const scope = effectScope()
  const stream = useTerminalBlockStream({ loadOutput: () => Promise.reject(new Error('not needed')) })
  const nothing = () => {}
  scope.run(() =>
    useLiveBlock({
      stream,
      size: () => ({ cols: 80, rows: 24 }),
      keepRows: nothing,
      renderRows: () => Promise.resolve(),
      writeLive: nothing,
      onError: nothing,
    }),
  )
  const shell = { sawMarks: true, atPrompt: true, bracketedPaste: true }
  stream.onBytes(1, 0, bytes('$ '), true, { epoch: 1, revision: 1, blocks: [], shell }, 2)
  const block = { id: 'a', status: 'running', outputStart: 2, retainedStart: 2, outputEnd: null }
  const upserts = [block as TerminalBlock]
  const news = { fromRevision: 1, revision: 2, upserts, shell: { ...shell, atPrompt: false } }
  stream.onBytes(1, 2, bytes('one\ntwo\nName: '), false, news, 14)
  expect(worker.written).toBe('one\ntwo\nName: ')
  scope.stop()
})
