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

/**
 * The focus returns even to an empty field for an answer: typed into the prompt below it, the words would answer all questions at
 * once.
 */
const ASKED = '[data-shortcut-scope="aiPendingInput"]'

/**
 * Buttons that add one more of a kind are where the next is added. The next title would otherwise go into a half-written comment
 * and be sent with it.
 */
const ADDERS = '[data-adds-more]'

/**
 * Calls `focus` when the workspace wants the focus in this pane and the pane is there to take it. A field with a half-written text
 * gets the focus back itself, whatever else the pane would choose. So does a web page, whose text isn't known here.
 */
export function useFocusOnPaneFocusRequest(options: { paneId: () => string; focus: () => void }): void {
  const { state, visiblePaneIds } = useVelmora()
  let last: HTMLElement | null = null
  const isGuest = () => !!last?.matches(PAGES)
  let hasGone = false
  /** The button that was pressed to leave the pane isn't where its text goes on. */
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
