import type { DropdownMenuItem } from '@nuxt/ui'
import { keyEventMatchesBinding, MODIFIER_KEYS } from './key-events.ts'
import { isEditableElement } from './scope-resolution.ts'

const inMenu = ({ target }: Event) => target instanceof Element && target.closest('[role="menu"]') !== null

/** The row of the explorer whose menu was open last. The keyboard has gone back to where somebody writes since. */
let row: HTMLElement | null = null
export function noteMenuRow({ target }: Event): void {
  row = target instanceof Element ? target.closest<HTMLElement>('[role="treeitem"]') : null
}
export function leaveMenuRow(event: Event): void {
  if (!inMenu(event)) row = null
}
/** Whatever asks for another name of a row, to give it is work in the list: the keyboard is there before, and after. */
export const goToMenuRow = (): void => row?.focus({ preventScroll: true })
/**
 * Who has just read in that menu which key renames or deletes means its row, and nothing that has the keyboard. Answers whether
 * the key was handed to the row.
 */
export function handKeyToMenuRow(
  event: KeyboardEvent,
  bindings: Readonly<Record<string, string | null>>,
): boolean {
  if (!row || !event.isTrusted || inMenu(event) || MODIFIER_KEYS.has(event.key)) return false
  const wanted = row
  row = null
  const renames = keyEventMatchesBinding(event, bindings.renameExplorerRow ?? '')
  const deletes = keyEventMatchesBinding(event, bindings.deleteExplorerRow ?? '')
  const isForText = isEditableElement(event.target) && !renames
  if ((!renames && !deletes) || isForText || !wanted.isConnected || !wanted.checkVisibility()) return false
  wanted.focus({ preventScroll: true })
  if (!wanted.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
  return true
}

/** What the menu of a row offers. */
export interface RowMenu {
  name: string
  /** What the row stands for, in a word. */
  kind?: string
  items: DropdownMenuItem[][]
}
let take: ((menu: RowMenu) => void) | null = null
/** A list tells here what a row offers, before it shows that: true when it was only asked for. */
export function answerMenu(menu: () => RowMenu): boolean {
  take?.(menu())
  return take !== null
}

const ROW = '[role="treeitem"], [role="option"], [role="listitem"], [data-task-card]'
/** What the menu would offer of the row that has the keyboard; it stays closed. */
export function askRowMenu(): RowMenu | null {
  const { activeElement } = document
  const last = activeElement?.closest(ROW)?.parentElement
  let answer: RowMenu | null = null
  take = menu => (answer = menu)
  // It goes from element to element itself, so that nothing around the row hears it and opens a menu.
  for (let at = last && activeElement; at && !answer; at = at === last ? null : at.parentElement)
    at.dispatchEvent(new Event('contextmenu'))
  take = null
  return answer
}
