import { useEventListener } from '@vueuse/core'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

export const PLACES =
  '[data-shortcut-pane], [data-shortcut-scope="aiRailPane"], [data-shortcut-scope="gitMergeMessage"]'
/** What one writes in; a field among others is only filled in. */
export const WRITING = 'textarea, [contenteditable="true"], input[data-pane-focus-target]'
/** There a digit is an answer. */
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
/** Who only looks something up there goes on writing. */
const EXPLORER_TABS = '[data-window-part="explorer"] [role="tab"]'
const MENUS = '[role="menu"], [role="listbox"]'
/** The sentence is gone with the press, and the next key has nothing to do with it. */
const SENDS = '[data-sends-words]'
const MESSAGES = '.velmora-toast-overlay'

export interface Place {
  holder: HTMLElement
  caret: Range | null
}
export function placeInUse(): Place | null {
  const { activeElement: holder } = document
  if (!(holder instanceof HTMLElement) || isPageLevelTarget(holder)) return null
  const selection = getSelection()
  return { holder, caret: selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null }
}
export function goBackTo({ caret, holder }: Place): void {
  holder.focus({ preventScroll: true })
  // An editor begins at its start when it lost its place.
  if (!caret || !holder.isContentEditable || !holder.contains(caret.startContainer)) return
  const selection = getSelection()
  selection?.removeAllRanges()
  selection?.addRange(caret)
}

const isBeside = (button: Element | null, field: HTMLElement): boolean =>
  !!button && (button.matches(EXPLORER_TABS) || !!button.closest(PLACES)?.contains(field))

export const hasText = (field: HTMLElement): boolean => !!('value' in field ? field.value : field.textContent)

/**
 * Who leaves a sentence to press a button beside it goes on writing there: on the button each blank would press it again.
 * Enter still belongs to the button, and so does a blank where nothing is written yet. Gives what finds that sentence.
 */
export function useWriteOn(): () => HTMLElement | null {
  let left: Place | null = null
  /** Where somebody was who presses something in a message: that has nothing to do with what they work on. */
  let before: Place | null = null

  function press({ target }: Event): void {
    before = null
    if (!(target instanceof Element) || target.closest(MENUS)) return
    const place = placeInUse()
    if (target.closest(MESSAGES)) {
      if (!place?.holder.closest(MESSAGES)) before = place
      return
    }
    if (place && !(place.holder instanceof HTMLButtonElement))
      left = place.holder.matches(WRITING) ? place : null
    const button = target.closest('button')
    if (left && (button?.matches(SENDS) || !isBeside(button, left.holder))) left = null
  }
  function leaveMessage({ target }: Event): void {
    const place = before
    before = null
    if (place?.holder.isConnected && (target as Element).closest(`${MESSAGES} button`)) goBackTo(place)
  }
  function writeOn(event: KeyboardEvent): void {
    const { altKey, ctrlKey, isComposing, key, metaKey } = event
    // Who walks on from the button by keyboard means the buttons.
    if (key === 'Tab') left = null
    if (!left || altKey || ctrlKey || metaKey || isComposing || key.length > 1) return
    const field = left.holder
    const isBlank = key === ' '
    if (isBlank && !hasText(field)) return
    const holder = document.activeElement
    const isOnButton = holder instanceof HTMLButtonElement && isBeside(holder, field)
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
  return () => left?.holder ?? null
}
