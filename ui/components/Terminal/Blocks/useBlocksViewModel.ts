/*
 * Combines the block stream, the folds, the rendered rows and the live block into the list that is
 * shown. Finished blocks are rendered by `freezer` at the width in `cols`, and `frozen` is raised
 * afterwards so that row counts and the list are computed again. The rows of the live block come
 * from `live` instead. `showRange` reports back which items are visible, and their blocks are
 * passed on for rendering, except live and folded ones.
 */
import type { TerminalSize } from '@shared/contract/terminals.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { type BlockList, createBlockListBuilder } from '@/model/terminals/blocks/block-list-items.ts'
import { createBackgroundFreezer, createBlockRowFreezer } from '@/model/terminals/blocks/block-row-freezer.ts'
import { renderBlockRows } from '@/model/terminals/blocks/block-worker-client.ts'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import { type BlockRows, blockRowsText, NO_ROWS } from '@/model/terminals/blocks/packed-rows.ts'
import { frameDrawn } from '@/platform/frame-drawn.ts'
import { type BlockFolds, type FoldPersistence, useBlockFolds } from './useBlockFolds.ts'
import { type LiveBlock, useLiveBlock } from './useLiveBlock.ts'
import type { TerminalBlockSource } from './useTerminalBlockStream.ts'

/**
 * Used until the size of the terminal is known.
 */
const USUAL_COLS = 80
/**
 * The width must stay unchanged for this long before the blocks are rendered at it.
 */
const RESIZE_MS = 100
/** Rows that are kept of one command's output. The first rows of longer output are dropped. */
const MAX_BLOCK_ROWS = 100_000
const GONE = new TextEncoder().encode('\x1b[2m(output no longer retained)\x1b[0m')

interface ViewModelOptions {
  stream: TerminalBlockSource
  size: () => TerminalSize | null
  layout: () => { headerHeight: number; tailMoreHeight: number; cellHeight: number }
  folds: FoldPersistence
  writeLive: (bytes: Uint8Array) => void
  refillLive: () => void
  onError: (error: unknown) => void
}
export interface BlocksViewModel extends BlockFolds {
  blocks: TerminalBlockSource['blocks']
  live: LiveBlock
  list: ComputedRef<BlockList>
  cols: Ref<number>
  blockById: (id: string) => HeldTerminalBlock | null
  /**
   * Returns the rows at the current width without rendering any. `NO_ROWS` can mean that they
   * aren't rendered yet, in which case `freezeRows` makes them.
   */
  rowsOf: (block: HeldTerminalBlock) => BlockRows
  rowCountOf: (block: HeldTerminalBlock) => number
  showRange: (first: number, last: number) => void
  /** Shows all rows of a failed command instead of only the last ones. */
  expandTail: (blockId: string) => void
  freezeRows: (block: HeldTerminalBlock) => Promise<BlockRows>
  readOutput: (block: HeldTerminalBlock) => Promise<string>
}

export function useBlocksViewModel(options: ViewModelOptions): BlocksViewModel {
  const { stream, size, onError } = options
  const folds = useBlockFolds(stream, options.folds)
  const expanded = shallowRef<ReadonlySet<string>>(new Set())
  const cols = ref(size()?.cols ?? USUAL_COLS)
  /** Increases when more rows have been rendered, at most once per frame. */
  const frozen = ref(0)
  let frame = 0
  function noteFrozen(): void {
    // `||=` requests a frame only if none is waiting, so many rendered blocks cause one update of
    // the list.
    frame ||= requestAnimationFrame(() => {
      frame = 0
      frozen.value++
    })
  }

  const freezer = createBlockRowFreezer(async (block, width) => {
    const chunks = await stream.outputOf(block)
    // The block had lines, but no bytes of them are left, so a notice is rendered in their place.
    const isGone = block.lineCount > 0 && !chunks.some(({ length }) => length)
    const rows = await renderBlockRows(isGone ? [GONE] : chunks, width, block)
    const length = chunks.reduce((sum, chunk) => sum + chunk.length, 0)
    // Compares the bytes received with the length of the output. For output from 100 to 500, 400
    // bytes are whole, while 250 are only a part and the rows are returned through `asEnd`. So are
    // rows that reach the maximum, since earlier ones may have been dropped.
    const isWhole = length >= (block.outputEnd ?? block.bytesEnd) - block.outputStart
    return isGone || (isWhole && rows.length < MAX_BLOCK_ROWS) ? rows : rows.asEnd()
  })
  // `rowCountOf` and `idsInSight` can be passed here because function declarations are hoisted.
  // They read `live`, `list` and `visible`, which are set up further down, so they must not be
  // called before that.
  const background = createBackgroundFreezer(freezer, {
    rowCountOf,
    idsInSight,
    onFrozen: noteFrozen,
    onError,
    rest: frameDrawn,
  })
  const live = useLiveBlock({
    stream,
    size,
    // Rows that the live block already has go straight into the freezer. `frozen` is raised at
    // once instead of in the next frame, so the list can use them immediately.
    keepRows(block, width, rows) {
      freezer.put(block, width, rows)
      frozen.value++
    },
    renderRows: (block, width) => freezer.freeze(block, width).then(() => frozen.value++),
    writeLive: options.writeLive,
    refillLive: options.refillLive,
    onError,
  })

  const isLive = ({ id }: HeldTerminalBlock) => id === live.blockId.value
  const byId = computed(() => new Map(stream.blocks.value.map(block => [block.id, block])))
  function rowsOf(block: HeldTerminalBlock): BlockRows {
    if (isLive(block)) return live.scrollback.value
    // `frozen.value >= 0` is always true. Reading it makes computed values depend on the counter,
    // so they run again when more rows have been rendered.
    return (frozen.value >= 0 && block.status !== 'running' && freezer.peek(block, cols.value)) || NO_ROWS
  }
  function rowCountOf(block: HeldTerminalBlock): number {
    if (isLive(block)) return live.scrollback.value.length
    if (block.status === 'running') return 0
    // Until a block is rendered, its line count stands in for the number of rows, up to the
    // maximum: 250,000 lines count as 100,000. The number can change once the real rows are known.
    return (
      (frozen.value >= 0 ? freezer.peek(block, cols.value)?.length : 0) ??
      Math.min(block.lineCount, MAX_BLOCK_ROWS)
    )
  }

  const build = createBlockListBuilder()
  const list = computed(() => {
    const folded = folds.foldedIds.value
    const listed = stream.blocks.value.map(block => ({
      id: block.id,
      status: block.status,
      rowCount: rowCountOf(block),
      folded: folded.has(block.id),
      expanded: expanded.value.has(block.id),
      live: isLive(block),
    }))
    return build(listed, options.layout())
  })

  // Indexes of the first and last visible item, both included. The initial values make an empty
  // range, as `slice(0, 0)` returns nothing.
  let visible: [number, number] = [0, -1]
  function idsInSight(): ReadonlySet<string> {
    const shown = list.value.items.slice(visible[0], visible[1] + 1).map(({ blockId }) => blockId)
    // The list scrolls to each new command, so its rows are rendered early, while its header is drawn.
    return new Set([...shown, ...stream.blocks.value.slice(-1).map(({ id }) => id)])
  }
  function freezeVisible(): void {
    // An id whose block has left the stream is dropped here, because `visible` may still refer to
    // an older list.
    const blocks = [...idsInSight()].flatMap(id => byId.value.get(id) ?? [])
    background.freezeVisible(
      blocks.filter(block => !isLive(block) && !folds.foldedIds.value.has(block.id)),
      cols.value,
    )
  }
  // This runs immediately, so everything that `idsInSight` and `freezeVisible` read must be set up
  // above it.
  watch(
    [stream.blocks, cols, live.blockId],
    () => {
      background.schedule(
        stream.blocks.value.filter(block => !isLive(block)),
        cols.value,
      )
      freezeVisible()
    },
    { immediate: true },
  )
  // Set while a resize is going on, so it also serves as the flag for that.
  let resizing: ReturnType<typeof setTimeout> | undefined
  watch(
    // Ignore the width of a full-screen program. It has no scrollbar beside it, so it is wider than the list.
    () => (live.screen.value.alternate ? null : size()?.cols),
    next => {
      if (!next) return
      // While a pane is being resized, rendering for each width after the first would be wasted.
      if (!resizing) cols.value = next
      // Without blocks there is nothing to render again, so each width is taken at once and no
      // timer is started.
      if (!resizing && !stream.blocks.value.length) return
      clearTimeout(resizing)
      // Each new width restarts the timer. Going quickly from 80 to 90, 100 and 110 columns
      // renders at 90 right away and then at 110, but never at 100.
      resizing = setTimeout(() => {
        resizing = undefined
        cols.value = next
      }, RESIZE_MS)
    },
  )
  // A timer or frame left behind would still change `cols` or `frozen` after the scope has ended.
  onScopeDispose(() => {
    clearTimeout(resizing)
    cancelAnimationFrame(frame)
    background.dispose()
    freezer.clear()
  })

  const freezeRows = (block: HeldTerminalBlock) => freezer.freeze(block, cols.value)
  return {
    ...folds,
    blocks: stream.blocks,
    live,
    list,
    cols,
    blockById: id => byId.value.get(id) ?? null,
    rowsOf,
    rowCountOf,
    // The indexes must refer to the current `list`, because `idsInSight` uses them to slice its
    // items.
    showRange(first, last) {
      visible = [first, last]
      freezeVisible()
    },
    // The set is replaced, since a shallow ref doesn't notice an added id. Nothing here removes an
    // id again.
    expandTail: blockId => (expanded.value = new Set([...expanded.value, blockId])),
    freezeRows,
    // The text comes from the rendered rows and not from the raw bytes, so output that is gone
    // yields the notice.
    readOutput: async block => blockRowsText(await freezeRows(block)),
  }
}
