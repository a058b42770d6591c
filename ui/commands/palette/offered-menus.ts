import { onScopeDispose } from 'vue'
import type { RowMenu } from '../shortcuts/menu-row.ts'

/** The context menu of something that is visible, such as a row or a pane. */
export interface OfferedMenu extends RowMenu {
  id: string
  /** More text by which it is found. */
  description?: string
  projectId?: string | null
  /** The menu belongs to the object that the person is working with. */
  isInHand: boolean
  /** The menu belongs to the selected row, so it ranks before other menus with the same name. */
  isChosen?: boolean
}
type ListMenus = () => readonly OfferedMenu[]

const lists = new Set<ListMenus>()
/** Makes the items of these menus searchable in the palette until the surrounding component is unmounted. */
export function offerMenus(list: ListMenus): void {
  lists.add(list)
  onScopeDispose(() => lists.delete(list))
}
export const listOfferedMenus = (): OfferedMenu[] => [...lists].flatMap(list => list())
