import { onScopeDispose } from 'vue'
import type { RowMenu } from '../shortcuts/menu-row.ts'

/** Something that has a menu, wherever the person sees that. */
export interface OfferedMenu extends RowMenu {
  id: string
  /** What else it is known by. */
  description?: string
  projectId?: string | null
  /** The person works with it now. */
  isInHand: boolean
  /** Just this was opened or marked: it goes before what is called alike. */
  isChosen?: boolean
}
type ListMenus = () => readonly OfferedMenu[]

const lists = new Set<ListMenus>()
/** Until the surrounding component ends, the palette finds by name what these menus offer. */
export function offerMenus(list: ListMenus): void {
  lists.add(list)
  onScopeDispose(() => lists.delete(list))
}
export const listOfferedMenus = (): OfferedMenu[] => [...lists].flatMap(list => list())
