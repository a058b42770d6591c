import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef, inject, type InjectionKey, nextTick, provide, shallowRef } from 'vue'
import type { TreeRow } from './useTreeKeys.ts'

type OfferMenu = (row: TreeRow, items: () => DropdownMenuItem[][]) => void
const OFFER: InjectionKey<OfferMenu> = Symbol('the menu of a row')

const MOST_LEVELS = 8

/** A row says what a right click on it offers. */
export function useRowMenu(): OfferMenu {
  return inject(OFFER, () => {})
}

/** One menu serves all rows of a tree, so that a long list stays light. */
export function useTreeMenu<T extends TreeRow>(
  rows: () => readonly T[],
  setExpanded: (row: T, expanded: boolean) => void,
): {
  items: ComputedRef<DropdownMenuItem[][]>
  handleContextMenu: (event: Event) => void
  /** Opens or closes everything inside a row, or in the whole tree. */
  expansionItems: (rowId: string | null) => DropdownMenuItem[]
} {
  interface Offer {
    row: TreeRow
    items: () => DropdownMenuItem[][]
  }
  let offered: Offer | null = null
  /** What the menu was opened on; null for the tree itself. */
  const opened = shallowRef<Offer | null>(null)
  // What a row learns while its menu is open is shown too.
  const items = computed(() =>
    [...(opened.value?.items() ?? []), expansionItems(opened.value?.row.id ?? null)].filter(
      group => group.length,
    ),
  )
  provide(OFFER, (row, items) => (offered = { row, items }))

  /** A row with those inside it; the rows inside closed ones only come when these are open. */
  function expandable(rowId: string | null): T[] {
    const all = rows()
    const start = all.findIndex(({ id }) => id === rowId)
    const end = all.findIndex(({ depth }, index) => index > start && depth <= (all[start]?.depth ?? -1))
    const part = rowId === null ? all : start < 0 ? [] : all.slice(start, end < 0 ? undefined : end)
    return part.filter(({ expanded }) => expanded !== undefined)
  }
  async function expandAll(rowId: string | null): Promise<void> {
    for (let level = 0; level < MOST_LEVELS; level++) {
      const closed = expandable(rowId).filter(({ expanded }) => !expanded)
      if (!closed.length) return
      for (const row of closed) setExpanded(row, true)
      await nextTick()
    }
  }
  function expansionItems(rowId: string | null): DropdownMenuItem[] {
    const found = expandable(rowId)
    if (!found.length) return []
    return [
      {
        label: 'Expand all',
        icon: 'i-lucide-unfold-vertical',
        disabled: found.every(({ expanded }) => expanded),
        onSelect: () => void expandAll(rowId),
      },
      {
        label: 'Collapse all',
        icon: 'i-lucide-fold-vertical',
        disabled: !found.some(({ expanded }) => expanded),
        onSelect() {
          for (const row of expandable(rowId)) if (row.expanded) setExpanded(row, false)
        },
      },
    ]
  }
  return {
    items,
    expansionItems,
    handleContextMenu(event) {
      opened.value = offered
      offered = null
      if (!items.value.length) event.preventDefault()
    },
  }
}
