import type { DropdownMenuItem } from '@nuxt/ui'
import { answerMenu } from '@/commands/shortcuts/menu-row.ts'
import { inject, type InjectionKey, provide, shallowRef, type ShallowRef } from 'vue'

type MenuItems = DropdownMenuItem[][]
type OfferMenu = (items: () => MenuItems, name?: string, kind?: string) => void
const OFFER: InjectionKey<OfferMenu> = Symbol('the menu of a list')

/** A row says on a right click what it offers; the list around it shows the menu. */
export function useListMenu(): OfferMenu {
  return inject(OFFER, () => {})
}

const ROW = '[role="treeitem"], [role="option"], [role="listitem"], [data-task-card]'
let marked: Element | null = null
/** Shows which row a menu is for: another one may be selected. `app.css` draws it while the menu is open. */
export function markMenuRow({ currentTarget: list, target }: Event): void {
  if (list instanceof Element) list.setAttribute('data-menu-list', '')
  marked?.removeAttribute('data-menu-row')
  marked = target instanceof Element ? target.closest(ROW) : null
  marked?.setAttribute('data-menu-row', '')
}

/** Another row may have come under the hand just as it pressed: the menu says whose it is. */
export function nameMenu(name: string, [first, ...others]: MenuItems): MenuItems {
  const label = { label: name, type: 'label' as const, class: 'max-w-72 truncate' }
  return first ? [[label, ...first], ...others] : []
}

/** One menu for all rows of a list, so that a long one stays light. */
export function provideListMenu(): {
  items: ShallowRef<MenuItems>
  handleContextMenu: (event: Event) => void
} {
  const items = shallowRef<MenuItems>([])
  let offered: MenuItems = []
  provide(OFFER, (build, name, kind) => {
    if (answerMenu(() => ({ name: name ?? '', kind, items: build() }))) return
    offered = name ? nameMenu(name, build()) : build()
  })
  return {
    items,
    handleContextMenu(event) {
      items.value = offered
      offered = []
      if (!items.value.length) event.preventDefault()
      markMenuRow(event)
    },
  }
}
