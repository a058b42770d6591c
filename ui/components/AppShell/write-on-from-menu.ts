import { useEventListener } from '@vueuse/core'
import { goOnInField, isKeyboardExpected } from '@/commands/shortcuts/typing-ahead.ts'
import { goBackTo, hasText, type Place, placeInUse, PLACES, WRITING } from './write-on.ts'

const MENU = '[role="menu"]'
const POPOVER = '[data-reka-popper-content-wrapper] [role="dialog"]'
const OPEN = `:is(${MENU}, ${POPOVER})[data-state="open"]`
const FIELDS = 'input, textarea, [contenteditable="true"]'
/** What stands there has menus of its own; those at the window's edge belong to whoever works on. */
const ELSEWHERE = '[data-pane-id], [role="dialog"], [role="tree"], [data-inbox-overlay]'
const WALKING = /^(?:Arrow|Home|End|Page|Tab)/

/**
 * Who opens a menu by hand beside a sentence, and writes on, means the sentence. A single word looks for an entry; with the
 * next one the menu closes, and all that was typed in it goes where it belongs. Hears the keys before everybody else.
 */
export function useWriteOnFromMenu(): void {
  /** Where the sentence stands that was left for a button, or for a menu. */
  let left: Place | null = null
  let typed = ''
  let isWalking = false
  let isLeaving = false

  function press({ button: hand, target }: PointerEvent): void {
    if (!(target instanceof Element) || target.closest(`${MENU}, ${POPOVER}`)) return
    typed = ''
    isWalking = isLeaving = false
    const place = placeInUse()
    if (place && !(place.holder instanceof HTMLButtonElement))
      left = place.holder.matches(WRITING) ? place : null
    // Anything has a menu under the other button.
    const pressed = target.closest('button') ?? (hand === 2 ? target : null)
    const isBeside = !!left && !!pressed?.closest(PLACES)?.contains(left.holder)
    if (!isBeside && (!pressed || pressed.closest(ELSEWHERE))) left = null
  }
  function write(event: KeyboardEvent): void {
    const { altKey, ctrlKey, isComposing, key, metaKey } = event
    const menu = left && document.activeElement?.closest(OPEN)
    if (!left || !menu || menu.querySelector(FIELDS) || isKeyboardExpected()) return
    isWalking ||= WALKING.test(key)
    if (isWalking || altKey || ctrlKey || metaKey || isComposing || key.length > 1) return
    const { holder: field } = left
    if (!field.checkVisibility()) return
    typed += key
    const isSentence = typed.includes(' ') && typed.trim() !== ''
    // The first blank would choose what is ticked.
    if (!isSentence && (key !== ' ' || !hasText(field))) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!isSentence) return
    isLeaving = true
    menu.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    goOnInField(field, typed)
  }
  function leave(event: Event): void {
    const place = left
    if (!place || !isLeaving) return
    event.preventDefault()
    setTimeout(() => goBackTo(place))
  }
  useEventListener(window, 'pointerdown', press, { capture: true })
  useEventListener(window, 'keydown', write, { capture: true })
  useEventListener(document, 'focusScope.autoFocusOnUnmount', leave, { capture: true })
}
