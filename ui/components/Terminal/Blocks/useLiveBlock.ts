import type { TerminalSize } from '@shared/contract/terminals.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, type ShallowRef, shallowRef, watch } from 'vue'
import {
  createLiveBlockTerminal,
  type LiveBlockTerminal,
} from '@/model/terminals/blocks/block-worker-client.ts'
import type { LiveScreen } from '@/model/terminals/blocks/block-worker-messages.ts'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import { BlockRows, NO_ROWS, type PackedRows } from '@/model/terminals/blocks/packed-rows.ts'
import { createShrinkHold } from '@/model/terminals/blocks/shrink-hold.ts'
import type { TerminalBlockSource } from './useTerminalBlockStream.ts'

const MAX_ROWS = 100_000
/** Output that was skipped during a flood is loaded after this time without new output. */
const QUIET_MS = 300
const HOLD_MS = 500
const RESIZE_MS = 100
const NO_SCREEN: LiveScreen = { usedRows: 1, alternate: false, lastLine: '', lineCount: 0 }

interface LiveBlockOptions {
  stream: TerminalBlockSource
  size: () => TerminalSize | null
  keepRows: (block: HeldTerminalBlock, cols: number, rows: BlockRows) => void
  renderRows: (block: HeldTerminalBlock, cols: number) => Promise<unknown>
  writeLive: (bytes: Uint8Array) => void
  /** Called when the terminal widget has grown. Its new rows need earlier output, which the widget no longer has. */
  refillLive: () => void
  onError: (error: unknown) => void
}
export interface LiveBlock {
  blockId: Readonly<Ref<string | null>>
  /** Rows that have left the screen of the running command. */
  scrollback: ShallowRef<BlockRows>
  /** `scrollback` and the rows on the screen. */
  rows: ComputedRef<BlockRows>
  screen: ShallowRef<LiveScreen>
}
/** A hidden terminal that turns the output of one command into rows. */
interface Mirror {
  block: HeldTerminalBlock
  size: TerminalSize
  terminal: LiveBlockTerminal
  rows: BlockRows
  /** Number of the next piece of output that the terminal hasn't got yet. */
  next: number
  prepended: number
  gaps: number
  /** Whether the beginning of the output is missing. */
  isCut: boolean
  isEnding: boolean
}

export function useLiveBlock(options: LiveBlockOptions): LiveBlock {
  const { stream, onError } = options
  const scrollback = shallowRef(NO_ROWS)
  const page = shallowRef<PackedRows | null>(null)
  const rows = computed(() => (page.value ? scrollback.value.plus(page.value) : scrollback.value))
  const screen = shallowRef(NO_SCREEN)
  const usedRows = createShrinkHold(1)
  const lineCount = createShrinkHold(0)
  let mirror: Mirror | null = null
  let latest: LiveScreen = NO_SCREEN
  let holdTimer: ReturnType<typeof setTimeout> | undefined
  let quietTimer: ReturnType<typeof setTimeout> | undefined

  /** Size for which the output is rendered. Each change renders all of it again, so quick changes are delayed. */
  const size = shallowRef(options.size())
  let resizing: ReturnType<typeof setTimeout> | undefined
  watch(
    options.size,
    next => {
      if (!next || !resizing) size.value = next
      if (!resizing && !mirror) return
      clearTimeout(resizing)
      resizing = setTimeout(() => {
        resizing = undefined
        size.value = next
      }, RESIZE_MS)
    },
    { flush: 'sync' },
  )

  function show(next: LiveScreen): void {
    latest = next
    const held = {
      ...next,
      usedRows: usedRows.read(next.usedRows),
      lineCount: lineCount.read(next.lineCount),
    }
    if (lineCount.isDropping) held.lastLine = screen.value.lastLine
    const now = screen.value
    if ((Object.keys(held) as (keyof LiveScreen)[]).some(key => held[key] !== now[key])) screen.value = held
    clearTimeout(holdTimer)
    if (usedRows.isDropping || lineCount.isDropping) holdTimer = setTimeout(() => show(latest), HOLD_MS)
  }
  function close(): void {
    clearTimeout(holdTimer)
    // Rendering the last rows of an ending command still needs its terminal.
    if (mirror && !mirror.isEnding) mirror.terminal.dispose()
    mirror = null
    scrollback.value = NO_ROWS
    page.value = null
    screen.value = NO_SCREEN
    usedRows.reset()
    lineCount.reset()
  }
  function open(block: HeldTerminalBlock, now: TerminalSize): Mirror {
    const isSame = mirror?.block === block
    if (isSame) {
      mirror!.terminal.dispose()
      // `usedRows` delays a decrease, because a program may only be redrawing. On a smaller screen, the decrease is final.
      if (mirror!.size.rows > now.rows) usedRows.reset()
    } else close()
    const { bytes, firstChunk, gaps, prepended } = block
    // The previous rows stay visible until the new terminal has processed the output.
    let isFresh = true
    const terminal = createLiveBlockTerminal(now, ({ rows: gone, isErased, page: left, screen: next }) => {
      opened.rows = (isErased ? NO_ROWS : opened.rows).plus(gone).last(MAX_ROWS)
      if (mirror !== opened) return
      if (isFresh || isErased || gone.ends.length) scrollback.value = opened.rows
      page.value = left
      isFresh = false
      show(next)
    })
    const opened: Mirror = {
      block,
      size: now,
      terminal,
      rows: block.bytesStart > block.outputStart ? NO_ROWS.asEnd() : NO_ROWS,
      next: firstChunk + bytes.length,
      prepended,
      gaps,
      isCut: block.bytesStart > Math.max(block.outputStart, block.retainedStart),
      isEnding: false,
    }
    if (bytes.length) terminal.write([...bytes], { cols: block.cols, rows: block.rows })
    return (mirror = opened)
  }
  function loadHead(block: HeldTerminalBlock): void {
    stream.loadLiveHead(block).catch(onError)
  }

  /** Moves an ended command from the widget into the list, once its rows can be rendered there. */
  async function handOver(ending: Mirror): Promise<void> {
    const { block, terminal, size: made } = ending
    ending.isEnding = true
    try {
      const page = await terminal.end()
      if (block.gaps === ending.gaps && !ending.isCut)
        options.keepRows(block, made.cols, ending.rows.plus(page).last(MAX_ROWS))
      else await options.renderRows(block, made.cols)
    } catch (error) {
      onError(error)
    }
    terminal.dispose()
    const bytes = stream.releaseLive(block.id)
    if (mirror === ending) close()
    if (bytes.length) options.writeLive(bytes)
  }
  function update(): void {
    const id = stream.liveBlockId.value
    const now = size.value
    const block = id === null ? null : (stream.blocks.value.findLast(one => one.id === id) ?? null)
    if (!block || !now) return close()
    const isSame = mirror?.block === block && mirror.size.cols === now.cols && mirror.size.rows === now.rows
    if (isSame && mirror!.isEnding) return
    let current = mirror
    const isLarger =
      current?.block === block && (current.size.cols < now.cols || current.size.rows < now.rows)
    if (isLarger && current!.rows.length && !latest.alternate) options.refillLive()
    if (!current || !isSame || block.prepended !== current.prepended) {
      // Of a flood, even the output that was just loaded may lack the beginning.
      const isLoaded = isSame
      current = open(block, now)
      if (current.isCut && !isLoaded) loadHead(block)
    } else {
      const fresh = block.bytes.slice(Math.max(0, current.next - block.firstChunk))
      current.next = block.firstChunk + block.bytes.length
      if (fresh.length) current.terminal.write(fresh)
    }
    const { status, outputEnd, bytesEnd } = block
    if (
      status !== 'running' &&
      (outputEnd === null || bytesEnd >= outputEnd || outputEnd === block.outputStart)
    )
      return void handOver(current)
    clearTimeout(quietTimer)
    if (block.gaps !== current.gaps)
      quietTimer = setTimeout(() => mirror === current && loadHead(block), QUIET_MS)
  }
  // With `sync`, the rows are made while the terminal widget is still drawing.
  watch([stream.revision, stream.liveBlockId, size], update, { immediate: true, flush: 'sync' })
  onScopeDispose(() => {
    clearTimeout(quietTimer)
    clearTimeout(resizing)
    close()
  })
  return { blockId: stream.liveBlockId, scrollback, rows, screen }
}
