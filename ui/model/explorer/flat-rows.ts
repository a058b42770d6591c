import type { ExplorerRowUi, ExplorerTreeNode } from './tree-nodes.ts'

/** A row that is in sight, or would be with more room. */
export interface ExplorerFlatRow<N extends ExplorerTreeNode = ExplorerTreeNode> {
  id: string
  item: N
  parentId: string | null
  depth: number
  captionBand: ExplorerRowUi['captionBand'] | null
  /** Has room above. */
  separator: boolean
  expandable: boolean
  expanded: boolean
}

/** The rows from top to bottom, without those inside closed ones. */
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
        // Whatever heads others at the top does so for as long as they are on screen.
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
  /** The room above a project. */
  separator: number
}

/** The height of the row itself, without the room above it. */
export function explorerRowHeight(
  { item: { ui } }: Pick<ExplorerFlatRow, 'item'>,
  heights: ExplorerRowHeights,
): number {
  const byCaption = { top: 'project', second: 'group' } as const
  return heights[ui?.rowHeight ?? (ui?.captionBand ? byCaption[ui.captionBand] : 'leaf')]
}
