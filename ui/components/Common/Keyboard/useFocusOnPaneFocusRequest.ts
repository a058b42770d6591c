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

/** A dialog or menu is no place to go on to: from there one comes back to the same field. */
const LAYERS = '[data-dismissable-layer], [role="dialog"], [role="menu"]'

/** Also an empty field is gone back to there: in the prompt below it the words would answer all questions at once. */
const ASKED = '[data-shortcut-scope="aiPendingInput"]'

/**
 * Calls `focus` when the workspace wants the keyboard in this pane and the pane is there to take it. Who left in the middle of a
 * sentence writes on in the field where that stands, whatever else the pane would choose; what stands in a page only that knows.
 */
export function useFocusOnPaneFocusRequest(options: { paneId: () => string; focus: () => void }): void {
  const { state, visiblePaneIds } = useVelmora()
  let last: HTMLElement | null = null
  const isGuest = () => !!last?.matches(PAGES)
  let hasGone = false
  /** A button beside the field may be what leads elsewhere. */
  let isAtButton = false
  useEventListener(document, 'focusin', event => {
    const target = event.target as HTMLElement
    if (isInPane(target, options.paneId())) {
      isAtButton = target.matches('button') && !!last && (isGuest() || isEditableElement(last))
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
