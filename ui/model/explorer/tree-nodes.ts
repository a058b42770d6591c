/** How a row is drawn among the others. */
export interface ExplorerRowUi {
  /** A caption stays in sight while what lies in it is on screen; a "second" one stands within another. */
  captionBand?: 'top' | 'second'
  /** Has room above, unless it is the first. */
  projectSeparator?: boolean
  /** In place of the height that the caption gives. */
  rowHeight?: 'project' | 'group' | 'leaf'
}
export const PROJECT_CAPTION: ExplorerRowUi = { captionBand: 'top', projectSeparator: true }
export const INNER_CAPTION: ExplorerRowUi = { captionBand: 'second' }

/** What every tree of the explorer is made of; each adds fields of its own. */
export interface ExplorerTreeNode {
  /** Once in its tree. */
  id: string
  kind: string
  label: string
  projectId?: string | null
  children?: readonly ExplorerTreeNode[]
  /** Open until the person closes it. */
  defaultExpanded?: boolean
  ui?: ExplorerRowUi
  /** What runs in it and in all that it holds, also behind "Show more". */
  statusKeys?: readonly string[]
}

/** What a project holds while its folder isn't where it was. */
export function folderMissingNode(
  projectId: string,
): ExplorerTreeNode & { kind: 'folder-missing'; projectId: string; children?: undefined } {
  return { id: `${projectId}__folder-missing`, kind: 'folder-missing', label: 'Folder missing', projectId }
}

/** Ends a long list that is cut, or shown whole. */
export interface ListToggleNode<N extends ExplorerTreeNode = ExplorerTreeNode> extends ExplorerTreeNode {
  kind: 'list-toggle'
  listId: string
  /** Empty while all are shown. */
  hidden: readonly N[]
}
export function isListToggle(node: ExplorerTreeNode): node is ListToggleNode {
  return node.kind === 'list-toggle'
}

interface ListCut {
  listId: string
  /** Of what the list consists: packages and scripts of one project may have the same id. */
  scope: string
  limit: number
  expandedListIds: readonly string[]
  projectId?: string | null
}
/** The first of a long list, with a row that shows the others. */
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
    },
  ]
}

interface NodePath<N> {
  node: N
  /** The rows that it lies in, from the inner to the outer. */
  ancestors: string[]
  /** The lists that must be shown whole. */
  lists: string[]
}
/** Finds a node with what hides it. */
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
/** Everything that can be opened, the given nodes included. */
export function expandableDescendantIds(nodes: readonly ExplorerTreeNode[]): string[] {
  return [...walk(nodes)].filter(({ children }) => children?.length).map(({ id }) => id)
}
export function defaultExpandedIds(nodes: readonly ExplorerTreeNode[]): string[] {
  return [...walk(nodes)].filter(({ defaultExpanded }) => defaultExpanded).map(({ id }) => id)
}

/** What lies in the one project that is shown, whose name stands above the tree. */
export function unwrapSingleTreeRoot<N extends ExplorerTreeNode>(
  nodes: readonly N[],
  isWrapper: (node: N) => boolean,
): readonly N[] {
  const [only] = nodes
  return nodes.length === 1 && only && isWrapper(only) ? ((only.children ?? []) as readonly N[]) : nodes
}
