import type { BlockStreamPatch, BlockStreamSnapshot, UnfinishedLine } from '@shared/contract/terminals.ts'
import { type Ref, ref, shallowRef } from 'vue'
import { decodeBase64 } from '@/model/terminals/base64.ts'
import { createTerminalBlockStore } from '@/model/terminals/blocks/block-store.ts'
import { renderBlockRows } from '@/model/terminals/blocks/block-worker-client.ts'
import { type HeldTerminalBlock, isBlockOutputIncomplete } from '@/model/terminals/blocks/held-block.ts'
import { createLiveBlockFilter, joinBytes } from '@/model/terminals/blocks/live-block-filter.ts'
import { blockRowsText } from '@/model/terminals/blocks/packed-rows.ts'

/** How much of a command's latest output is read. This is enough to tell what the command was about. */
const RECENT_BYTES = 64 * 1024
const RECENT_ROWS = 40
const TEXT_COLS = 160

/** Loads a command's output up to an offset in the stream, or all of it. */
export type LoadBlockOutput = (
  blockId: string,
  endOffset: number | null,
  maxBytes?: number,
) => Promise<{ startOffset: number; dataBase64: string }>

export interface TerminalBlockStream {
  /** The blocks, the oldest first. An empty `command` means that the output belongs to no command. */
  blocks: Readonly<Ref<readonly HeldTerminalBlock[]>>
  /** Whether the shell marks where its commands begin and end. Without such marks, there are no blocks. */
  sawMarks: Readonly<Ref<boolean>>
  atPrompt: Readonly<Ref<boolean>>
  /** Whether all commands ran in a former shell. */
  isNewShell: Readonly<Ref<boolean>>
  bracketedPaste: () => boolean
  /** The last line that the shell found incomplete and cancelled, such as a loop without its end. It returns to the composer. */
  unfinished: Readonly<Ref<UnfinishedLine | null>>
  /** Text that was typed while a command was running and that the command didn't read. It begins the next command. */
  typedAhead: Readonly<Ref<UnfinishedLine | null>>
  /** The last lines of a command's output, as plain text. */
  readRecentText: (block: HeldTerminalBlock, rows?: number) => Promise<string>
}
/** The stream, with further functions that only the view of the blocks uses. */
export interface TerminalBlockSource extends TerminalBlockStream {
  /** Increases with each change, also with new output. */
  revision: Readonly<Ref<number>>
  /** Increases when the output is loaded from its beginning again. */
  seeds: Readonly<Ref<number>>
  /** ID of the command whose output the terminal widget shows. */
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
  /** Forgets all blocks, because the pane gets another shell. */
  clear: () => void
  releaseLive: (blockId: string) => Uint8Array
  outputOf: (block: HeldTerminalBlock) => Promise<Uint8Array[]>
  /** Loads the beginning of a running command's output if it isn't in memory. */
  loadLiveHead: (block: HeldTerminalBlock) => Promise<void>
}

export function useTerminalBlockStream({ loadOutput }: { loadOutput: LoadBlockOutput }): TerminalBlockSource {
  const store = createTerminalBlockStore()
  const filter = createLiveBlockFilter(store)
  const blocks = shallowRef<readonly HeldTerminalBlock[]>([])
  const sawMarks = ref(false)
  const atPrompt = ref(false)
  const isNewShell = ref(false)
  const unfinished = shallowRef<UnfinishedLine | null>(null)
  const typedAhead = shallowRef<UnfinishedLine | null>(null)
  const revision = ref(0)
  const seeds = ref(0)
  const liveBlockId = ref<string | null>(null)
  let listed = -1
  /** `at` of the lines that must not be published again: those from before the view began, and the last unfinished one. */
  let told: { unfinished?: number; typedAhead?: number } | null = null

  function publish(): void {
    // Set the blocks first, because watchers of the other values read them.
    if (listed !== store.listRevision) {
      listed = store.listRevision
      blocks.value = [...store.blocks]
    }
    sawMarks.value = store.shell.sawMarks
    atPrompt.value = store.shell.atPrompt
    isNewShell.value = store.shell.isNew === true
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
    isNewShell,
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
      // Set this last. The text belongs to the next command, so the end of the previous one must be known by now.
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
