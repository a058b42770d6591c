/*
 * Searches a project level by level for folders with wanted files, and links each one found to the
 * nearest such folder above it through `above`. For a project inside a repository, that chain goes
 * on through the folders up to the one with `.git`. Script sources follow it to find lock files or
 * wrappers that lie higher up.
 */
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readEntries } from '@system/files.ts'
import type { SourceFolder } from './script-source.ts'

const SKIPPED = new Set([
  'node_modules',
  'bower_components',
  'target',
  'vendor',
  'dist',
  'build',
  'out',
  'obj',
  'venv',
  'site-packages',
  '__pycache__',
  'Pods',
])
const MAX_DEPTH = 6
const MAX_FOLDERS = 4000
const AT_ONCE = 32

const namesIn = (path: string) => readdir(path).catch((): string[] => [])

/** Returns the folders between a project and the root of its repository. Null if the project isn't in a subfolder. */
async function findFoldersAbove(root: string, rootNames: ReadonlySet<string>): Promise<SourceFolder | null> {
  if (rootNames.has('.git')) return null
  const folders: SourceFolder[] = []
  // The loop ends before the root of the file system. If no `.git` was met by then, the folders
  // passed are dropped and the result is null.
  for (let path = dirname(root); dirname(path) !== path; path = dirname(path)) {
    const names = new Set(await namesIn(path))
    folders.push({ path, relative: '..', names, above: null, list: below => namesIn(join(path, below)) })
    // Links from the repository's root downwards, so the result is the project's direct parent and
    // the root's `above` is null.
    if (names.has('.git'))
      return folders.reduceRight<SourceFolder | null>((above, folder) => ({ ...folder, above }), null)
  }
  return null
}

/**
 * Finds the folders of a project that contain one of the wanted files, the nearest first. Links aren't followed, because they
 * could lead in a circle. The search is limited, so that it is fast even in large projects.
 */
export async function findSourceFolders(
  root: string,
  isWanted: (name: string) => boolean,
): Promise<SourceFolder[]> {
  const found: SourceFolder[] = []
  let seen = 0
  async function look(
    relative: string,
    above: SourceFolder | null,
  ): Promise<[string, SourceFolder | null][]> {
    const path = join(root, relative)
    const entries = await readEntries(path).catch(error => {
      // A subfolder that can't be read counts as empty, but a failure at the project's own folder
      // ends the search.
      if (relative !== '') return []
      if (!['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
      throw new Error(`Orvo may not read the folder ${root}. Check its access rights, then scan it again.`)
    })
    const names = new Set(entries.map(({ name }) => name))
    // A folder without a wanted file hands the link from above on unchanged, so the chain skips
    // it.
    let nearest = relative === '' ? await findFoldersAbove(root, names) : above
    if (entries.some(({ name }) => isWanted(name))) {
      nearest = { path, relative, names, above: nearest, list: below => namesIn(join(path, below)) }
      found.push(nearest)
    }
    return entries
      .filter(entry => entry.isDirectory() && !entry.name.startsWith('.') && !SKIPPED.has(entry.name))
      .map(({ name }) => [relative ? `${relative}/${name}` : name, nearest])
  }

  let level: [string, SourceFolder | null][] = [['', null]]
  for (let depth = 0; level.length > 0 && depth <= MAX_DEPTH; depth++) {
    const next: typeof level = []
    // With 3990 folders seen and 50 in this level, only 10 are read. The next level then gets
    // none, which ends the loop.
    const wanted = level.slice(0, MAX_FOLDERS - seen)
    seen += wanted.length
    for (let i = 0; i < wanted.length; i += AT_ONCE) {
      const looks = wanted.slice(i, i + AT_ONCE).map(([relative, above]) => look(relative, above))
      for (const below of await Promise.all(looks)) next.push(...below)
    }
    level = next
  }
  const depth = ({ relative }: SourceFolder) => (relative ? relative.split('/').length : 0)
  // Folders read at the same time are added in the order they finish, so sorting is what makes the
  // result the same each time.
  return found.toSorted((a, b) => depth(a) - depth(b) || (a.relative < b.relative ? -1 : 1))
}
