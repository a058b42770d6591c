import type { DropdownMenuItem } from '@nuxt/ui'

/** The row of the explorer whose menu was opened last. */
let row: HTMLElement | null = null
export function noteMenuRow({ target }: Event): void {
  row = target instanceof Element ? target.closest<HTMLElement>('[role="treeitem"]') : null
}
/** A new name is written in the list: the focus is there before, and comes back there. */
export const goToMenuRow = (): void => row?.focus({ preventScroll: true })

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
