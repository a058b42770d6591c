/*
 * Remembers a selection in the running terminal as block positions and recreates it as a DOM
 * selection once the same rows are in the list. `note` records each change of the widget's
 * selection, and a change of `model.list` triggers `handOver` after rendering. A key press or
 * another terminal discards the record. If a check in `handOver` fails, the widget's selection
 * stays as it is.
 */
import type { Terminal } from '@xterm/xterm'
import { nextTick, type Ref, watch } from 'vue'
import { type BlockPosition, blockSelectionText } from '@/model/terminals/blocks/block-selection.ts'
import { isProgrammaticSelection } from '../Emulator/terminal-selection.ts'
import type { BlocksViewModel } from './useBlocksViewModel.ts'

interface HandoverOptions {
  area: Readonly<Ref<HTMLElement | null>>
  model: BlocksViewModel
  terminal: () => Terminal | null
  stay: () => void
}

/** Text node and offset of a character in a rendered row. */
function letterAt(row: Element, offset: number): [Node, number] {
  const texts = document.createTreeWalker(row, NodeFilter.SHOW_TEXT)
  let left = offset
  for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
    // With the texts `ab` and `cd`, offset 2 gives the end of `ab`, and offset 3 leaves 1, which
    // is inside `cd`.
    if (left <= text.length) return [text, left]
    left -= text.length
  }
  // Reached when the row has no text or the offset lies beyond it. The position is then the end of
  // the row.
  return [row, row.childNodes.length]
}

/** Keeps text selected when its lines move from the running terminal into the list. */
export function useSelectionHandover({ area, model, stay, terminal }: HandoverOptions): void {
  let selected: { start: BlockPosition; end: BlockPosition; text: string } | null = null

  function note(widget: Terminal): void {
    if (isProgrammaticSelection(widget)) return
    const [range, blockId] = [widget.getSelectionPosition(), model.live.blockId.value]
    // Rows that have left the screen come first in the block, so with 30 of them, `y` 2 becomes
    // row 32.
    const above = model.live.scrollback.value.length
    const place = ({ x, y }: { x: number; y: number }) => ({ blockId: blockId!, row: above + y, offset: x })
    // An empty selection also clears the record, and so does the alternate buffer, whose lines
    // don't continue the scrollback.
    selected =
      range && blockId !== null && widget.buffer.active.type === 'normal'
        ? { start: place(range.start), end: place(range.end), text: widget.getSelection() }
        : null
    if (selected) stay()
  }
  function handOver(): void {
    const [widget, found] = [terminal(), selected]
    // If the focus has moved, the person may have selected something else.
    if (!widget || !found || document.activeElement !== widget.textarea) return
    const { end, start, text } = found
    const rows = { byId: model.blockById, rowsOf: model.rowsOf }
    // The program may have overwritten the selected text.
    if (blockSelectionText(model.list.value, rows, start, end)?.trimEnd() !== text.trimEnd()) return
    // A row that isn't in the DOM yields nothing, and the handover stops before anything is
    // cleared.
    const [first, last] = [start, end].map(({ blockId, row }) =>
      area.value?.querySelector(`[data-block-id="${CSS.escape(blockId)}"] [data-row="${row}"]`),
    )
    if (!first || !last) return
    // Clearing may run `note` and reset `selected`, but the positions needed below are already in
    // local variables.
    widget.clearSelection()
    area.value!.focus({ preventScroll: true })
    getSelection()!.setBaseAndExtent(...letterAt(first, start.offset), ...letterAt(last, end.offset))
  }
  watch(
    terminal,
    (widget, _, onCleanup) => {
      selected = null
      const listeners = [
        widget?.onSelectionChange(() => note(widget)),
        widget?.onKey(() => (selected = null)),
      ]
      onCleanup(() => listeners.forEach(listener => listener?.dispose()))
    },
    { immediate: true },
  )
  // The new rows reach the DOM only after the next tick. `selected` survives a handover, but later
  // runs return early while the focus is outside the widget.
  watch(model.list, () => selected && nextTick(handOver))
}
