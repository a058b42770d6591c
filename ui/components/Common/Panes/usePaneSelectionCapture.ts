import type { ContextLocator, ContextOrigin } from '@shared/ai/prompt-records.ts'
import { useDebounceFn, useEventListener, useMutationObserver } from '@vueuse/core'
import { onScopeDispose, shallowRef } from 'vue'
import { createPaneContext, paneContextLabel } from '@/model/ai/prompt/pane-contexts.ts'
import {
  type PaneSelection,
  type SelectionSource,
  useContextProviders,
} from '@/store/workspace/routing/context-providers.ts'
import { unmarkText } from '@/platform/editor-focus.ts'
import { beginPaneContextDrag, endPaneContextDrag } from '@/store/workspace/routing/pane-context-drag.ts'
import { usePointerSelecting } from '../usePointerSelecting.ts'

const UPDATE_DELAY_MS = 80
const EDITABLE = 'input, textarea, [contenteditable="true"]'
const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement)

/** Offers the text that a person selects in a pane to whoever can send it on, also by dragging. */
export function usePaneSelectionCapture(options: {
  paneId: () => string
  tabId: () => string
  kind: ContextLocator['kind']
  root: () => HTMLElement | null | undefined
  /** Where the text stands; null when it can't be told. */
  buildLocator: (range: Range, text: string) => ContextLocator | null
  /** In place of the selected text as the page gives it. */
  readText?: (range: Range, text: string) => string
  /** What else is known of the pane. */
  origin?: () => Partial<ContextOrigin>
  /** For what stands in a window over the panes. */
  closeDialog?: () => void
}): SelectionSource {
  const { buildLocator, readText, root } = options
  const selection = shallowRef<PaneSelection | null>(null)
  let held: Range | null = null

  function isNodeWithin(element: HTMLElement, node: Node): boolean {
    const at = elementOf(node)
    return !!at && element.contains(at) && !at.closest(EDITABLE)
  }
  function read(): PaneSelection | null {
    const element = root()
    const selected = document.getSelection()
    if (!element || !selected?.rangeCount) return null
    const range = selected.getRangeAt(0)
    const { collapsed, endContainer, startContainer } = range
    if (collapsed || !isNodeWithin(element, startContainer) || !isNodeWithin(element, endContainer))
      return null
    const plain = selected.toString()
    const text = readText?.(range, plain) ?? plain
    const locator = text.trim() ? buildLocator(range, text) : null
    if (!locator) return null
    held = range.cloneRange()
    return { text, locator, label: paneContextLabel(locator), capturedAtMs: Date.now() }
  }
  /** Such as the palette, which offers to do something with the selection. */
  function isBelowDialog(): boolean {
    const dialog = document.activeElement?.closest('[role="dialog"]')
    return !!dialog && !dialog.contains(root() ?? null)
  }
  function update(): void {
    const next = read()
    if (!next && isBelowDialog()) return
    if (!next) held = null
    if (next || selection.value) selection.value = next
  }
  useEventListener(document, 'selectionchange', useDebounceFn(update, UPDATE_DELAY_MS))
  // No event tells that what was selected has been taken out of the page.
  useMutationObserver(
    () => (selection.value ? root() : null),
    () => held?.collapsed && update(),
    { characterData: true, childList: true, subtree: true },
  )
  const isPointerSelecting = usePointerSelecting(root, update)

  const source: SelectionSource = {
    get paneId() {
      return options.paneId()
    },
    get tabId() {
      return options.tabId()
    },
    get dialog() {
      const element = options.closeDialog && root()?.closest<HTMLElement>('[role="dialog"]')
      return element ? { element, close: options.closeDialog! } : null
    },
    kind: options.kind,
    selection,
    isPointerSelecting,
    measureAnchorRect: () =>
      [...(held?.getClientRects() ?? [])].at(-1) ?? held?.getBoundingClientRect() ?? null,
    capture() {
      if (!selection.value) return null
      const { capturedAtMs, locator, text } = selection.value
      const origin = { ...options.origin?.(), tabId: options.tabId(), paneId: options.paneId() }
      return createPaneContext(text, locator, origin, capturedAtMs)
    },
    clear() {
      unmarkText()
      selection.value = held = null
    },
    refocus: () => root()?.focus(),
  }
  useEventListener(root, 'dragstart', event => {
    // What is moved about by itself isn't the selected text.
    if (event.target instanceof Element && event.target.closest('[draggable="true"]')) return
    const context = source.capture()
    if (context) beginPaneContextDrag(event, context)
  })
  useEventListener(root, 'dragend', endPaneContextDrag)
  onScopeDispose(useContextProviders().register(options.paneId(), source))
  return source
}
