import { useEventListener } from '@vueuse/core'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import { goOnInField, isKeyboardExpected } from '@/commands/shortcuts/typing-ahead.ts'

const PLACES =
  '[data-shortcut-pane], [data-shortcut-scope="aiRailPane"], [data-shortcut-scope="gitMergeMessage"]'
/** What one writes in; a field among others is only filled in. */
const WRITING = 'textarea, [contenteditable="true"], input[data-pane-focus-target]'
/** There a digit is an answer. */
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const MENUS = '[role="menu"], [role="listbox"]'
const OPEN_MENU = '[role="menu"][data-state="open"]'
/** The sentence is gone with the press, and the next key has nothing to do with it. */
const SENDS = '[data-sends-words]'
const MESSAGES = '.velmora-toast-overlay'

interface Place {
  holder: HTMLElement
  caret: Range | null
}
function placeInUse(): Place | null {
  const { activeElement: holder } = document
  if (!(holder instanceof HTMLElement) || isPageLevelTarget(holder)) return null
  const selection = getSelection()
  return { holder, caret: selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null }
}
function goBackTo({ caret, holder }: Place): void {
  holder.focus({ preventScroll: true })
  // An editor begins at its start when it lost its place.
  if (!caret || !holder.isContentEditable || !holder.contains(caret.startContainer)) return
  const selection = getSelection()
  selection?.removeAllRanges()
  selection?.addRange(caret)
}

const hasText = (field: HTMLElement) => !!('value' in field ? field.value : field.textContent)

/**
 * Who leaves a sentence to press a button beside it goes on writing there: on the button each blank would press it again,
 * and its menu has a use for one word only. Enter still belongs to the button, and so does a blank where nothing is written
 * yet. Gives what finds that sentence.
 */
export function useWriteOn(): () => HTMLElement | null {
  let left: Place | null = null
  /** Where somebody was who presses something in a message: that has nothing to do with what they work on. */
  let before: Place | null = null
  /** What was typed in the menu of the button; null for who walks through it by keyboard. */
  let inMenu: string | null = ''
  let isLeavingMenu = false

  function press({ target }: Event): void {
    before = null
    inMenu = ''
    isLeavingMenu = false
    if (!(target instanceof Element) || target.closest(MENUS)) return
    const place = placeInUse()
    if (target.closest(MESSAGES)) {
      if (!place?.holder.closest(MESSAGES)) before = place
      return
    }
    if (place && !(place.holder instanceof HTMLButtonElement))
      left = place.holder.matches(WRITING) ? place : null
    const button = target.closest('button')
    if (left && (button?.matches(SENDS) || !button?.closest(PLACES)?.contains(left.holder))) left = null
  }
  function leaveMessage({ target }: Event): void {
    const place = before
    before = null
    if (place?.holder.isConnected && (target as Element).closest(`${MESSAGES} button`)) goBackTo(place)
  }
  function writeInMenu(menu: Element, event: KeyboardEvent, { holder: field }: Place): void {
    if (inMenu === null) return
    inMenu += event.key
    const isSentence = inMenu.includes(' ') && inMenu.trim() !== ''
    // The first blank would choose what is ticked.
    if (!isSentence && (event.key !== ' ' || !hasText(field))) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!isSentence) return
    isLeavingMenu = true
    menu.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    goOnInField(field, inMenu)
  }
  function leaveMenu(event: Event): void {
    if (!left || !isLeavingMenu) return
    event.preventDefault()
    const place = left
    setTimeout(() => goBackTo(place))
  }
  function writeOn(event: KeyboardEvent): void {
    const { altKey, ctrlKey, isComposing, key, metaKey } = event
    if (isKeyboardExpected()) return
    // Who walks on from the button by keyboard means the buttons.
    if (key === 'Tab') left = null
    const holder = document.activeElement
    const menu = holder?.closest(OPEN_MENU)
    if (menu && /^(?:Arrow|Home|End|Tab)/.test(key)) inMenu = null
    if (!left || altKey || ctrlKey || metaKey || isComposing || key.length > 1) return
    if (menu) return writeInMenu(menu, event, left)
    const field = left.holder
    const isBlank = key === ' '
    if (isBlank && !hasText(field)) return
    const isOnButton = holder instanceof HTMLButtonElement && !!holder.closest(PLACES)?.contains(field)
    // A button may be gone once it was pressed.
    if (!isOnButton && !isPageLevelTarget(holder)) return
    if (/\d/.test(key) && holder?.closest(REQUEST)) return
    if (!field.checkVisibility() || field.closest('[inert]')) return
    goBackTo(left)
    event.stopImmediatePropagation()
    if (!isBlank) return
    event.preventDefault()
    document.execCommand('insertText', false, ' ')
  }
  useEventListener(window, 'pointerdown', press, { capture: true })
  // A message keeps its clicks for itself.
  useEventListener(window, 'click', leaveMessage, { capture: true })
  useEventListener(window, 'keydown', writeOn, { capture: true })
  useEventListener(document, 'focusScope.autoFocusOnUnmount', leaveMenu, { capture: true })
  return () => left?.holder ?? null
}
