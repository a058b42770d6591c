import type { TerminalBlockStore } from './block-store.ts'
import type { HeldTerminalBlock } from './held-block.ts'

/**
 * Leaves a program's screen with all modes that it may have left on, such as one whose connection was cut, and empties the
 * terminal.
 */
export const liveBlockClearSequence =
  '\x1b[?1049l\x1b[!p\x1b[?1000l\x1b[?1006l\x1b[0m\x1b[?25h\x1b[2J\x1b[3J\x1b[H'

const CLEAR = new TextEncoder().encode(liveBlockClearSequence)
const RESET = new TextEncoder().encode('\x1bc')
const NOTHING = new Uint8Array()

export interface LiveBlockFilter {
  /** The command that the widget shows. */
  readonly liveBlockId: string | null
  /** Runs a change of the store for one piece of the stream. */
  observe: (isSeed: boolean, update: () => void) => void
  /** What the widget is to draw in place of these bytes. */
  filter: (bytes: Uint8Array) => Uint8Array
  /** Lets go of a command that has ended; answers what the widget is to draw now. */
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

/** Gives the widget nothing but what the running command prints. Prompts and earlier commands are drawn elsewhere. */
export function createLiveBlockFilter(store: TerminalBlockStore): LiveBlockFilter {
  let isSeedPending = false
  /** Was running, and is shown until its rows are drawn. */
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
