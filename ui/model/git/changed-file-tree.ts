/**
 * Turns a flat list of changed paths into a tree of folders and files, and the tree into the rows
 * to show. `buildChangedFileTree` makes the nodes, whose ids `listFolderIds` collects; a set of
 * such ids tells `visibleTreeRows` which folders are open. `sortByPathSegments` gives the same
 * order without a tree, so its comparison must change together with the sort of the nodes.
 */
export interface ChangedPath {
  path: string
  additions: number
  deletions: number
}
export interface ChangedFileTreeNode<T extends ChangedPath = ChangedPath> {
  id: string
  kind: 'folder' | 'file'
  label: string
  path: string
  /** Null for a folder. */
  change: T | null
  /** A folder's counts are the sums of its files. */
  additions: number
  deletions: number
  children: ChangedFileTreeNode<T>[]
}
export interface ChangedFileTreeRow<T extends ChangedPath = ChangedPath> {
  rowId: string
  node: ChangedFileTreeNode<T>
  kind: 'folder' | 'file'
  depth: number
  expanded: boolean
}

export const TREE_ROW_HEIGHT = 24

const { compare } = new Intl.Collator()
/**
 * Empty segments are dropped, so `a//b` and `a/b` are the same path.
 */
const split = (path: string) => path.split('/').filter(Boolean)

export function buildChangedFileTree<T extends ChangedPath>(
  changes: readonly T[],
  { idPrefix = '' } = {},
): ChangedFileTreeNode<T>[] {
  const top: ChangedFileTreeNode<T>[] = []
  const known = new Map<string, ChangedFileTreeNode<T>>()
  for (const change of changes) {
    const segments = split(change.path)
    let level = top
    segments.forEach((label, i) => {
      const kind = i === segments.length - 1 ? 'file' : 'folder'
      const path = segments.slice(0, i + 1).join('/')
      // The kind is part of the id, so a file `a` and a folder `a` can stand side by side.
      const id = `${idPrefix}${kind}:${path}`
      let node = known.get(id)
      // If a path comes twice, the first change stays and the later one is ignored, counts
      // included.
      if (!node) {
        const isFile = kind === 'file'
        const counts = {
          additions: isFile ? change.additions : 0,
          deletions: isFile ? change.deletions : 0,
        }
        node = { id, kind, label, path, change: isFile ? change : null, ...counts, children: [] }
        known.set(id, node)
        level.push(node)
      }
      level = node.children
    })
  }
  // Children are finished first, because a folder adds up their final counts. It may run only once
  // per tree: a second run would add the sums again.
  const finish = (nodes: ChangedFileTreeNode<T>[]) => {
    for (const node of nodes) {
      if (node.kind === 'file') continue
      finish(node.children)
      for (const child of node.children) {
        node.additions += child.additions
        node.deletions += child.deletions
      }
    }
    nodes.sort((a, b) => (a.kind === b.kind ? compare(a.label, b.label) : a.kind === 'folder' ? -1 : 1))
  }
  finish(top)
  return top
}

/** The changes in the order in which the tree shows them. */
export function collectTreeChanges<T extends ChangedPath>(nodes: readonly ChangedFileTreeNode<T>[]): T[] {
  return nodes.flatMap(({ change, children }) => (change ? [change] : collectTreeChanges(children)))
}
/** Sorts a flat list in the order of `buildChangedFileTree`. */
export function sortByPathSegments<T>(items: readonly T[], pathOf: (item: T) => string): T[] {
  const parts = new Map(items.map(item => [item, split(pathOf(item))]))
  return items.toSorted((one, other) => {
    const [a, b] = [parts.get(one)!, parts.get(other)!]
    for (let i = 0; i < Math.min(a.length, b.length); i++) {
      // The path that ends at this level is a file here, and the other is in a folder, which goes
      // first. For `a/z.txt` and `a/b/c.txt` this is decided at the second segment: `z.txt` ends,
      // so it comes after `b`.
      const [aEnds, bEnds] = [i === a.length - 1, i === b.length - 1]
      if (aEnds !== bEnds) return aEnds ? 1 : -1
      if (a[i] !== b[i]) return compare(a[i]!, b[i]!)
    }
    return 0
  })
}

export function listFolderIds(nodes: readonly ChangedFileTreeNode[]): string[] {
  return nodes.flatMap(node => (node.kind === 'folder' ? [node.id, ...listFolderIds(node.children)] : []))
}
/** The rows of the tree while the given folders are open. */
export function visibleTreeRows<T extends ChangedPath>(
  nodes: readonly ChangedFileTreeNode<T>[],
  expandedIds: ReadonlySet<string>,
  depth = 0,
): ChangedFileTreeRow<T>[] {
  // A closed folder hides everything below it, even subfolders whose ids are in the set. They show
  // as open again once it is opened.
  return nodes.flatMap(node => {
    const expanded = node.kind === 'folder' && expandedIds.has(node.id)
    const row = { rowId: node.id, node, kind: node.kind, depth, expanded }
    return expanded ? [row, ...visibleTreeRows(node.children, expandedIds, depth + 1)] : [row]
  })
}
