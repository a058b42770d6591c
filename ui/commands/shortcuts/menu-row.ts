import type { DropdownMenuItem } from '@nuxt/ui'

/** Explorer row whose context menu was opened last. */
let row: HTMLElement | null = null
export function noteMenuRow({ target }: Event): void {
  row = target instanceof Element ? target.closest<HTMLElement>('[role="treeitem"]') : null
}
/** Restores the focus to that row before it is renamed, so that it returns there afterwards. */
export const goToMenuRow = (): void => row?.focus({ preventScroll: true })

export interface RowMenu {
  name: string
  /** Type of the object that the row stands for. */
  kind?: string
  items: DropdownMenuItem[][]
}
let take: ((menu: RowMenu) => void) | null = null
/** Called by a list before it opens a row's menu. Returns true if only the items were requested, so the menu stays closed. */
export function answerMenu(menu: () => RowMenu): boolean {
  take?.(menu())
  return take !== null
}

const ROW = '[role="treeitem"], [role="option"], [role="listitem"], [data-task-card]'
/** Reads the context menu of the focused row without opening it. */
export function askRowMenu(): RowMenu | null {
  const { activeElement } = document
  const last = activeElement?.closest(ROW)?.parentElement
  let answer: RowMenu | null = null
  take = menu => (answer = menu)
  // Each element gets an event that doesn't bubble, so that no element around the row opens its own menu.
  for (let at = last && activeElement; at && !answer; at = at === last ? null : at.parentElement)
    at.dispatchEvent(new Event('contextmenu'))
  take = null
  return answer
}
