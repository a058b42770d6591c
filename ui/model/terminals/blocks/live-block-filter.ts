import type { TerminalBlockStore } from './block-store.ts'
import type { HeldTerminalBlock } from './held-block.ts'

/**
 * Leaves the alternate screen, resets modes that a program may have left on (for example when its connection was cut) and clears
 * the terminal.
 */
export const liveBlockClearSequence =
  '\x1b[?1049l\x1b[!p\x1b[?1000l\x1b[?1006l\x1b[0m\x1b[?25h\x1b[2J\x1b[3J\x1b[H'

const CLEAR = new TextEncoder().encode(liveBlockClearSequence)
const RESET = new TextEncoder().encode('\x1bc')
const NOTHING = new Uint8Array()

export interface LiveBlockFilter {
  /** Id of the command that the terminal widget shows. */
  readonly liveBlockId: string | null
  /** Runs an update of the store for one piece of the stream, and notes whether a command finished with it. */
  observe: (isSeed: boolean, update: () => void) => void
  /** Returns what the terminal widget should draw instead of `bytes`. */
  filter: (bytes: Uint8Array) => Uint8Array
  /** Stops showing a finished command. Returns what the widget should draw then. */
  release: (blockId: string) => Uint8Array
}

export function joinBytes(chunks: readonly Uint8Array[]): Uint8Array {
  const full = chunks.filter(({ length }) => length)
  if (full.length < 2) return full[0] ?? NOTHING
  const joined = new Uint8Array(full.reduce((size, { length }) => size + length, 0))
  let at = 0
  for (const chunk of full) {
    joined.set(chunk, at)
    at += chunk.length
  }
  return joined
}

/** Limits the terminal widget to the output of the running command. Prompts and finished commands are drawn in the list. */
export function createLiveBlockFilter(store: TerminalBlockStore): LiveBlockFilter {
  let isSeedPending = false
  /** The command that has finished last. The widget shows its output until the list has drawn it. */
  let finished: HeldTerminalBlock | null = null
  let shown: { id: string | null; chunks: number } | null = null

  const running = () => {
    const last = store.blocks.at(-1)
    return last?.status === 'running' ? last : null
  }
  const current = () => running() ?? (finished && store.blocks.includes(finished) ? finished : null)

  function emit(isFresh = false): Uint8Array {
    const block = current()
    const id = block?.id ?? null
    const { bytes, firstChunk } = block ?? { bytes: [], firstChunk: 0 }
    const goesOn = !isFresh && shown?.id === id
    const fresh = goesOn ? bytes.slice(Math.max(0, shown!.chunks - firstChunk)) : bytes
    shown = { id, chunks: firstChunk + bytes.length }
    return joinBytes(goesOn || isFresh ? fresh : [CLEAR, ...fresh])
  }
  return {
    get liveBlockId() {
      return store.shell.sawMarks ? (current()?.id ?? null) : null
    },
    observe(isSeed, update) {
      const before = running()
      update()
      if (isSeed) {
        isSeedPending = true
        finished = null
      } else if (running()) finished = null
      else if (before) finished = before
    },
    filter(bytes) {
      const isSeed = isSeedPending && bytes[0] === RESET[0] && bytes[1] === RESET[1]
      if (isSeed) isSeedPending = false
      if (!store.shell.sawMarks) {
        shown = null
        return bytes
      }
      return isSeed ? joinBytes([RESET, emit(true)]) : emit()
    },
    release(blockId) {
      if (finished?.id !== blockId) return NOTHING
      finished = null
      return emit()
    },
  }
}
