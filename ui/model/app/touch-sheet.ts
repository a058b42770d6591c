/*
 * Turns a menu, given as one list or as groups, into a flat list of rows. Both exported functions
 * first bring the menu into grouped form, so the rest handles one shape.
 */
import type { ContextMenuItem } from '@nuxt/ui'

export type MenuItems = ContextMenuItem[] | ContextMenuItem[][]
export type SheetRow =
  | { kind: 'separator'; key: string }
  | { kind: 'label'; key: string; label: string }
  | { kind: 'item'; key: string; item: ContextMenuItem; nested: boolean }

function groupsOf(items: MenuItems): ContextMenuItem[][] {
  // The first entry decides the shape. An empty menu becomes one empty group, so hasMenuItems
  // gives false for it.
  return Array.isArray(items[0]) ? (items as ContextMenuItem[][]) : [items as ContextMenuItem[]]
}
export function hasMenuItems(items: MenuItems | undefined): boolean {
  return !!items && groupsOf(items).some(group => group.length > 0)
}

/** Flattens a menu, because a sheet can't open submenus beside itself. */
export function buildSheetRows(items: MenuItems): SheetRow[] {
  return groupsOf(items).flatMap((group, g) => [
    ...(g ? [{ kind: 'separator' as const, key: `sep-${g}` }] : []),
    ...group.flatMap((item, i): SheetRow[] => {
      // Built from positions, so equal labels don't clash: the first child of the third item in
      // the first group gets `0-2-0`.
      const key = `${g}-${i}`
      const label = item.label ?? ''
      if (item.type === 'separator') return []
      if (item.type === 'label') return [{ kind: 'label', key, label }]
      if (!item.children) return [{ kind: 'item', key, item, nested: false }]
      // Children may be grouped too; their groups are joined without separators.
      const children = (item.children as MenuItems).flat() as ContextMenuItem[]
      return [
        { kind: 'label', key, label },
        ...children.map((child, c) => ({
          kind: 'item' as const,
          key: `${key}-${c}`,
          item: child,
          nested: true,
        })),
      ]
    }),
  ])
}
