import type { BlockStreamPatch, BlockStreamSnapshot, UnfinishedLine } from '@shared/contract/terminals.ts'
import { type Ref, ref, shallowRef } from 'vue'
import { decodeBase64 } from '@/model/terminals/base64.ts'
import { createTerminalBlockStore } from '@/model/terminals/blocks/block-store.ts'
import { renderBlockRows } from '@/model/terminals/blocks/block-worker-client.ts'
import { type HeldTerminalBlock, isBlockOutputIncomplete } from '@/model/terminals/blocks/held-block.ts'
import { createLiveBlockFilter, joinBytes } from '@/model/terminals/blocks/live-block-filter.ts'
import { blockRowsText } from '@/model/terminals/blocks/packed-rows.ts'

/** Enough to know what a command was about. */
const RECENT_BYTES = 64 * 1024
const RECENT_ROWS = 40
const TEXT_COLS = 160

/** Reads what a command has printed, up to a place in the stream or its end. */
export type LoadBlockOutput = (
  blockId: string,
  endOffset: number | null,
  maxBytes?: number,
) => Promise<{ startOffset: number; dataBase64: string }>

/** The commands of one shell, as they run. */
export interface TerminalBlockStream {
  /** Oldest first; a fresh list with each change. One with an empty `command` holds what was printed without one. */
  blocks: Readonly<Ref<readonly HeldTerminalBlock[]>>
  /** The shell tells of its commands. Before it does, the terminal is a plain one. */
  sawMarks: Readonly<Ref<boolean>>
  /** The shell waits for a command. */
  atPrompt: Readonly<Ref<boolean>>
  bracketedPaste: () => boolean
  /** The last line that the shell wanted to go on with, once it is taken back: to be finished in the composer. */
  unfinished: Readonly<Ref<UnfinishedLine | null>>
  /** What was typed for a command that didn't read it: the beginning of the next one. */
  typedAhead: Readonly<Ref<UnfinishedLine | null>>
  /** The last lines that a command has printed, as plain text. */
  readRecentText: (block: HeldTerminalBlock, rows?: number) => Promise<string>
}
/** The same for the view that shows them. */
export interface TerminalBlockSource extends TerminalBlockStream {
  /** Rises with each change, also of what a command has printed. */
  revision: Readonly<Ref<number>>
  /** Rises when the stream begins anew. */
  seeds: Readonly<Ref<number>>
  /** The command that the widget shows. */
  liveBlockId: Readonly<Ref<string | null>>
  onBytes: (
    epoch: number,
    offset: number,
    bytes: Uint8Array,
    isSeed: boolean,
    blocks: BlockStreamSnapshot | BlockStreamPatch | null,
    covered: number,
  ) => void
  filterBytes: (bytes: Uint8Array) => Uint8Array
  /** The next snapshot is another shell's. */
  clear: () => void
  releaseLive: (blockId: string) => Uint8Array
  outputOf: (block: HeldTerminalBlock, maxBytes?: number) => Promise<Uint8Array[]>
  /** Reads what a running command printed before that which is held. */
  loadLiveHead: (block: HeldTerminalBlock) => Promise<void>
}

export function useTerminalBlockStream({ loadOutput }: { loadOutput: LoadBlockOutput }): TerminalBlockSource {
  const store = createTerminalBlockStore()
  const filter = createLiveBlockFilter(store)
  const blocks = shallowRef<readonly HeldTerminalBlock[]>([])
  const sawMarks = ref(false)
  const atPrompt = ref(false)
  const unfinished = shallowRef<UnfinishedLine | null>(null)
  const typedAhead = shallowRef<UnfinishedLine | null>(null)
  const revision = ref(0)
  const seeds = ref(0)
  const liveBlockId = ref<string | null>(null)
  let listed = -1
  /** Those that stood there when the view began were told before. */
  let told: { unfinished?: number; typedAhead?: number } | null = null

  function publish(): void {
    // Whoever hears of a change at once finds the blocks that it is about.
    if (listed !== store.listRevision) {
      listed = store.listRevision
      blocks.value = [...store.blocks]
    }
    sawMarks.value = store.shell.sawMarks
    atPrompt.value = store.shell.atPrompt
    revision.value = store.revision
    liveBlockId.value = filter.liveBlockId
  }
  async function outputOf(block: HeldTerminalBlock, maxBytes?: number): Promise<Uint8Array[]> {
    if (!isBlockOutputIncomplete(block)) return block.bytes
    const { dataBase64 } = await loadOutput(block.id, block.outputEnd, maxBytes)
    return [decodeBase64(dataBase64)]
  }

  return {
    blocks,
    sawMarks,
    atPrompt,
    bracketedPaste: () => store.shell.bracketedPaste,
    unfinished,
    typedAhead,
    revision,
    seeds,
    liveBlockId,
    onBytes(epoch, offset, bytes, isSeed, news, covered) {
      filter.observe(isSeed, () => {
        if (isSeed) {
          if (news && 'blocks' in news) store.replace(news)
          else store.reset(epoch)
        } else if (epoch !== store.epoch) return
        else if (news && 'fromRevision' in news) {
          store.applyPatch(news)
        }
        store.routeBytes(offset, bytes, covered)
      })
      const { unfinished: line, typedAhead: keys } = store.shell
      if (told && line && line.at !== told.unfinished) unfinished.value = line
      const isNews = told !== null && keys?.at !== told.typedAhead
      if (!keys) typedAhead.value = null
      told = { unfinished: line?.at, typedAhead: told ? told.typedAhead : keys?.at }
      if (isSeed) seeds.value++
      publish()
      // Letters at the prompt belong to the next command, so the end of the last one must be known first.
      if (keys && isNews) typedAhead.value = keys
    },
    filterBytes: bytes => filter.filter(bytes),
    clear: () => store.forget(),
    releaseLive(blockId) {
      const bytes = filter.release(blockId)
      liveBlockId.value = filter.liveBlockId
      return bytes
    },
    outputOf,
    async loadLiveHead(block) {
      if (block.bytesStart <= Math.max(block.outputStart, block.retainedStart)) return
      const { startOffset, dataBase64 } = await loadOutput(block.id, block.bytesStart)
      store.prependBytes(block.id, startOffset, decodeBase64(dataBase64))
      publish()
    },
    async readRecentText(block, rows = RECENT_ROWS) {
      const bytes = joinBytes(await outputOf(block, RECENT_BYTES)).subarray(-RECENT_BYTES)
      const text = blockRowsText(await renderBlockRows([bytes], TEXT_COLS))
      return text.split('\n').slice(-rows).join('\n')
    },
  }
}
