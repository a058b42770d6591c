import type { ContextLocator } from '@shared/ai/prompt-records.ts'
import type { IBufferRange, Terminal } from '@xterm/xterm'
import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { usePointerSelecting } from '@/components/Common/usePointerSelecting.ts'
import { createPaneContext, paneContextLabel } from '@/model/ai/prompt/pane-contexts.ts'
import {
  type PaneSelection,
  type SelectionSource,
  useContextProviders,
} from '@/store/workspace/routing/context-providers.ts'
import { measureTerminalCell } from './terminal-fit.ts'
import { isProgrammaticSelection } from './terminal-selection.ts'

interface SelectionOptions {
  paneId: string
  /** A function, because a pane may move to another tab. */
  tabId: () => string
  terminal: Readonly<Ref<Terminal | null>>
  runtimeKey: () => string | null
  label: () => string
  cwd: () => string
}

function terminalSelectionLocator(
  { start, end }: IBufferRange,
  { runtimeKey, sourceLabel }: { runtimeKey: string | null; sourceLabel: string },
): ContextLocator {
  return {
    kind: 'terminal',
    runtimeKey,
    sourceLabel,
    startRow: start.y,
    startCol: start.x,
    endRow: end.y,
    endCol: end.x,
    endOffset: null,
  }
}

/** Position of a cell in the window; null if its row isn't visible. */
export function terminalCellRect(terminal: Terminal, { x, y }: IBufferRange['end']): DOMRect | null {
  const row = y - terminal.buffer.active.viewportY
  const box = terminal.element?.querySelector('.xterm-screen')?.getBoundingClientRect()
  if (row < 0 || row >= terminal.rows || !box?.width || !box.height) return null
  const width = measureTerminalCell(terminal)?.width ?? box.width / terminal.cols
  const height = measureTerminalCell(terminal)?.height ?? box.height / terminal.rows
  return new DOMRect(box.left + x * width, box.top + row * height, width, height)
}

export function useTerminalSelectionSource(options: SelectionOptions): void {
  const { paneId, terminal } = options
  const selection = shallowRef<PaneSelection | null>(null)
  let end: IBufferRange['end'] | null = null

  function take(widget: Terminal): void {
    if (isProgrammaticSelection(widget)) return
    const text = widget.getSelection()
    const position = text.trim() ? widget.getSelectionPosition() : undefined
    end = position?.end ?? null
    const locator =
      position &&
      terminalSelectionLocator(position, { runtimeKey: options.runtimeKey(), sourceLabel: options.label() })
    selection.value = locator
      ? { text, locator, label: paneContextLabel(locator), capturedAtMs: Date.now() }
      : null
  }
  watch(
    terminal,
    (widget, _, onCleanup) => {
      selection.value = end = null
      const listener = widget?.onSelectionChange(() => take(widget))
      onCleanup(() => listener?.dispose())
    },
    { immediate: true },
  )
  const source: SelectionSource = {
    paneId,
    get tabId() {
      return options.tabId()
    },
    kind: 'terminal',
    selection,
    // The widget reports no change if the same text is selected again, so read the selection after each use of the pointer.
    isPointerSelecting: usePointerSelecting(
      () => terminal.value?.element,
      () => terminal.value && take(terminal.value),
    ),
    measureAnchorRect: () => (terminal.value && end ? terminalCellRect(terminal.value, end) : null),
    capture() {
      const held = selection.value
      if (!held) return null
      const origin = { tabId: options.tabId(), paneId, paneLabel: options.label(), cwd: options.cwd() }
      return createPaneContext(held.text, held.locator, origin, held.capturedAtMs)
    },
    clear() {
      terminal.value?.clearSelection()
      selection.value = end = null
    },
    refocus: () => terminal.value?.focus(),
  }
  onScopeDispose(useContextProviders().register(paneId, source))
}
