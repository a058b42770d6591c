import { onScopeDispose } from 'vue'
import type { RowMenu } from '../shortcuts/menu-row.ts'

/** The context menu of something that is visible, such as a row or a pane. The command palette finds its items, too. */
export interface OfferedMenu extends RowMenu {
  id: string
  /** Additional text by which the palette finds the menu's items. */
  description?: string
  projectId?: string | null
  /** Whether the menu belongs to what the person is working with. Its items then come first in the palette. */
  isInHand: boolean
  /** Whether the menu belongs to the selected row. Its items then come before those of other menus with the same name. */
  isChosen?: boolean
}
type ListMenus = () => readonly OfferedMenu[]

const lists = new Set<ListMenus>()
/** Lets the command palette find the items of these context menus, until the surrounding component is unmounted. */
export function offerMenus(list: ListMenus): void {
  lists.add(list)
  onScopeDispose(() => lists.delete(list))
}
export const listOfferedMenus = (): OfferedMenu[] => [...lists].flatMap(list => list())
