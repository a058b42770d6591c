import type { DropdownMenuItem } from '@nuxt/ui'
import { inject, type InjectionKey, provide, shallowRef, type ShallowRef } from 'vue'

type MenuItems = DropdownMenuItem[][]
type OfferMenu = (items: () => MenuItems) => void
const OFFER: InjectionKey<OfferMenu> = Symbol('the menu of a list')

/** A row says on a right click what it offers; the list around it shows the menu. */
export function useListMenu(): OfferMenu {
  return inject(OFFER, () => {})
}

/** One menu for all rows of a list, so that a long one stays light. */
export function provideListMenu(): {
  items: ShallowRef<MenuItems>
  handleContextMenu: (event: Event) => void
} {
  const items = shallowRef<MenuItems>([])
  let offered: MenuItems = []
  provide(OFFER, build => (offered = build()))
  return {
    items,
    handleContextMenu(event) {
      items.value = offered
      offered = []
      if (!items.value.length) event.preventDefault()
    },
  }
}
