import type { DropdownMenuItem } from '@nuxt/ui'

/** The row of the explorer whose context menu was opened last. */
let row: HTMLElement | null = null
export function noteMenuRow({ target }: Event): void {
  row = target instanceof Element ? target.closest<HTMLElement>('[role="treeitem"]') : null
}
/**
 * Returns the focus to the row whose context menu was opened last. Called before the row is renamed, so that the focus comes back
 * to it afterwards.
 */
export const goToMenuRow = (): void => row?.focus({ preventScroll: true })

export interface RowMenu {
  name: string
  /** Kind of the row's item, such as a branch. */
  kind?: string
  items: DropdownMenuItem[][]
}
let take: ((menu: RowMenu) => void) | null = null
/** Call before opening the context menu of a row. Returns true if only its items are needed: the menu then stays closed. */
export function answerMenu(menu: () => RowMenu): boolean {
  take?.(menu())
  return take !== null
}

const ROW = '[role="treeitem"], [role="option"], [role="listitem"], [data-task-card]'
/** Returns the items of the focused row's context menu, without opening it. */
export function askRowMenu(): RowMenu | null {
  const { activeElement } = document
  const last = activeElement?.closest(ROW)?.parentElement
  let answer: RowMenu | null = null
  take = menu => (answer = menu)
  // The event doesn't bubble, so that nothing around the row opens its own menu. It is therefore sent to each element up to the
  // row.
  for (let at = last && activeElement; at && !answer; at = at === last ? null : at.parentElement)
    at.dispatchEvent(new Event('contextmenu'))
  take = null
  return answer
}
