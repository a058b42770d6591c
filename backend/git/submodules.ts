import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { nameFew } from '@shared/count-text.ts'
import { fileNameOf } from '@shared/paths.ts'
import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { isDeviceName } from '@system/places.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import type { StatusEntry } from './reads/parse-status.ts'
import { runFetch } from './remote-names.ts'
import { exactPath, findCommit, requireRepository } from './repository.ts'
import { requireTrust, runGit } from './run-git.ts'
import { readGitStatus } from './worktrees/worktree-changes.ts'

/** Reads the person's `submodule.recurse`. The last value is the one that `runGit` itself sets. */
async function isWanted(root: string): Promise<boolean> {
  const values = await runGit(root, ['config', '--type=bool', '--get-all', 'submodule.recurse'])
  return values.trim().split('\n').at(-2) === 'true'
}
/** Lists the submodules that aren't at the commit that the index names. */
async function listMoved(root: string): Promise<string[]> {
  const options = ['--ignore-submodules=dirty', '--raw', '-z']
  // Each changed file is listed as its state and then its path.
  const listed = (await runGit(root, ['diff-files', ...options])).split('\0')
  return listed.filter((_, at) => listed[at - 1]?.startsWith(':160000 160000 '))
}

/** Checks out the commit of a submodule that the index names. */
async function update(root: string, path: string): Promise<void> {
  const folder = join(root, path)
  const target = (await runGit(root, ['rev-parse', `:0:${path}`])).trim()
  // Fetches the commit first, because git would do so only right before it writes files. It may be on no branch of the remote.
  for (const what of [[], ['origin', target]])
    if (!(await findCommit(folder, target))) await runFetch(folder, ['--no-prune', '--', ...what])
  await requireNothingOverwritten(await requireRepository(folder), target)
  await runGit(root, ['submodule', '--quiet', 'update', '--', exactPath(path)])
}

/**
 * Runs a command that moves a checkout to another commit, and takes the submodules along if the person's settings say so. Git
 * could do that by itself, but would leave behind the commits that were made in a submodule.
 */
export async function withSubmodules<T>(root: string, move: () => Promise<T>): Promise<T> {
  if (!(await isWanted(root))) return await move()
  // A submodule with commits of its own stays as it is.
  const own = await listMoved(root)
  const result = await move()
  for (const path of await listMoved(root)) {
    if (own.includes(path)) continue
    // The checkout itself was moved already, so this is no failure. The submodule is shown as changed.
    await withSubmodules(join(root, path), () => update(root, path)).catch(error =>
      console.error('[git] a submodule stays at its commit:', error),
    )
  }
  return result
}

/** Tells if a submodule is at the commit that the index names. What git still calls modified are files in it. */
const isAtNamedCommit = async (root: string, path: string): Promise<boolean> =>
  (await findCommit(join(root, path), 'HEAD').catch(() => null)) ===
  (await runGit(root, ['rev-parse', `:0:${path}`])).trim()
export const describeChangedInside = (paths: readonly string[]): string =>
  `Files in ${nameFew(paths)} have changed, which can only be committed there. Commit or discard them first, in a terminal: cd ${quoteShellWord(paths[0]!)}`

const MAX_SEARCHED = 1000
/** Results of searches in a whole history, which take seconds in a long one. They are valid for the same branches. */
const searched = new Map<string, Promise<boolean>>()
/**
 * Tells if a submodule is only outdated, because it wasn't updated after a pull or a checkout. Some commit of the outer repository
 * already names the submodule's current commit then. Committing it again would set the submodule back for everybody.
 */
async function isLeftBehind(root: string, path: string): Promise<boolean> {
  const here = await findCommit(join(root, path), 'HEAD').catch(() => null)
  if (!here) return false
  const tips = createHash('sha1').update(await runGit(root, ['rev-parse', '--all', 'HEAD']))
  const key = `${here} ${tips.digest('hex')} ${path}`
  const search = ['log', '-1', '--format=%H', `--find-object=${here}`, '--all', 'HEAD', '--', exactPath(path)]
  const result = searched.get(key) ?? runGit(root, search).then(found => found !== '')
  if (searched.size >= MAX_SEARCHED) searched.clear()
  searched.set(key, result)
  result.catch(() => searched.delete(key))
  return await result
}

/**
 * Tells if "commit all" leaves out a new file or folder: a repository that was cloned into this one, because git would only record
 * its current commit, or a file that git can't store.
 */
export const isLeftOut = ({ isRepository, path, unstagedKind }: StatusEntry): boolean =>
  unstagedKind === 'untracked' && (isRepository || isDeviceName(fileNameOf(path)))
export const describeDevices = (paths: readonly string[]): string =>
  `Git can't store ${nameFew(paths)}: on Windows, that is the name of a device. Scripts create such files by mistake, and you can delete them.`

/** Submodules that git calls modified, though a commit of all changes has to leave them as they are. */
interface LeftSubmodules {
  /** Submodules that are at an older commit than the repository wants. Updating them is enough. */
  behind: string[]
  /** Submodules with changed files. Only a commit in the submodule itself can take these. */
  inside: string[]
}
export async function findLeftSubmodules(
  root: string,
  changes: readonly StatusEntry[],
): Promise<LeftSubmodules> {
  const left: LeftSubmodules = { behind: [], inside: [] }
  for (const { path, isRepository, unstagedKind } of changes) {
    if (!isRepository || unstagedKind !== 'modified') continue
    if (!(await isAtNamedCommit(root, path))) {
      if (await isLeftBehind(root, path)) left.behind.push(path)
      continue
    }
    const within = join(root, path)
    const { entries } = await readGitStatus({ root: within }, 'normal')
    const changed = entries.filter(entry => entry.unstagedKind !== 'untracked')
    const { behind } = await findLeftSubmodules(within, changed)
    // Git also calls a submodule modified if only one within it has to be updated.
    const isOutdated = changed.every(entry => !entry.stagedKind && behind.includes(entry.path))
    left[isOutdated ? 'behind' : 'inside'].push(path)
  }
  return left
}
/** Lists paths that git would take into a commit of all changes, though they don't belong there. */
export async function listUnmeant(root: string, entries: readonly StatusEntry[]): Promise<string[]> {
  const { behind } = await findLeftSubmodules(root, entries)
  return [...behind, ...entries.flatMap(entry => (isLeftOut(entry) ? entry.path : []))]
}
/** Tells if anybody has worked in a checkout since its last commit. A submodule that has to be updated is no work. */
export async function hasOpenWork(root: string): Promise<boolean> {
  const { entries } = await readGitStatus({ root }, 'normal')
  const { behind } = await findLeftSubmodules(root, entries)
  return entries.some(({ path, stagedKind }) => stagedKind || !behind.includes(path))
}
/** Lists what a commit of all changes would hold. Every place that asks if there is something to commit asks this. */
export async function listCommittable(
  root: string,
  status?: { entries: readonly StatusEntry[] },
): Promise<StatusEntry[]> {
  const { entries } = status ?? (await readGitStatus({ root }, 'all'))
  const { behind, inside } = await findLeftSubmodules(root, entries)
  const left = new Set([...behind, ...inside])
  return entries.filter(entry => entry.stagedKind || !(left.has(entry.path) || isLeftOut(entry)))
}
export const describeLeftBehind = (paths: readonly string[]): string =>
  `${nameFew(paths)} stayed at an earlier commit when this repository was moved to another. Committing that would set it back. To update it, run this in a terminal: git submodule update --recursive. To set it back all the same, stage it by itself.`

/**
 * Returns the push options for submodules by the person's settings: git then checks that their commits are published, or publishes
 * them. `runGit` itself overrides these settings.
 */
export async function readPushOptions(root: string): Promise<string[]> {
  const names = '^(push\\.recursesubmodules|submodule\\.recurse)$'
  const lines = (await runGit(root, ['config', '--get-regexp', names])).trim().split('\n')
  const [name, value = 'true'] = lines.at(-2)?.split(' ') ?? []
  if (!name) return []
  const isGeneral = name === 'submodule.recurse'
  if (isGeneral && !(await isWanted(root))) return []
  // Git runs in each submodule during such a push, so the person has to trust all of them.
  const listed = (await runGit(root, ['ls-files', '--stage', '-z'])).split('\0')
  for (const entry of listed) {
    const [, path] = /^160000 [^\t]*\t(.*)$/s.exec(entry) ?? []
    if (path && existsSync(join(root, path, '.git'))) await requireTrust(join(root, path))
  }
  return [`--recurse-submodules=${isGeneral ? 'on-demand' : value}`]
}
