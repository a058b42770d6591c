import { readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { toRealPath } from '@system/places.ts'
import { findCommit, findRepository, writeEmptyTree } from '../../git/repository.ts'
import { runGit, runGitBytes } from '../../git/run-git.ts'
import { type FileState, MAX_KEPT, NOT_KEPT, toFileState } from './file-state.ts'

/**
 * Root folder of a repository, and the commit that was checked out there when a turn began. The commit is null for a folder without a
 * repository, whose files all count as uncommitted.
 */
export interface Checkout {
  root: string
  commit: string | null
  /** Files and folders that git ignored when the turn began. A folder's name ends with a slash. */
  ignored?: string[]
}

/** Finds the checkout around a folder. Null if there is none, or if the person doesn't trust its repository. */
export async function findCheckout(folder: string): Promise<Checkout | null> {
  const root = (await findRepository(folder).catch(() => null))?.root
  return root ? { root, commit: (await findCommit(root, 'HEAD')) ?? (await writeEmptyTree(root)) } : null
}

const splitNames = (output: string): string[] => output.split('\0').filter(Boolean)
const OTHERS = ['ls-files', '--others', '--exclude-standard', '-z']

export const listIgnored = async ({ commit, root }: Checkout): Promise<string[]> =>
  commit === null ? [] : splitNames(await runGit(root, [...OTHERS, '--ignored', '--directory']))
/** Returns the names of a file and of all folders around it, as git lists them. */
const namesAround = (name: string): string[] => [
  name,
  ...[...name.matchAll(/\//g)].map(({ index }) => name.slice(0, index + 1)),
]
/** Number of files and folders above which a folder without a repository isn't searched further. It may be a whole disk. */
const MAX_FOUND = 10_000
/**
 * Lists the files of a folder without a repository, but not those in hidden folders, which hold keys and caches. Null if some can't
 * be listed: they would count as new later, and an undo would delete them.
 */
async function listFiles(root: string): Promise<string[] | null> {
  const files: string[] = []
  const folders = [root]
  for (const folder of folders) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => null)
    if (!entries || files.length + folders.length + entries.length > MAX_FOUND) return null
    for (const entry of entries) {
      const path = join(folder, entry.name)
      if (entry.isFile()) files.push(path)
      else if (entry.isDirectory() && !/^\.|^node_modules$/.test(entry.name)) folders.push(path)
    }
  }
  return files
}
/**
 * Lists all files that differ from the commit, also new ones, but no links. Files that git ignored when the turn began are left out
 * even if it ignores them no longer: they would count as new, and an undo would delete them. Null if the changes can't be known.
 */
export async function listChangedFiles({ root, commit, ignored = [] }: Checkout): Promise<string[] | null> {
  if (commit === null) return listFiles(root)
  const diff = ['diff', '--name-only', '--no-relative', '--no-renames', '--ignore-submodules', '-z']
  const changed = await runGit(root, [...diff, commit, '--'])
  const added = await runGit(root, OTHERS)
  const wasIgnored = new Set(ignored)
  const names = splitNames(changed + added).filter(
    // Git lists a nested repository by its folder, with a slash at the end.
    name => !name.endsWith('/') && !namesAround(name).some(around => wasIgnored.has(around)),
  )
  return [...new Set(names)].map(name => join(root, name)).filter(path => toRealPath(path) === path)
}

/** Reads a file as git would write it when checking out the commit. */
export async function readCommittedFile({ root, commit }: Checkout, path: string): Promise<FileState> {
  if (commit === null) return toFileState(null)
  const name = relative(root, path).replaceAll(sep, '/')
  const [type] = (await runGit(root, ['ls-tree', commit, '--', name])).split(' ')
  if (!type) return toFileState(null)
  const read = ['cat-file', '--filters', `${commit}:${name}`]
  // For a link, git stores the path of its target, which isn't a file's content.
  const bytes = type.startsWith('100')
    ? await runGitBytes(root, read, { maxOutput: MAX_KEPT }).catch(() => null)
    : null
  return bytes ? { ...toFileState(bytes), mode: type === '100755' ? 0o755 : 0o644 } : NOT_KEPT
}
