import type { DropdownMenuItem } from '@nuxt/ui'
import { keyEventMatchesBinding, MODIFIER_KEYS } from './key-events.ts'
import { isEditableElement } from './scope-resolution.ts'

const inMenu = ({ target }: Event) => target instanceof Element && target.closest('[role="menu"]') !== null

/** The row of the explorer whose menu was open last, or that was pressed. The keyboard has gone to where somebody writes, or to its pane. */
let row: HTMLElement | null = null
let isPressed = false
const noteRow =
  (byPress: boolean) =>
  ({ target }: Event): void => {
    row = target instanceof Element ? target.closest<HTMLElement>('[role="treeitem"]') : null
    isPressed = byPress
  }
export const noteMenuRow = noteRow(false)
export const notePressedRow = noteRow(true)
export function leaveMenuRow(event: Event): void {
  if (!inMenu(event)) row = null
}
/** Whatever asks for another name of a row, to give it is work in the list: the keyboard is there before, and after. */
export const goToMenuRow = (): void => row?.focus({ preventScroll: true })
const ROW_COMMANDS = ['renameExplorerRow', 'deleteExplorerRow', 'deleteExplorerGitBranch']
/**
 * Who has just read in that menu which key renames or deletes means its row, and nothing that has the keyboard. So does who has
 * just pressed the row; only what runs in its terminal has keys of its own. Answers whether the row has taken the key.
 */
export function handKeyToRow(
  event: KeyboardEvent,
  bindings: Readonly<Record<string, string | null>>,
): boolean {
  if (!row || !event.isTrusted || inMenu(event) || MODIFIER_KEYS.has(event.key)) return false
  const wanted = row
  row = null
  const command = ROW_COMMANDS.find(id => keyEventMatchesBinding(event, bindings[id] ?? ''))
  const isForProgram = isPressed && (event.target as Element).closest('[data-terminal-surface]') !== null
  const isForText = isEditableElement(event.target) && command !== 'renameExplorerRow'
  if (!command || isForText || isForProgram || !wanted.isConnected || !wanted.checkVisibility()) return false
  const holder = document.activeElement
  wanted.focus({ preventScroll: true })
  // A command ends its way before that.
  let isLeftOver = false
  const hear = () => (isLeftOver = true)
  wanted.addEventListener(event.type, hear)
  wanted.dispatchEvent(new KeyboardEvent(event.type, event))
  wanted.removeEventListener(event.type, hear)
  if (isLeftOver && holder instanceof HTMLElement) holder.focus({ preventScroll: true })
  else event.preventDefault()
  return !isLeftOver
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
