import { existsSync, lstatSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { readEntries } from '@system/files.ts'
import { homeFolder, inRealFolder, toRealPath } from '@system/places.ts'
import { findRepositoryFolder } from '../../git/branch-of-folder.ts'
import { findCommit, findRepository, writeEmptyTree } from '../../git/repository.ts'
import { runGit, runGitBytes } from '../../git/run-git.ts'
import { FILTERED } from '../../git/worktrees/filtered-files.ts'
import { hidesNewFiles } from '../../git/worktrees/worktree-changes.ts'
import { canRun, type FileState, MAX_KEPT, NOT_KEPT, toFileState, toLinkState } from './file-state.ts'

/**
 * Root folder of a repository, and the commit that was checked out there when a turn began. The commit is null for a folder without a
 * repository, whose files all count as uncommitted.
 */
export interface Checkout {
  root: string
  commit: string | null
  /** Files and folders that git ignored when the turn began. A folder's name ends with a slash. */
  ignored?: string[]
  /** Files for which neither git nor a copy tells the old text: the agent had named them before, or they were too large. */
  unknown?: string[]
  /** True if there were too many uncommitted files to copy them. */
  isCrowded?: boolean
}

/** Finds the repository around a folder and its commit. Null if there is none, or if the person doesn't trust the repository. */
export async function findCheckedOutCommit(folder: string): Promise<Checkout | null> {
  const root = (await findRepository(folder).catch(() => null))?.root
  return root ? { root, commit: (await findCommit(root, 'HEAD')) ?? (await writeEmptyTree(root)) } : null
}

const splitNames = (output: string): string[] => output.split('\0').filter(Boolean)
const isFolder = (name: string) => name.endsWith('/')
const OTHERS = ['ls-files', '--others', '--exclude-standard', '-z']
/**
 * Lists the new files of a repository, or those that don't count as its work: ignored ones, and all new ones if the person has git
 * hide them. That is usual for a repository in the home folder, where programs keep writing files of their own.
 */
async function listOthers(root: string, which: 'new' | 'ignored'): Promise<string[]> {
  const isHidden = await hidesNewFiles(root)
  if (which === 'new') return isHidden ? [] : splitNames(await runGit(root, OTHERS))
  const all = ['ls-files', '--others', '-z']
  return splitNames(await runGit(root, [...(isHidden ? all : [...OTHERS, '--ignored']), '--directory']))
}

/** Returns the names of a file and of all folders around it, as git lists them. */
const namesAround = (name: string): string[] => [
  name,
  ...[...name.matchAll(/\//g)].map(({ index }) => name.slice(0, index + 1)),
]
const nameIn = ({ root }: Checkout, path: string) => relative(root, path).replaceAll(sep, '/')
/** Tells if git ignored a file when the turn began. */
export const wasIgnored = (checkout: Checkout, path: string): boolean =>
  namesAround(nameIn(checkout, path)).some(name => checkout.ignored?.includes(name))

/** Number of files and folders above which a folder without a repository isn't searched further. It may be a whole disk. */
const MAX_FOUND = 10_000
/**
 * Lists the files of a folder without a repository. Hidden folders, which hold keys and caches, count as ignored. Null if some files
 * can't be listed: they would count as new later, and an undo would delete them.
 */
async function listFiles(root: string): Promise<{ files: string[]; ignored: string[] } | null> {
  // Programs keep changing files of their own in the home folder, and some of these hold keys.
  if (isPathInside(homeFolder(), root)) return null
  const [files, ignored]: string[][] = [[], []]
  const folders = [root]
  for (const folder of folders) {
    const entries = await readEntries(folder).catch(() => null)
    if (!entries || files!.length + folders.length + entries.length > MAX_FOUND) return null
    for (const entry of entries) {
      const path = join(folder, entry.name)
      if (entry.isFile() || entry.isSymbolicLink()) files!.push(path)
      else if (!entry.isDirectory()) continue
      else if (/^\.|^node_modules$/.test(entry.name))
        ignored!.push(`${nameIn({ root, commit: null }, path)}/`)
      else folders.push(path)
    }
  }
  return { files: files!, ignored: ignored! }
}
/** Lists what differs from the commit, and nested repositories by their folders. */
async function listChangedNames({ root, commit }: Checkout): Promise<string[]> {
  const diff = ['diff', '--name-only', '--no-relative', '--no-renames', '--ignore-submodules', '-z']
  const changed = await runGit(root, [...diff, commit!, '--'])
  return [...splitNames(changed), ...(await listOthers(root, 'new'))]
}
function keepFiles({ root, ignored }: Checkout, names: readonly string[]): string[] {
  const known = new Set(ignored)
  const files = names.filter(name => !isFolder(name) && !namesAround(name).some(around => known.has(around)))
  return [...new Set(files)].map(name => join(root, name)).filter(path => inRealFolder(path) === path)
}
/**
 * Lists all files that differ from the commit, also new ones. Files that git ignored when the turn began are left out
 * even if it ignores them no longer: they would count as new, and an undo would delete them.
 */
export const listChangedFiles = async (checkout: Checkout): Promise<string[]> =>
  checkout.commit === null
    ? ((await listFiles(checkout.root))?.files ?? [])
    : keepFiles(checkout, await listChangedNames(checkout))

/** Finds the roots of submodules and of other repositories inside of this one, but not of its worktrees. */
async function findNested(root: string, changed: readonly string[]): Promise<string[]> {
  const read = ['config', '--file', '.gitmodules', '-z', '--get-regexp', String.raw`^submodule\..*\.path$`]
  // Git ends with 1 if there are no submodules, and with 3 or 128 if the file is damaged.
  const modules = splitNames(await runGit(root, read, { goodCodes: [1, 3, 128] }))
  const names = [...modules.map(entry => entry.slice(entry.indexOf('\n') + 1)), ...changed.filter(isFolder)]
  const roots = new Set(names.map(name => toRealPath(join(root, name))))
  const repository = findRepositoryFolder(root)
  return [...roots].filter(
    path =>
      isPathInside(path, root) && existsSync(join(path, '.git')) && findRepositoryFolder(path) !== repository,
  )
}

/** Number of uncommitted files above which they aren't copied. */
const MAX_UNCOMMITTED = 2000
/**
 * Finds the checkout around a folder and all repositories inside of it, each with the files that git couldn't restore: uncommitted,
 * ignored and filtered ones. Ignored folders are left out, because they are large, and programs can make them again.
 */
export async function findCheckouts(folder: string): Promise<(Checkout & { files: string[] })[]> {
  const found: (Checkout & { files: string[] })[] = []
  const folders = [toRealPath(folder)]
  for (const place of folders) {
    const checkout = (await findCheckedOutCommit(place)) ?? { root: place, commit: null }
    const { root, commit } = checkout
    if (commit === null) {
      const listed = await listFiles(root)
      const isCrowded = listed && listed.files.length > MAX_UNCOMMITTED
      if (listed) found.push({ ...checkout, ...listed, ...(isCrowded && { isCrowded, files: [] }) })
      continue
    }
    const [names, ignored, filtered] = await Promise.all([
      listChangedNames(checkout),
      listOthers(root, 'ignored'),
      runGit(root, ['ls-files', '-z', '--', ...FILTERED]).then(splitNames),
    ])
    folders.push(...(await findNested(root, names)))
    const changed = keepFiles(checkout, names)
    const others = keepFiles(checkout, [...ignored, ...filtered]).slice(0, MAX_UNCOMMITTED)
    const isCrowded = changed.length > MAX_UNCOMMITTED
    const files = [...new Set([...(isCrowded ? [] : changed), ...others])]
    found.push({ ...checkout, ignored, isCrowded, files })
  }
  return found
}

/** Reads a file as git would write it when checking out the commit. */
export async function readCommittedFile(checkout: Checkout, path: string): Promise<FileState> {
  const { root, commit } = checkout
  if (commit === null) return toFileState(null)
  const name = nameIn(checkout, path)
  const [type] = (await runGit(root, ['ls-tree', commit, '--', name])).split(' ')
  if (!type) return toFileState(null)
  const isLink = type === '120000'
  // Some file systems know neither links nor the right to run, and git writes a link as a file there.
  const keeps = async (setting: string) =>
    (await runGit(root, ['config', '--type=bool', setting], { goodCodes: [1] })).trim() !== 'false'
  if (!type.startsWith('100') && !(isLink && (await keeps('core.symlinks')))) return NOT_KEPT
  const read = ['cat-file', isLink ? 'blob' : '--filters', `${commit}:${name}`]
  const bytes = await runGitBytes(root, read, { maxOutput: MAX_KEPT }).catch(() => null)
  if (!bytes) return NOT_KEPT
  if (isLink) return toLinkState(bytes)
  const mode = type === '100755' ? 0o755 : 0o644
  const now = lstatSync(path, { throwIfNoEntry: false })?.mode ?? mode
  return toFileState(bytes, canRun(now) === canRun(mode) || (await keeps('core.fileMode')) ? mode : now)
}
