/*
 * Runs `useLiveBlock` against a real `useTerminalBlockStream`, with the worker client replaced by
 * a stub. Output goes through `stream.onBytes`, the sync watchers in `useLiveBlock` and the stub's
 * `write`, which collects it as text. In the other direction, a test calls `worker.tell` to play
 * the worker's news. Each newly opened terminal replaces `tell`, so news must be sent after the
 * size change that it belongs to.
 */
import type { TerminalBlock, TerminalSize } from '@shared/contract/terminals.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { LiveNews } from '@/model/terminals/blocks/block-worker-client.ts'
import { useLiveBlock } from './useLiveBlock.ts'
import { useTerminalBlockStream } from './useTerminalBlockStream.ts'

/**
 * `vi.mock` is moved above the imports, so its factory can only use state that `vi.hoisted` has
 * created even earlier.
 */
const worker = vi.hoisted(() => ({ written: '', tell: (_: LiveNews) => {} }))
vi.mock('@/model/terminals/blocks/block-worker-client.ts', () => ({
  createLiveBlockTerminal(_: TerminalSize, onNews: (news: LiveNews) => void) {
    worker.tell = onNews
    return {
      write: (chunks: Uint8Array[]) => (worker.written += Buffer.concat(chunks).toString()),
      // Never settles, so a handover that awaits `end()` would stay pending.
      end: () => new Promise(() => {}),
      dispose: () => {},
    }
  },
}))

const bytes = (text: string) => new TextEncoder().encode(text)

/** A shell with a command that has printed `output` and is still running. */
function runCommand(output: string, size: () => TerminalSize, refillLive = () => {}) {
  // The stub's state is shared by all tests in this module, so text from the previous one must go.
  worker.written = ''
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const stream = useTerminalBlockStream({ loadOutput: () => Promise.reject(new Error('not needed')) })
  const nothing = () => {}
  const live = scope.run(() =>
    useLiveBlock({
      stream,
      size,
      keepRows: nothing,
      renderRows: () => Promise.resolve(),
      writeLive: nothing,
      refillLive,
      onError: nothing,
    }),
  )!
  const shell = { sawMarks: true, atPrompt: true, bracketedPaste: true }
  // The seed covers offsets 0 to 2 with the prompt at revision 1. The patch below leads from
  // revision 1 to 2 and starts block `a` at offset 2, exactly where the output begins.
  stream.onBytes(1, 0, bytes('$ '), true, { epoch: 1, revision: 1, blocks: [], shell }, 2)
  const block = { id: 'a', status: 'running', outputStart: 2, retainedStart: 2, outputEnd: null }
  const upserts = [block as TerminalBlock]
  const news = { fromRevision: 1, revision: 2, upserts, shell: { ...shell, atPrompt: false } }
  // `output.length` counts characters, not bytes, so the covered end is right only for ASCII
  // output.
  stream.onBytes(1, 2, bytes(output), false, news, 2 + output.length)
  return live
}

test('the output of a command that prints at its start and then waits is complete', () => {
  runCommand('one\ntwo\nName: ', () => ({ cols: 80, rows: 24 }))
  // The stub appends every write, so this fails for a missing chunk as well as for one written
  // twice.
  expect(worker.written).toBe('one\ntwo\nName: ')
})

test('a terminal that becomes smaller after its start leaves no empty rows', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const size = ref({ cols: 80, rows: 24 })
  const { screen } = runCommand('', () => size.value)
  const tell = (usedRows: number) => {
    const none = { text: '', ends: new Uint32Array(), runs: new Int32Array(), runEnds: new Uint32Array() }
    const rows = { ...none, wrapped: new Uint8Array() }
    const now = { usedRows, alternate: false, lastLine: '', lineCount: 12 }
    worker.tell({ rows, isErased: false, page: rows, screen: now })
  }
  // Shrinking from 24 to 9 rows reopens the terminal and resets the held value of 12. The 200 ms
  // outlast `RESIZE_MS` (100) but not `HOLD_MS` (500), so the hold's own timer can't be what
  // brings the count down to 9.
  tell(12)
  size.value = { cols: 80, rows: 9 }
  vi.advanceTimersByTime(200)
  tell(9)
  expect(screen.value.usedRows).toBe(9)
})

test('a terminal that grows gets back rows that had scrolled off, but not during a full-screen program', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const size = ref({ cols: 40, rows: 1 })
  const refill = vi.fn<() => void>()
  runCommand('one\ntwo', () => size.value, refill)
  // One row that has left the screen. Without such a row, `update` wouldn't call `refillLive` for
  // any size.
  const rows = {
    text: 'one',
    ends: Uint32Array.of(3),
    runs: new Int32Array(),
    runEnds: Uint32Array.of(0),
    wrapped: new Uint8Array(1),
  }
  // Each call widens the terminal by 40 columns, first 40 to 80, then 80 to 120. The rows are told
  // anew each time because a reopened mirror starts without any. Waiting 1000 ms ends the resize
  // delay, so the next change applies at once.
  const grow = (alternate: boolean) => {
    const screen = { usedRows: 1, alternate, lastLine: 'two', lineCount: 2 }
    worker.tell({ rows, isErased: false, page: rows, screen })
    size.value = { cols: size.value.cols + 40, rows: 1 }
    vi.advanceTimersByTime(1000)
  }
  grow(true)
  expect(refill).not.toHaveBeenCalled()
  grow(false)
  expect(refill).toHaveBeenCalledOnce()
})
