import type { ContextLocator } from '@shared/ai/prompt-records.ts'
import type { TerminalLink } from '@shared/contract/terminals.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Terminal } from '@xterm/xterm'
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, type Ref, shallowRef } from 'vue'
import { usePointerSelecting } from '@/components/Common/usePointerSelecting.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { createPaneContext, paneContextLabel } from '@/model/ai/prompt/pane-contexts.ts'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import {
  blockPositionAt,
  type BlockPosition,
  blockSelectionText,
} from '@/model/terminals/blocks/block-selection.ts'
import { NO_ROWS } from '@/model/terminals/blocks/packed-rows.ts'
import { readLinkElement } from '@/model/terminals/blocks/row-segments.ts'
import { type CopiedText, copyText } from '@/platform/clipboard.ts'
import { unmarkText } from '@/platform/editor-focus.ts'
import { frameDrawn } from '@/platform/frame-drawn.ts'
import { type PaneSelection, useContextProviders } from '@/store/workspace/routing/context-providers.ts'
import type { BlocksViewModel } from './useBlocksViewModel.ts'

interface SelectionOptions {
  paneId: string
  area: Readonly<Ref<HTMLElement | null>>
  model: BlocksViewModel
  terminal: () => Terminal | null
}
export interface BlockSelection {
  /** The selected text, in the list or in the terminal of the running command. */
  readText: () => CopiedText
  selectAll: () => void
  /** Start and end of the selection. Without a selection, the position of the last click. */
  ends: Readonly<Ref<readonly BlockPosition[]>>
  handleClick: (event: MouseEvent, openLink: (link: TerminalLink) => void) => void
}

/** Number of a row in its block. The command is row 0, and its output is counted from 1. */
const rowNumber = (place: BlockPosition | null) => (place?.row ?? -1) + 1

export function useBlockSelection({ paneId, area, model, terminal }: SelectionOptions): BlockSelection {
  const scope = usePaneScope()
  const held = shallowRef<PaneSelection | null>(null)
  const ends = shallowRef<readonly BlockPosition[]>([])
  /** Position of the last click. Shift and a click select from here, even if the terminal has taken the focus since. */
  let clicked: Range | null = null

  const isInList = (node: Node) => area.value?.contains(node) === true && !terminal()?.element?.contains(node)
  /** The selection of the whole list, including rows that aren't rendered. */
  function readAll(range: Range): ReturnType<typeof readRange> {
    const { items } = model.list.value
    const [first, last] = [items[0], items.at(-1)]
    if (!first || !last) return null
    const isHeader = last.kind === 'header'
    const end = { blockId: last.blockId, row: isHeader ? null : last.rowEnd - 1, offset: Infinity }
    return { range, start: { blockId: first.blockId, row: null, offset: 0 }, end }
  }
  function readRange(): { range: Range; start: BlockPosition | null; end: BlockPosition | null } | null {
    const selection = getSelection()
    if (!selection?.rangeCount || selection.isCollapsed) return null
    const range = selection.getRangeAt(0)
    if (range.startContainer === area.value && range.endContainer === area.value) return readAll(range)
    if (!isInList(range.startContainer) || !isInList(range.endContainer)) return null
    return {
      range,
      start: blockPositionAt(range.startContainer, range.startOffset),
      end: blockPositionAt(range.endContainer, range.endOffset),
    }
  }
  function readListText(): CopiedText {
    const found = readRange()
    if (!found) return ''
    const { start, end, range } = found
    if (!start || !end) return range.toString()
    const isInHeader = start.row === null && end.row === null && start.blockId === end.blockId
    // The header shows a command of several lines on one line, with signs for the line breaks.
    if (isInHeader && range.startContainer !== area.value) return range.toString().replaceAll(' ↵ ', '\n')
    const list = model.list.value
    const read = (rowsOf: BlocksViewModel['rowsOf']) =>
      blockSelectionText(list, { byId: model.blockById, rowsOf }, start, end) ?? range.toString()

    const ids = model.blocks.value.map(({ id }) => id)
    const selected = model.blocks.value.slice(ids.indexOf(start.blockId), ids.indexOf(end.blockId) + 1)
    const isMissing = (block: HeldTerminalBlock) =>
      !model.foldedIds.value.has(block.id) && model.rowCountOf(block) > 0 && !model.rowsOf(block).length
    if (!selected.some(isMissing)) return read(model.rowsOf)
    // Only a limited number of rendered rows is kept, so rendering the missing ones may drop those of other blocks.
    return async () => {
      const made = await Promise.all(
        selected.map(async block => (isMissing(block) ? model.freezeRows(block) : model.rowsOf(block))),
      )
      const byId = new Map(selected.map(({ id }, index) => [id, made[index]!]))
      return read(({ id }) => byId.get(id) ?? NO_ROWS)
    }
  }
  const readText = () => readListText() || (terminal()?.getSelection() ?? '')

  const positionOf = (range: Range) => blockPositionAt(range.startContainer, range.startOffset)
  const noteEnds = (places: (BlockPosition | null)[] | null) =>
    void (ends.value = places?.filter(place => place !== null) ?? [])
  function take(): void {
    const found = readRange()
    noteEnds(found ? [found.start, found.end] : clicked && [positionOf(clicked)])
    const text = found ? readListText() : ''
    // Long output is read by a function instead of being a text. It is too long to offer to an agent.
    if (typeof text !== 'string' || !text.trim() || !found || !scope) {
      held.value = null
      return
    }
    const { start, end } = found
    const locator: ContextLocator = {
      kind: 'terminal',
      runtimeKey: getBindingRuntimeKey(scope.pane.binding, paneId),
      sourceLabel: (start && model.blockById(start.blockId)?.command) || 'Terminal',
      startRow: rowNumber(start),
      startCol: start?.offset ?? 0,
      endRow: rowNumber(end),
      endCol: end?.offset ?? 0,
      endOffset: null,
    }
    held.value = { text, locator, label: paneContextLabel(locator), capturedAtMs: Date.now() }
  }
  let isTaking = false
  // Read the selection a little later. Reading it at once would force a layout for each key and each command.
  useEventListener(document, 'selectionchange', async () => {
    if (isTaking) return
    isTaking = true
    await frameDrawn()
    isTaking = false
    take()
  })
  // Copy the selection here, because the browser would copy only the rendered rows.
  useEventListener(area, 'copy', event => {
    if (!readRange()) return
    event.preventDefault()
    void copyText(readListText())
    // Remove the selection, so that the next Ctrl+C stops the running command instead of copying again.
    if (model.live.blockId.value !== null) getSelection()?.removeAllRanges()
  })
  useEventListener(
    area,
    'mousedown',
    (event: MouseEvent) => {
      // A right click keeps the selection for the context menu.
      if (event.button !== 0 && readRange()) event.preventDefault()
      if (event.button === 0 && event.shiftKey && clicked && isInList(clicked.startContainer) && !readRange())
        getSelection()?.collapse(clicked.startContainer, clicked.startOffset)
    },
    { capture: true },
  )

  if (scope)
    onScopeDispose(
      useContextProviders().register(paneId, {
        paneId,
        get tabId() {
          return scope.tabId
        },
        kind: 'terminal',
        selection: held,
        isPointerSelecting: usePointerSelecting(() => area.value),
        measureAnchorRect: () => readRange()?.range.getBoundingClientRect() ?? null,
        capture() {
          if (!held.value) return null
          const { capturedAtMs, locator, text } = held.value
          const paneLabel = locator.kind === 'terminal' ? locator.sourceLabel : ''
          const start = readRange()?.start
          const cwd = (start && model.blockById(start.blockId)?.cwd) ?? null
          const origin = { tabId: scope.tabId, paneId, paneLabel, cwd }
          return createPaneContext(text, locator, origin, capturedAtMs)
        },
        clear() {
          unmarkText()
          held.value = null
        },
        refocus: () => area.value?.focus({ preventScroll: true }),
      }),
    )
  return {
    ends,
    readText,
    selectAll: () => area.value && getSelection()?.selectAllChildren(area.value),
    handleClick(event, openLink) {
      const selection = getSelection()
      if (event.button !== 0 || selection?.isCollapsed === false) return
      clicked = selection?.rangeCount ? selection.getRangeAt(0) : null
      noteEnds(clicked && [positionOf(clicked)])
      const link = event.target instanceof Element && readLinkElement(event.target)
      if (link) openLink(link)
    },
  }
}
