import { type FSWatcher, statSync, watch } from 'node:fs'
import { basename, isAbsolute, join, relative, sep } from 'node:path'

/** A folder whose changes are reported. */
export interface WatchedFolder {
  folder: string
  /** Whether changes in the folders below count, too. On Linux, each of them costs a watcher of its own. */
  recursive?: boolean
  /** A folder around this one that the person may still rename. */
  within?: string
  /**
   * Gets the path of the changed entry, relative to the folder. It is the folder's own name if the folder was created, renamed or
   * deleted itself, and null if the system had too many changes to name them.
   */
  onChange: (kind: string, name: string | null) => void
  /** Called when the folder can't be watched any longer. */
  onEnd: () => void
}

/** A folder with a watcher of the system, which also reports to those who watch the folders below it. */
interface Tree {
  top: string
  recursive: boolean
  /** Tells the folder from a later one at the same path. */
  id: bigint
  watcher: FSWatcher
  watched: Set<WatchedFolder>
}
/**
 * All trees, which only Windows needs: nobody can rename a folder there while one inside it is watched, neither in the Explorer nor
 * by `git mv`. So everything in a project is watched through the project's own folder, which can still be renamed.
 */
const trees = new Set<Tree>()

/** Tells by a path that is relative to a folder if it leads to that folder or into it. */
const isWithin = (inner: string) => inner !== '..' && !inner.startsWith(`..${sep}`) && !isAbsolute(inner)
const readId = (folder: string) => statSync(folder, { bigint: true, throwIfNoEntry: false })?.ino

function tell({ top, watched }: Tree, kind: string, name: string | null): void {
  for (const { folder, recursive, onChange } of watched) {
    if (name === null) {
      onChange(kind, null)
      continue
    }
    const path = join(top, name)
    const inner = relative(folder, path)
    if (inner && isWithin(inner)) {
      if (recursive || !inner.includes(sep)) onChange(kind, inner)
    } else if (kind === 'rename' && isWithin(relative(path, folder))) onChange(kind, basename(folder))
  }
}
function end(tree: Tree): void {
  trees.delete(tree)
  tree.watcher.close()
  for (const { onEnd } of tree.watched) onEnd()
}
function findTree(folder: string): Tree | undefined {
  for (const tree of trees) {
    if (!tree.recursive || !isWithin(relative(tree.top, folder))) continue
    if (readId(tree.top) === tree.id) return tree
    // The watcher has moved along with the folder that was here before.
    end(tree)
  }
  return undefined
}
function openTree(top: string, recursive: boolean): Tree {
  const watcher = watch(top, { persistent: false, recursive }, (kind, name) => tell(tree, kind, name))
  const tree: Tree = { top, recursive, id: readId(top) ?? 0n, watcher, watched: new Set() }
  watcher.on('error', () => end(tree))
  for (const other of recursive ? trees : []) {
    if (!isWithin(relative(top, other.top))) continue
    for (const one of other.watched) tree.watched.add(one)
    other.watched.clear()
    end(other)
  }
  trees.add(tree)
  return tree
}

/** Watches a folder until the returned function is called. Fails if the folder is missing or the system has no watchers left. */
export function watchFolder(wanted: WatchedFolder): () => void {
  const { folder, recursive = false, within, onChange, onEnd } = wanted
  if (process.platform !== 'win32') {
    const watcher = watch(folder, { persistent: false, recursive }, onChange).on('error', onEnd)
    return () => watcher.close()
  }
  statSync(folder)
  const home = findTree(folder) ?? openTree(within ?? folder, recursive || within !== undefined)
  home.watched.add(wanted)
  return () => {
    // The folder may belong to another tree by now.
    for (const tree of trees) if (tree.watched.delete(wanted) && !tree.watched.size) end(tree)
  }
}
