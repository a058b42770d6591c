import { useResizeObserver } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import type { DiffRowList } from '@/model/git/diff/diff-row-list.ts'
import { type DiffSide, type DiffVirtualRow, HEADER_HEIGHT, LINE_HEIGHT } from '@/model/git/diff-types.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

/** Height of rendered rows above and below the visible part. */
const MARGIN_PX = 600
/** After a jump to a file, this file counts as the active one for this time, while rows around it are still loading. */
const PIN_MS = 500
/** After a jump to a line, this much of the lines above stays visible. */
const LEAD_PX = 3 * LINE_HEIGHT

/** Place in a diff. Line 0 stands for the file itself. */
export interface DiffPlace {
  fileKey: string
  side: DiffSide
  line: number
}

/**
 * The scroll position and visible rows of a diff. Rows above change their heights while files load; the visible rows stay in
 * place.
 */
export function useDiffScrollAnchor(options: {
  list: Readonly<Ref<HTMLElement | null>>
  viewer: DiffViewerRows
  onWindow: (first: number, last: number) => void
  onActiveFile: (key: string) => void
}) {
  const { list, viewer, onWindow, onActiveFile } = options
  const { rows } = viewer
  const scrollTop = ref(0)
  const viewHeight = ref(0)
  const activeFileKey = shallowRef<string | null>(null)
  let pinned: { key: string; timer: number } | null = null
  let navigation = 0
  /** Target of the last jump. The list can't scroll beyond its end, so the target may be below the top. */
  let landed: { row: DiffVirtualRow; offset: number } | null = null
  let lineTarget: DiffPlace | null = null
  let isAnchoring = false

  /** Height of the rows rendered beyond the visible part. It is 0 at first, so that the first rows appear sooner. */
  const margin = ref(0)
  const first = computed(() => rows.value.indexAtOffset(scrollTop.value - margin.value))
  const last = computed(() =>
    rows.value.indexAtOffset(scrollTop.value + (viewHeight.value || 800) + margin.value),
  )
  const visibleRows = computed(() => rows.value.slice(first.value, last.value + 1))
  const visibleTop = computed(() => rows.value.offsets[first.value]!)
  const headerOf = (fileKey: string) => rows.value.fileHeaderIndex.get(fileKey) ?? 0
  const topIndex = computed(() => rows.value.indexAtOffset(scrollTop.value))
  const bottomIndex = computed(() => rows.value.indexAtOffset(scrollTop.value + viewHeight.value))

  function unpin(): void {
    if (pinned) clearTimeout(pinned.timer)
    pinned = null
  }
  function setActiveFile(key: string): void {
    if (activeFileKey.value === key) return
    activeFileKey.value = key
    onActiveFile(key)
  }
  function updateActiveFile(): void {
    const key = findLanded() === null ? viewer.fileKeyAt(topIndex.value) : landed!.row.fileKey
    if (key === null || (pinned && pinned.key !== key)) return
    unpin()
    setActiveFile(key)
  }
  function report(): void {
    if (isAnchoring) return
    onWindow(first.value, last.value + 1)
    updateActiveFile()
  }
  function scrollTo(top: number): void {
    scrollTop.value = Math.max(0, top)
    if (list.value) list.value.scrollTop = scrollTop.value
  }

  function widen(): void {
    if (margin.value) return
    margin.value = MARGIN_PX
    report()
  }
  const stopWaiting = watch(
    visibleRows,
    shown => {
      if (!shown.length || shown.some(({ kind }) => kind === 'placeholder')) return
      requestAnimationFrame(() => setTimeout(widen))
      void nextTick(() => stopWaiting())
    },
    { flush: 'post', immediate: true },
  )

  useResizeObserver(list, ([entry]) => {
    const height = entry!.contentRect.height
    // Browsers reset the scroll position of a hidden element. Restore it when the diff is visible again.
    if (height && !viewHeight.value && list.value) list.value.scrollTop = scrollTop.value
    viewHeight.value = height
    if (height) report()
  })
  function handleScroll(): void {
    if (!list.value?.clientHeight || isAnchoring) return
    scrollTop.value = list.value.scrollTop
    margin.value = MARGIN_PX
    report()
  }

  const isLoadingAround = (before: DiffRowList, y: number) =>
    before
      .slice(before.indexAtOffset(y - MARGIN_PX), before.indexAtOffset(y + viewHeight.value + MARGIN_PX) + 1)
      .some(({ kind }) => kind === 'placeholder')

  /** Returns the scroll position that shows a row at the top, below the floating header of its file. */
  function topOf(index: number): number {
    const row = rows.value.rowAt(index)
    const top = rows.value.offsets[index]!
    if (row?.kind === 'separator') return top + row.leadingSpace
    return row?.kind === 'fileHeader' ? top : Math.max(0, top - HEADER_HEIGHT)
  }
  /**
   * Returns the scroll position after the rows have changed. The top row stays in place, or the target of a jump that is still
   * loading. If the top line is gone, the first visible one that is left stays.
   */
  function findPlace(before: DiffRowList): number {
    const y = list.value?.clientHeight ? list.value.scrollTop : scrollTop.value
    // If the number of rows is the same, only their heights have changed, as after a resize.
    const isSettling = before.length === rows.value.length || isLoadingAround(before, y)
    const target = isSettling ? findLanded() : null
    if (target !== null) return topOf(target)
    const now = rows.value
    const [top, bottom] = [y, y + viewHeight.value].map(at => before.indexAtOffset(at))
    const { fileKey } = before.rowAt(top!)!
    for (let index = top!; index <= bottom!; index++) {
      const row = before.rowAt(index)!
      const found = now.findRow(row)
      if (found >= 0)
        return now.offsets[found]! + Math.min(y - before.offsets[index]!, now.rowAt(found)!.size)
      if (row.kind !== 'unified' && row.kind !== 'split') break
    }
    const header = now.fileHeaderIndex.get(fileKey)
    const oldHeader = before.fileHeaderIndex.get(fileKey)
    return header === undefined || oldHeader === undefined
      ? y
      : y + now.offsets[header]! - before.offsets[oldHeader]!
  }
  watch(rows, async (_, before) => {
    if (!before.length || isAnchoring) return
    isAnchoring = true
    const wasLanded = findLanded() !== null
    // Set the new position first, so that its rows are rendered before the list scrolls there.
    scrollTop.value = findPlace(before)
    // Mostly, only files further down were loaded. Don't read the list's `scrollTop` then, which would force a layout.
    const staysThere =
      list.value?.scrollTop === scrollTop.value &&
      rows.value.height >= scrollTop.value + Math.max(1, viewHeight.value)
    await nextTick()
    const element = staysThere ? null : list.value
    if (element?.clientHeight && Math.abs(element.scrollTop - scrollTop.value) >= 1)
      element.scrollTop = scrollTop.value
    isAnchoring = false
    if (element?.clientHeight) scrollTop.value = element.scrollTop
    // If the person has jumped elsewhere meanwhile, `landed` is null.
    if (wasLanded && landed) landed.offset = scrollTop.value
    followLineTarget()
    report()
  })

  async function scrollToRow(index: number): Promise<void> {
    const row = rows.value.rowAt(index)
    if (!row) return
    const turn = ++navigation
    landed = null
    unpin()
    pinned = { key: row.fileKey, timer: window.setTimeout(unpin, PIN_MS) }
    activeFileKey.value = row.fileKey
    if (isAnchoring) await nextTick()
    if (turn !== navigation) return
    const now = rows.value.findRow(row)
    if (now >= 0) {
      scrollTo(topOf(now))
      // A hidden list can't scroll. It keeps the position in `scrollTop` and moves there once it is visible.
      if (list.value?.clientHeight) scrollTop.value = list.value.scrollTop
      landed = { row, offset: scrollTop.value }
      onWindow(now, now)
    }
    onActiveFile(row.fileKey)
  }

  function scrollToFile(key: string): void {
    lineTarget = null
    const index = rows.value.fileHeaderIndex.get(key)
    if (index !== undefined) void scrollToRow(index)
  }
  const isWaiting = (key: string) => {
    const header = rows.value.fileHeaderIndex.get(key)
    return header !== undefined && rows.value.rowAt(header + 1)?.kind === 'placeholder'
  }
  /** Returns the first of the rows that stay visible above a line after a jump to it. */
  function findLead(index: number, fileKey: string): number {
    const { offsets } = rows.value
    let lead = index
    while (lead > headerOf(fileKey) && offsets[index]! - offsets[lead - 1]! <= LEAD_PX) lead--
    return lead
  }
  function scrollToLine(fileKey: string, side: DiffSide, line: number): void {
    const index = rows.value.findLine(fileKey, side, line)
    if (index < 0) scrollToFile(fileKey)
    else void scrollToRow(findLead(index, fileKey))
    lineTarget = index < 0 && isWaiting(fileKey) ? { fileKey, side, line } : null
  }
  function followLineTarget(): void {
    if (!lineTarget) return
    const { fileKey, side, line } = lineTarget
    const index = rows.value.findLine(fileKey, side, line)
    if (index < 0 && isWaiting(fileKey)) return
    lineTarget = null
    if (index >= 0) void scrollToRow(findLead(index, fileKey))
  }

  /** Returns the target of the last jump, or null if the person has scrolled since. */
  function findLanded(): number | null {
    if (!landed || Math.abs(scrollTop.value - landed.offset) > 1) return null
    const index = rows.value.findRow(landed.row)
    return index < 0 ? null : index
  }

  /** Returns the line at the top, to which `scrollToLine` can return later. Null at the beginning of the list. */
  function findReadLine(): DiffPlace | null {
    if (scrollTop.value < 1) return null
    let index = rows.value.indexAtOffset(scrollTop.value + HEADER_HEIGHT + LEAD_PX)
    for (let row = rows.value.rowAt(index); row; row = rows.value.rowAt(--index)) {
      const { fileKey } = row
      const line = row.kind === 'split' ? (row.right ?? row.left)?.line : row.kind === 'unified' && row.line
      if (line && line.newNumber !== null) return { fileKey, side: 'new', line: line.newNumber }
      if (line && line.oldNumber !== null) return { fileKey, side: 'old', line: line.oldNumber }
      if (row.kind === 'fileHeader') return { fileKey, side: 'new', line: 0 }
    }
    return null
  }

  onScopeDispose(() => {
    navigation++
    unpin()
  })
  return {
    activeFileKey,
    scrollTop,
    topIndex,
    bottomIndex,
    /** Index of the last row that the floating header covers. */
    coveredIndex: () => rows.value.indexAtOffset(scrollTop.value + HEADER_HEIGHT - 1),
    firstIndex: first,
    visibleRows,
    visibleTop,
    handleScroll,
    findLanded,
    findReadLine,
    /** Whether the person has scrolled or jumped to a place. */
    hasMoved: () => navigation > 0 || scrollTop.value > 0,
    scrollToRow,
    scrollToFile,
    scrollToLine,
    scrollToSeparator(key: string) {
      lineTarget = null
      void scrollToRow(rows.value.findOther(({ rowId }) => rowId === `${key}::separator`))
    },
  }
}
export type DiffScrollAnchor = ReturnType<typeof useDiffScrollAnchor>
