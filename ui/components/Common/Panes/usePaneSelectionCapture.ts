import type { ContextLocator, ContextOrigin } from '@shared/ai/prompt-records.ts'
import { useDebounceFn, useEventListener, useMutationObserver } from '@vueuse/core'
import { onScopeDispose, shallowRef, watch } from 'vue'
import { createPaneContext, paneContextLabel } from '@/model/ai/prompt/pane-contexts.ts'
import { diffSelectionText } from '@/model/ai/transcript/selection-locators.ts'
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

/**
 * Offers text that is selected in a pane to other parts of the application. For example, it can be sent or dragged to a prompt.
 */
export function usePaneSelectionCapture(options: {
  paneId: () => string
  tabId: () => string
  kind: ContextLocator['kind']
  root: () => HTMLElement | null | undefined
  /** Describes where the text is, such as a file and its lines. Null if that is unknown. */
  buildLocator: (range: Range) => ContextLocator | null
  /** Returns the whole selected text, if the page contains only a part of it. Null if the page contains all of it. */
  readText?: (range: Range, selected: string) => string | null
  /** The records that the page shows. When they change, the selected text may be another, or lie in other lines. */
  records?: () => unknown
  origin?: () => Partial<ContextOrigin>
  closeDialog?: () => void
}): SelectionSource {
  const { buildLocator, root } = options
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
    const locator = plain.trim() ? buildLocator(range) : null
    if (!locator) return null
    const text =
      options.readText?.(range, plain) ??
      (locator.kind === 'gitDiff' ? diffSelectionText(range, plain, element) : plain)
    held = range.cloneRange()
    return { text, locator, label: paneContextLabel(locator), capturedAtMs: Date.now() }
  }
  /**
   * Whether a dialog is open above the pane, such as the command palette. It takes the selection away, but may need the selected
   * text.
   */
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
  // Watch for changes of the page, as there is no event when the selected text is removed from it.
  useMutationObserver(
    () => (selection.value ? root() : null),
    () => held?.collapsed && update(),
    { characterData: true, childList: true, subtree: true },
  )
  watch(
    () => options.records?.(),
    () => {
      const { value: before } = selection
      const now = before && read()
      if (now) selection.value = { ...now, capturedAtMs: before.capturedAtMs }
    },
    { flush: 'post' },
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
    // If a draggable element is grabbed, the element itself is dragged, not the selected text.
    if (event.target instanceof Element && event.target.closest('[draggable="true"]')) return
    const context = source.capture()
    if (context) beginPaneContextDrag(event, context)
  })
  useEventListener(root, 'dragend', endPaneContextDrag)
  onScopeDispose(useContextProviders().register(options.paneId(), source))
  return source
}
