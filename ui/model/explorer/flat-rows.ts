import type { ExplorerRowUi, ExplorerTreeNode } from './tree-nodes.ts'

/** A row of the virtual list, which is visible or can be scrolled to. */
export interface ExplorerFlatRow<N extends ExplorerTreeNode = ExplorerTreeNode> {
  id: string
  item: N
  parentId: string | null
  depth: number
  captionBand: ExplorerRowUi['captionBand'] | null
  /** Has a gap above it. */
  separator: boolean
  expandable: boolean
  expanded: boolean
}

/** The rows from top to bottom, without the children of collapsed ones. */
export function flattenExplorerTree<N extends ExplorerTreeNode>(
  nodes: readonly N[],
  expandedIds: ReadonlySet<string>,
): ExplorerFlatRow<N>[] {
  const rows: ExplorerFlatRow<N>[] = []
  function add(items: readonly N[], parentId: string | null, depth: number): void {
    items.forEach((item, index) => {
      const { id, ui = {} } = item
      const children = (item.children ?? []) as readonly N[]
      const expandable = children.length > 0
      const expanded = expandable && expandedIds.has(id)
      rows.push({
        id,
        item,
        parentId,
        depth,
        // Top-level captions always stick to the top while their children are visible.
        captionBand: ui.captionBand ? (depth ? ui.captionBand : 'top') : null,
        separator: !depth && index > 0 && ui.projectSeparator === true,
        expandable,
        expanded,
      })
      if (expanded) add(children, id, depth + 1)
    })
  }
  add(nodes, null, 0)
  return rows
}

export interface ExplorerRowHeights {
  project: number
  group: number
  leaf: number
  separator: number
}

/** The row's height without the gap above it. */
export function explorerRowHeight(
  { item: { ui } }: Pick<ExplorerFlatRow, 'item'>,
  heights: ExplorerRowHeights,
): number {
  const byCaption = { top: 'project', second: 'group' } as const
  return heights[ui?.rowHeight ?? (ui?.captionBand ? byCaption[ui.captionBand] : 'leaf')]
}
