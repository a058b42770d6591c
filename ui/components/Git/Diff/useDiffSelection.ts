import { until, useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, nextTick, type Ref, shallowRef, watch } from 'vue'
import type { MarkedDiffLine } from '@/model/ai/transcript/selection-locators.ts'
import type { DiffLineView, DiffVirtualRow } from '@/model/git/diff-types.ts'
import type { DiffScrollAnchor } from './useDiffScrollAnchor.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

interface DrawnRow {
  index: number
  row: DiffVirtualRow
}
interface SelectedLine extends MarkedDiffLine {
  /** Selected part of the line. Only the first and last lines can be partly selected. */
  part: string
}
const CODE = '[data-diff-code]'

/** Returns the part of a line's text that lies in the selection. */
function readPart(range: Range, code: Element): string {
  const part = document.createRange()
  part.selectNodeContents(code)
  if (part.compareBoundaryPoints(Range.START_TO_START, range) < 0)
    part.setStart(range.startContainer, range.startOffset)
  if (part.compareBoundaryPoints(Range.END_TO_END, range) > 0)
    part.setEnd(range.endContainer, range.endOffset)
  return part.toString()
}

/**
 * Selects and copies the text of a diff. The page contains only the rows near the visible part, so the text comes from the diff's
 * records. The rows at both ends of the selection stay in the page, however far away they are, because the browser would move the
 * selection otherwise.
 */
export function useDiffSelection(options: {
  list: Readonly<Ref<HTMLElement | null>>
  viewer: DiffViewerRows
  anchor: DiffScrollAnchor
  /** Side of a split diff that can be selected. Undefined for both. */
  column: Ref<string | undefined>
  loadAll: () => void
}): {
  drawn: ComputedRef<DrawnRow[]>
  /** Vertical position of the first drawn row. */
  top: ComputedRef<number>
  /** Returns the lines of a selection. Null if it begins or ends outside of the diff. */
  listLines: (range: Range) => SelectedLine[] | null
  copy: (event: ClipboardEvent) => void
  selectAll: () => Promise<void>
} {
  const { anchor, column, list, viewer } = options
  const { rows } = viewer
  const ends = shallowRef<readonly number[]>([])
  const drawn = computed(() => {
    const first = anchor.firstIndex.value
    const near = anchor.visibleRows.value.map((row, i) => ({ row, index: first + i }))
    const far = [...new Set(ends.value)].toSorted((a, b) => a - b)
    const draw = (index: number) => ({ row: rows.value.rowAt(index)!, index })
    return [
      ...far.filter(index => index < first).map(draw),
      ...near,
      ...far.filter(index => index >= first + near.length).map(draw),
    ]
  })
  const top = computed(() => {
    const above = drawn.value.filter(({ index }) => index < anchor.firstIndex.value)
    return above.reduce((left, { row }) => left - row.size, anchor.visibleTop.value)
  })

  const findElement = (index: number) =>
    list.value?.querySelector(`[data-row-id="${CSS.escape(rows.value.rowAt(index)!.rowId)}"]`)
  /** Index of the row that contains a node; −1 if none does. */
  function findRow(node: Node | null): number {
    const element = node instanceof Element ? node : node?.parentElement
    const id = element?.closest<HTMLElement>('[data-row-id]')?.dataset.rowId
    if (id === undefined || !list.value?.contains(element!)) return -1
    return drawn.value.find(({ row }) => row.rowId === id)?.index ?? -1
  }
  useEventListener(document, 'selectionchange', () => {
    const { anchorNode = null, focusNode = null, isCollapsed = true } = getSelection() ?? {}
    const now = isCollapsed ? [] : [anchorNode, focusNode].map(findRow).filter(index => index >= 0)
    if (now.join() !== ends.value.join()) ends.value = now
  })
  /** For each end of the selection, whether its line is gone and it has moved to another one. */
  let moved: readonly boolean[] = []
  watch(
    rows,
    (now, before) => {
      const was = ends.value
      if (!was.length) return
      /** Follows an end of the selection to its new row. If that line is gone, to the next selected one that is left. */
      const follow = (end: number, i: number) => {
        const other = was[1 - i] ?? end
        for (let at = end; ; at += Math.sign(other - end)) {
          const index = now.findRow(before.rowAt(at)!)
          if (index >= 0 || at === other) return { index, isMoved: at !== end }
        }
      }
      const followed = was.map(follow).filter(({ index }) => index >= 0)
      ends.value = followed.map(({ index }) => index)
      moved = followed.map(({ isMoved }, i) => isMoved || !!moved[i])
    },
    { flush: 'sync' },
  )
  watch(
    rows,
    () => {
      const [movesAnchor, movesFocus] = moved
      moved = []
      const selection = getSelection()
      const [from, to] = ends.value.map(findElement)
      if (!(movesAnchor || movesFocus) || !selection?.anchorNode || !selection.focusNode || !from || !to)
        return
      // With a removed line, the browser moves the end to the nearest line in the page, which may be far from it.
      const isForward = ends.value[0]! <= ends.value[1]!
      const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
      selection.setBaseAndExtent(
        movesAnchor ? from : anchorNode,
        movesAnchor ? (isForward ? 0 : from.childNodes.length) : anchorOffset,
        movesFocus ? to : focusNode,
        movesFocus ? (isForward ? to.childNodes.length : 0) : focusOffset,
      )
    },
    { flush: 'post' },
  )

  function listLines(range: Range): SelectedLine[] | null {
    const [first, last] = [findRow(range.startContainer), findRow(range.endContainer)]
    if (first < 0 || last < 0) return null
    const lines: SelectedLine[] = []
    for (let index = first; index <= last; index++) {
      const row = rows.value.rowAt(index)!
      if (row.kind !== 'unified' && row.kind !== 'split') continue
      const element = index === first || index === last ? findElement(index) : null
      const add = (view: DiffLineView | null, side: 'old' | 'new', code: string) => {
        if (!view) return
        const { kind, text, newNumber, oldNumber } = view.line
        const found = text && element?.querySelector(code)
        lines.push({
          path: row.path,
          sign: { added: '+', removed: '-', context: ' ' }[kind],
          text,
          part: found ? readPart(range, found) : text,
          line: (side === 'old' ? oldNumber : newNumber)!,
          side,
        })
      }
      if (row.kind === 'unified') add(row, row.line.newNumber === null ? 'old' : 'new', CODE)
      else
        for (const side of ['old', 'new'] as const)
          if (!column.value || column.value === side)
            add(side === 'old' ? row.left : row.right, side, `[data-diff-column="${side}"] ${CODE}`)
    }
    return lines
  }
  const isLoading = () => rows.value.findOther(({ kind }) => kind === 'placeholder') >= 0

  return {
    drawn,
    top,
    listLines,
    copy(event) {
      const [first, last] = ends.value.toSorted((a, b) => a - b)
      if (first === undefined || last === undefined) return
      // If the page contains the whole selection, the browser copies it, including comments between the lines.
      const count = drawn.value.filter(({ index }) => index >= first && index <= last).length
      const lines = count > last - first ? null : listLines(getSelection()!.getRangeAt(0))
      if (!lines) return
      event.preventDefault()
      event.clipboardData!.setData('text/plain', lines.map(({ part }) => part).join('\n'))
    },
    async selectAll() {
      while (isLoading()) {
        // Repeated, because a changed file cancels the requests for other files.
        options.loadAll()
        await until(rows).changed()
      }
      if (!rows.value.length) return
      ends.value = [0, rows.value.length - 1]
      await nextTick()
      // Selects from the first row (a header) to the last one (a gap). If the selection ended in a line of code, it would shrink
      // when the line gets its colours.
      const [from, to] = ends.value.map(findElement)
      if (from && to) getSelection()?.setBaseAndExtent(from, 0, to, 0)
    },
  }
}
