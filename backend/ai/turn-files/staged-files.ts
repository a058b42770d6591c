import { existsSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { runGit } from '../../git/run-git.ts'
import { type Checkout, findCheckedOutCommit } from './committed-files.ts'

/** Entries of a staged file, each with mode and id: the one in git's index, and the one in the commit. */
interface StagedFile {
  now: string
  committed: string
}
/** Lists all staged files by path. Files with conflicts are left out. */
export async function listStaged({ commit, root }: Checkout): Promise<Map<string, StagedFile>> {
  const staged = new Map<string, StagedFile>()
  if (commit === null) return staged
  const diff = ['diff-index', '--cached', '--raw', '--no-renames', '--no-abbrev', '-z', commit, '--']
  const items = (await runGit(root, diff)).split('\0')
  for (let at = 0; at + 1 < items.length; at += 2) {
    const [oldMode, mode, oldId, id, kind] = items[at]!.slice(1).split(' ')
    const file = { now: `${mode} ${id}`, committed: `${oldMode} ${oldId}` }
    if (kind !== 'U') staged.set(join(root, items[at + 1]!), file)
  }
  return staged
}

/** Finds the checkout of each file. Folders of deleted files may be gone. */
async function findCheckoutsOf(paths: Iterable<string>): Promise<Map<Checkout, string[]>> {
  const byFolder = new Map<string, string[]>()
  for (const path of paths) {
    let folder = dirname(path)
    while (!existsSync(folder)) folder = dirname(folder)
    byFolder.set(folder, [...(byFolder.get(folder) ?? []), path])
  }
  const byRoot = new Map<string, [Checkout, string[]]>()
  for (const [folder, inside] of byFolder) {
    const checkout = await findCheckedOutCommit(folder)
    if (checkout)
      byRoot.set(checkout.root, [checkout, [...(byRoot.get(checkout.root)?.[1] ?? []), ...inside]])
  }
  return new Map(byRoot.values())
}

/** Finds those of the given files that are staged. */
export async function findStaged(paths: readonly string[]): Promise<Map<string, StagedFile>> {
  const found = new Map<string, StagedFile>()
  for (const [checkout, inside] of await findCheckoutsOf(paths)) {
    const staged = await listStaged(checkout)
    for (const path of inside) if (staged.has(path)) found.set(path, staged.get(path)!)
  }
  return found
}
/** Replaces the index entries of files, without reading the files themselves. */
export async function stageEntries(entries: ReadonlyMap<string, string>): Promise<void> {
  for (const [{ root }, paths] of await findCheckoutsOf(entries.keys())) {
    const nameOf = (path: string) => relative(root, path).replaceAll(sep, '/')
    const input = paths.map(path => `${entries.get(path)}\t${nameOf(path)}\0`).join('')
    await runGit(root, ['update-index', '-z', '--index-info'], { input })
  }
}
