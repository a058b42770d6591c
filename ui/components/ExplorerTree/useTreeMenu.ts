import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef, inject, type InjectionKey, provide, shallowRef } from 'vue'
import { answerMenu, noteMenuRow } from '@/commands/shortcuts/menu-row.ts'
import { markMenuRow, nameMenu } from '@/components/Common/Keyboard/list-menu.ts'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'
import { expandableDescendantIds, type ExplorerTreeNode } from '@/model/explorer/tree-nodes.ts'
import type { TreeExpansion } from './tree-expansion.ts'

type OfferMenu = (row: ExplorerFlatRow, items: () => DropdownMenuItem[][]) => void
const OFFER: InjectionKey<OfferMenu> = Symbol('the menu of a row')

/** A row says what a right click on it offers. */
export function useRowMenu(): OfferMenu {
  return inject(OFFER, () => {})
}

/** One menu serves all rows of a tree, so that a long list stays light. */
export function useTreeMenu(
  nodes: () => readonly ExplorerTreeNode[],
  expansion: () => TreeExpansion,
): {
  items: ComputedRef<DropdownMenuItem[][]>
  handleContextMenu: (event: Event) => void
  /** Opens or closes a node with everything in it; null stands for the whole tree. */
  treeExpansionMenuItems: (node: ExplorerTreeNode | null) => DropdownMenuItem[]
} {
  interface Offer {
    row: ExplorerFlatRow
    items: () => DropdownMenuItem[][]
  }
  let offered: Offer | null = null
  /** What the menu was opened on; null for the tree itself. */
  const opened = shallowRef<Offer | null>(null)
  let shown: { offer: Offer | null; items: DropdownMenuItem[][] } | null = null
  // What a row learns while its menu is open is shown too. A list that says the same stays the same one: to draw the
  // tree makes new lists, which would have it drawn again. Another row may say the same and mean itself.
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
