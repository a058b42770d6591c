import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, watch } from 'vue'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { mayTakeKeyboard, isInPane } from '@/commands/shortcuts/pane-keyboard.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { PAGES } from '@/platform/hand.ts'
import { onGuestFocus } from './guest-focus.ts'

const hasWords = (field: HTMLElement) =>
  !!('value' in field ? String(field.value) : (field.textContent ?? '')).trim()

/** If the focus moves to a dialog or menu, the person hasn't left the pane. */
const LAYERS = '[data-dismissable-layer], [role="dialog"], [role="menu"]'

/**
 * An answer to an agent's question. Its field gets the focus back even if it is empty. Otherwise the text would be typed into the
 * prompt below, which answers all questions at once.
 */
const ASKED = '[data-shortcut-scope="aiPendingInput"]'

/**
 * Buttons that add another item, such as a further task. They get the focus back themselves, not the field before them: a title
 * typed there would become part of an unfinished comment.
 */
const ADDERS = '[data-adds-more]'

/**
 * Calls `focus` when the workspace asks for the focus in this pane. If a field in the pane contains an unfinished text, that
 * field gets the focus back instead. So does an embedded web page, as its fields can't be read from here.
 */
export function useFocusOnPaneFocusRequest(options: { paneId: () => string; focus: () => void }): void {
  const { state, visiblePaneIds } = useVelmora()
  let last: HTMLElement | null = null
  const isGuest = () => !!last?.matches(PAGES)
  let hasGone = false
  /** Whether the focus has moved from a field to a button. The field gets it back only if it contains text. */
  let isAtButton = false
  useEventListener(document, 'focusin', event => {
    const target = event.target as HTMLElement
    if (isInPane(target, options.paneId())) {
      isAtButton = target.matches(`button:not(${ADDERS})`) && !!last && (isGuest() || isEditableElement(last))
      if (!isAtButton) last = target
      hasGone = false
    } else if (!target.closest(LAYERS)) hasGone = true
  })
  onScopeDispose(onGuestFocus((frame, id) => id === options.paneId() && (last = frame)))
  const isGoneBackTo = (field: HTMLElement) =>
    hasWords(field) || (!isAtButton && (!hasGone || field.closest(ASKED) !== null))
  function focus(): void {
    const isLeft = isGuest()
      ? last?.isConnected
      : last && isEditableElement(last) && isGoneBackTo(last) && canHoldFocus(last)
    if (last && isLeft) last.focus({ preventScroll: true })
    else options.focus()
  }
  watch(
    () => state.paneFocusRequest,
    async (request, before) => {
      if (request?.paneId !== options.paneId()) return
      const isLate = before === undefined
      await nextTick()
      if (request !== state.paneFocusRequest || !visiblePaneIds.value.has(request.paneId)) return
      if (!isLate || mayTakeKeyboard(request.paneId)) focus()
    },
    { immediate: true },
  )
}
