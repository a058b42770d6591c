import type { DropdownMenuItem } from '@nuxt/ui'
import { answerMenu } from '@/commands/shortcuts/menu-row.ts'
import { inject, type InjectionKey, provide, shallowRef, type ShallowRef } from 'vue'

type MenuItems = DropdownMenuItem[][]
type OfferMenu = (items: () => MenuItems, name?: string, kind?: string) => void
const OFFER: InjectionKey<OfferMenu> = Symbol('the menu of a list')

export function useListMenu(): OfferMenu {
  return inject(OFFER, () => {})
}

const ROW = '[role="treeitem"], [role="option"], [role="listitem"], [data-task-card]'
let marked: Element | null = null
/** Marks the row whose context menu is open, as another row may be selected. The mark is styled in `app.css`. */
export function markMenuRow({ currentTarget: list, target }: Event): void {
  if (list instanceof Element) list.setAttribute('data-menu-list', '')
  marked?.removeAttribute('data-menu-row')
  marked = target instanceof Element ? target.closest(ROW) : null
  marked?.setAttribute('data-menu-row', '')
}

/** Shows the row's name at the top of its menu. Another row may have moved under the pointer just before the press. */
export function nameMenu(name: string, [first, ...others]: MenuItems): MenuItems {
  const label = { label: name, type: 'label' as const, class: 'max-w-72 truncate' }
  return first ? [[label, ...first], ...others] : []
}

/** A single context menu for all rows of a list. A menu in each row would make long lists slow. */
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
