import { canHoldFocus } from '@/platform/editor-focus.ts'
import { FIELDS } from '@/platform/hand.ts'
import { MODIFIER_KEYS } from '../shortcuts/key-events.ts'
import { isPageLevelTarget } from '../shortcuts/scope-resolution.ts'
import * as words from './waiting-words.ts'
import { findHolder, isLetter, textOf } from './waiting-words.ts'

// Who writes a sentence goes on with it, also when they press a button or open a menu beside it.

const POPOVER = '[data-reka-popper-content-wrapper] [role="dialog"]'
/** What somebody presses there has nothing to do with what they work on. */
const OVER = `[role="menu"], [role="listbox"], ${POPOVER}, .velmora-toast-overlay`
const OPEN = `${words.MENUS}, ${POPOVER}[data-state="open"]`
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const PLACES = `[data-shortcut-pane], ${RAIL}, [data-shortcut-scope="gitMergeMessage"]`
/** What stands there has nothing to do with the sentence; buttons at the window's edge belong to whoever works on. */
const ELSEWHERE = `[data-pane-id], ${RAIL}, [role="dialog"], [role="tree"], [data-inbox-overlay]`
/** What one writes in; a field among others is only filled in. */
const WRITING = 'textarea, [contenteditable="true"], input[data-pane-focus-target]'
/** There a digit is an answer. */
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
/** The sentence is gone with the press, and the next key has nothing to do with it. */
const SENDS = '[data-sends-words]'
const WALKING = /^(?:Arrow|Home|End|Page|Tab)/

/** The field that was left for a button beside it, or else for a menu. */
let left: HTMLElement | null = null
let isByButton = false
/** What was typed in the menu; null once somebody walks there by key. */
let search: string | null = ''
let isLeavingMenu = false

const isBeside = (button: Element, field: HTMLElement) =>
  !button.closest(ELSEWHERE) || !!button.closest(PLACES)?.contains(field)
export const findLeftSentence = (): HTMLElement | null => (isByButton ? left : null)

export function notePress({ button: hand, target }: PointerEvent): void {
  if (!(target instanceof Element) || target.closest(OVER)) return
  const holder = findHolder() as HTMLElement
  search = ''
  isLeavingMenu = false
  if (!isPageLevelTarget(holder) && !holder.matches('button')) left = holder.matches(WRITING) ? holder : null
  const button = target.closest('button')
  // Anything has a menu under the other button.
  const pressed = button ?? (hand === 2 ? target : null)
  if (!pressed || !left || !isBeside(pressed, left)) left = null
  isByButton = !!button && !button.matches(SENDS)
}
/** On the button each blank would press it again. Enter still belongs to it, and so does a blank where nothing is written yet. */
export function goesOnFromButton(event: KeyboardEvent): boolean {
  const { key } = event
  // Who walks on from the button by keyboard means the buttons.
  if (key === 'Tab') isByButton = false
  if (!left || !isByButton || !isLetter(event) || (key === ' ' && !textOf(left))) return false
  const holder = findHolder()
  // Entries of a menu are buttons, too.
  if (holder.closest(words.MENUS)) return false
  // A button may be gone once it was pressed.
  if (!isPageLevelTarget(holder) && !(holder.matches('button') && isBeside(holder, left))) return false
  if ((/\d/.test(key) && holder.closest(REQUEST)) || !canHoldFocus(left)) return false
  left.focus({ preventScroll: true })
  // The letters before this one may still be waiting.
  words.give()
  return words.insert(key)
}
/** What begins an entry of a menu looks for that, as a single word does; other words close it, and are for the sentence. */
export function goesOnFromMenu(event: KeyboardEvent): boolean {
  const { key } = event
  const field = left
  const holder = findHolder()
  const open = holder.closest(OPEN)
  // A menu that a key opens belongs to what has the keyboard, not to a field that was left for a button before.
  if (!open && !isLetter(event) && !MODIFIER_KEYS.has(key)) search = null
  const menu = field && !words.isKeyboardExpected() && open
  // Beside its search there may be buttons, which stay once they were pressed.
  if (!menu || (menu.querySelector(FIELDS) && !holder.matches('button'))) return false
  if (WALKING.test(key)) search = null
  if (search === null || !isLetter(event) || !canHoldFocus(field)) return false
  search += key
  // The first blank would choose what is ticked.
  if (!search.trim()) return key === ' ' && textOf(field) !== ''
  if (!search.includes(' ') || words.findEntry(menu, search)) return false
  isLeavingMenu = true
  menu.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  words.typeIntoNextField(search, holder => holder === field)
  return true
}

/** The menu has closed for the sentence. */
export function returnsFromMenu(): boolean {
  if (!isLeavingMenu || !left) return false
  const field = left
  setTimeout(() => field.focus({ preventScroll: true }))
  return true
}
/** What they would have gone back to, had nothing come over it. */
export const findLeft = (): HTMLElement | null => left
