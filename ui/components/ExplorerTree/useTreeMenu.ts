import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef, inject, type InjectionKey, provide, shallowRef } from 'vue'
import { answerMenu, noteMenuRow } from '@/commands/shortcuts/menu-row.ts'
import { markMenuRow, nameMenu } from '@/components/Common/Keyboard/list-menu.ts'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'
import { expandableDescendantIds, type ExplorerTreeNode } from '@/model/explorer/tree-nodes.ts'
import type { TreeExpansion } from './tree-expansion.ts'

type OfferMenu = (row: ExplorerFlatRow, items: () => DropdownMenuItem[][]) => void
const OFFER: InjectionKey<OfferMenu> = Symbol('the menu of a row')

export function useRowMenu(): OfferMenu {
  return inject(OFFER, () => {})
}

/** A single context menu for all rows of a tree. A menu in each row would make long lists slow. */
export function useTreeMenu(
  nodes: () => readonly ExplorerTreeNode[],
  expansion: () => TreeExpansion,
): {
  items: ComputedRef<DropdownMenuItem[][]>
  handleContextMenu: (event: Event) => void
  /** Menu entries that expand or collapse everything inside a node, or in the whole tree if `node` is null. */
  treeExpansionMenuItems: (node: ExplorerTreeNode | null) => DropdownMenuItem[]
} {
  interface Offer {
    row: ExplorerFlatRow
    items: () => DropdownMenuItem[][]
  }
  let offered: Offer | null = null
  /** The row for which the menu is open; null for the tree itself. */
  const opened = shallowRef<Offer | null>(null)
  let shown: { offer: Offer | null; items: DropdownMenuItem[][] } | null = null
  // The entries follow changes while the menu is open. If they are equal to the ones before, return the same array: a new one
  // would render the tree again, which creates new entries, and so on. Entries of another row are never reused, as they act on
  // that row.
  const items = computed<DropdownMenuItem[][]>(() => {
    const offer = opened.value
    const all = [...(offer?.items() ?? []), treeExpansionMenuItems(offer?.row.item ?? null)].filter(
      group => group.length,
    )
    const now = offer ? nameMenu(offer.row.item.label, all) : all
    if (shown?.offer !== offer || JSON.stringify(shown.items) !== JSON.stringify(now))
      shown = { offer, items: now }
    return shown.items
  })
  provide(OFFER, (row, items) => {
    const { kind, label } = row.item
    if (!answerMenu(() => ({ name: label, kind, items: items() }))) offered = { row, items }
  })

  function treeExpansionMenuItems(node: ExplorerTreeNode | null): DropdownMenuItem[] {
    const ids = expandableDescendantIds(node ? [node] : nodes())
    if (!ids.length) return []
    const { expandedIds, setExpanded } = expansion()
    const open = ids.filter(id => expandedIds.has(id))
    return [
      {
        label: 'Expand all',
        icon: 'i-lucide-unfold-vertical',
        disabled: open.length === ids.length,
        onSelect: () => setExpanded(ids, true),
      },
      {
        label: 'Collapse all',
        icon: 'i-lucide-fold-vertical',
        disabled: !open.length,
        onSelect: () => setExpanded(ids, false),
      },
    ]
  }
  return {
    items,
    treeExpansionMenuItems,
    handleContextMenu(event) {
      opened.value = offered
      offered = null
      if (!items.value.length) event.preventDefault()
      markMenuRow(event)
      noteMenuRow(event)
    },
  }
}
