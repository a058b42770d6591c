export interface ExplorerRowUi {
  /** A caption sticks to the top while its children are visible. A "second" caption is inside another one. */
  captionBand?: 'top' | 'second'
  /** Adds a gap above the row unless it is the first. */
  projectSeparator?: boolean
  /** Overrides the height that follows from `captionBand`. */
  rowHeight?: 'project' | 'group' | 'leaf'
}
export const PROJECT_CAPTION: ExplorerRowUi = { captionBand: 'top', projectSeparator: true }
export const INNER_CAPTION: ExplorerRowUi = { captionBand: 'second' }

export interface ExplorerTreeNode {
  /** Unique in the tree. */
  id: string
  kind: string
  label: string
  projectId?: string | null
  children?: readonly ExplorerTreeNode[]
  /** Expanded until the person collapses it. */
  defaultExpanded?: boolean
  ui?: ExplorerRowUi
  /** Runtime keys whose status the row shows, including those of hidden children. */
  statusKeys?: readonly string[]
}

/** The only child of a project whose folder was moved or deleted. */
export function folderMissingNode(
  projectId: string,
): ExplorerTreeNode & { kind: 'folder-missing'; projectId: string; children?: undefined } {
  return { id: `${projectId}__folder-missing`, kind: 'folder-missing', label: 'Folder missing', projectId }
}

export interface ListToggleNode<N extends ExplorerTreeNode = ExplorerTreeNode> extends ExplorerTreeNode {
  kind: 'list-toggle'
  listId: string
  /** The hidden items; empty while all are shown. */
  hidden: readonly N[]
}
function isListToggle(node: ExplorerTreeNode): node is ListToggleNode {
  return node.kind === 'list-toggle'
}

interface ListCut {
  listId: string
  /** Kind of the list's items. Packages and scripts of one project may have the same id. */
  scope: string
  limit: number
  expandedListIds: readonly string[]
  projectId?: string | null
}
/** Shortens a long list and adds a row that shows the rest. */
export function collapsedListToggle<N extends ExplorerTreeNode>(
  items: readonly N[],
  { listId, scope, limit, expandedListIds, projectId }: ListCut,
): (N | ListToggleNode<N>)[] {
  if (items.length <= limit) return [...items]
  const isWhole = expandedListIds.includes(listId)
  const hidden = items.slice(isWhole ? items.length : limit)
  return [
    ...items.slice(0, items.length - hidden.length),
    {
      id: `list-toggle:${scope}:${listId}`,
      kind: 'list-toggle',
      label: isWhole ? 'Show less' : `Show ${hidden.length} more`,
      projectId,
      listId,
      hidden,
      statusKeys: hidden.flatMap(({ statusKeys = [] }) => statusKeys),
    },
  ]
}

interface NodePath<N> {
  node: N
  /** Ids of the parents, from the innermost to the outermost. */
  ancestors: string[]
  /** Ids of the lists that must be expanded to show the node. */
  lists: string[]
}
/** Finds a node together with the rows and lists that must be expanded to show it. */
export function findTreePath<N extends ExplorerTreeNode>(
  nodes: readonly N[],
  id: string,
): NodePath<N> | null {
  for (const node of nodes) {
    if (node.id === id) return { node, ancestors: [], lists: [] }
    const inside = findTreePath((node.children ?? []) as readonly N[], id)
    if (inside) return { ...inside, ancestors: [...inside.ancestors, node.id] }
    const hidden = isListToggle(node) ? findTreePath(node.hidden as readonly N[], id) : null
    if (hidden) return { ...hidden, lists: [...hidden.lists, (node as unknown as ListToggleNode).listId] }
  }
  return null
}
export function findTreeNode<N extends ExplorerTreeNode>(nodes: readonly N[], id: string): N | null {
  return findTreePath(nodes, id)?.node ?? null
}

function* walk(nodes: readonly ExplorerTreeNode[]): Generator<ExplorerTreeNode> {
  for (const node of nodes) {
    yield node
    yield* walk(node.children ?? [])
  }
}
/** Ids of all nodes with children, including the given nodes. */
export function expandableDescendantIds(nodes: readonly ExplorerTreeNode[]): string[] {
  return [...walk(nodes)].filter(({ children }) => children?.length).map(({ id }) => id)
}
export function defaultExpandedIds(nodes: readonly ExplorerTreeNode[]): string[] {
  return [...walk(nodes)].filter(({ defaultExpanded }) => defaultExpanded).map(({ id }) => id)
}

/** If a single project is shown, returns its children: the project's name is already above the tree. */
export function unwrapSingleTreeRoot<N extends ExplorerTreeNode>(
  nodes: readonly N[],
  isWrapper: (node: N) => boolean,
): readonly N[] {
  const [only] = nodes
  return nodes.length === 1 && only && isWrapper(only) ? ((only.children ?? []) as readonly N[]) : nodes
}
