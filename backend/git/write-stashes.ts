import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import { fileNameOf } from '@shared/paths.ts'
import { isDeviceName } from '@system/places.ts'
import { currentBranch } from './current-branch.ts'
import { onceUnlocked, withOwnIndex } from './own-index.ts'
import { exactPath, findCommit, type Repository, writeTree } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { FILTERED, listPartlyStored } from './worktrees/filtered-files.ts'
import { hidesNewFiles } from './worktrees/worktree-changes.ts'

/** The identity that git itself uses for stashes when the person has none configured. */
export const NOBODY = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap(as => [
    [`GIT_${as}_NAME`, 'git'],
    [`GIT_${as}_EMAIL`, 'git@stash'],
  ]),
)
const TRIES = 2
/** Time limit of commands that read and store all changed files, which may be large. */
export const READS_FILES = { timeoutMs: 30 * 60_000 }

function stashedError(left: string, error: unknown): GitError {
  const { message, output } = error as GitError
  return new GitError(`Everything is in the latest stash, but ${left}: ${message}`, undefined, output)
}

async function describe(root: string, message: string | null): Promise<string> {
  const at = (await currentBranch(root)) ?? '(no branch)'
  if (message) return `On ${at}: ${message}`
  return `WIP on ${at}: ${(await runGit(root, ['log', '-1', '--no-show-signature', '--format=%h %s'])).trim()}`
}

async function writeCommit(root: string, tree: string, says: string, ...parents: string[]): Promise<string> {
  const isKnown = await runGit(root, ['var', 'GIT_COMMITTER_IDENT'], { goodCodes: [128] })
  const args = ['commit-tree', tree, ...parents.flatMap(parent => ['-p', parent]), '-m', says]
  return (await runGit(root, args, { env: isKnown ? {} : NOBODY })).trim()
}

/** Drops the given stash, unless a newer one is on top of it. */
async function takeBackStash(root: string, stash: string): Promise<void> {
  const [last] = (await runGit(root, ['stash', 'list', '--format=%H'])).split('\n')
  if (last === stash) await runGit(root, ['stash', 'drop', '--quiet'])
}

/** Picks the paths at which a folder lies on the disk, or else those of files and links. */
async function listOnDisk(root: string, paths: Iterable<string>, areFolders: boolean): Promise<string[]> {
  const found: string[] = []
  for (const path of paths) {
    const stats = await lstat(join(root, path)).catch(() => null)
    if (stats?.isDirectory() === areFolders) found.push(path)
  }
  return found
}

interface Replacements {
  /** Folders that have replaced a file. */
  folders: string[]
  /** Files and links that have replaced a folder. */
  others: string[]
}
/** Finds what lies on the disk in place of files that git knows. */
async function findReplacements(root: string, env: Record<string, string>): Promise<Replacements> {
  const list = (...args: readonly string[]) =>
    listNames(root, ['--ignore-submodules=all', '--diff-filter=DT', ...args, '--'], env)
  const gone = new Set([...(await list('--cached', 'HEAD')), ...(await list())])
  const above = [...gone].flatMap(path => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index)))
  return {
    folders: await listOnDisk(root, gone, true),
    others: await listOnDisk(root, new Set(above), false),
  }
}

const MAX_NAMED = 5
function inTheWayError(paths: readonly string[]): GitError {
  const more = paths.length - MAX_NAMED
  const named = [...paths.slice(0, MAX_NAMED), ...(more > 0 ? [pluralizeCount(more, 'other file')] : [])]
  return new GitError(
    `A stash puts back older files where these lie, and can't hold them: ${named.join(', ')}. Move them elsewhere first.`,
  )
}

interface Recorded {
  stash: string
  tree: string
}
/** Creates the commit of a stash. Files and index stay as they are. */
async function record(
  { root, gitDir }: Repository,
  head: string,
  message: string,
  includeUntracked: boolean,
): Promise<Recorded> {
  return await withOwnIndex(gitDir, async env => {
    const list = async (which: readonly string[], index = env) =>
      (await runGit(root, ['ls-files', '-z', ...which], { env: index })).split('\0').filter(Boolean)
    const listNew = async (...where: readonly string[]) => {
      const paths = await list(['--others', '--exclude-standard', ...where])
      // Leaves out nested repositories, whose paths end with a slash.
      return paths.filter(path => !path.endsWith('/') && !isDeviceName(fileNameOf(path)))
    }
    const add = (paths: string[]) => {
      const args = ['update-index', '--add', '--remove', '--replace', '-z', '--stdin']
      return runGit(root, args, { ...READS_FILES, env, input: paths.join('\0') })
    }
    const forget = (paths: string[]) =>
      runGit(root, ['update-index', '--force-remove', '-z', '--stdin'], { env, input: paths.join('\0') })
    // Git can't stash a file that it knows without its text (`git add -N`). Without its entry, that is an untracked file.
    const announced = await listNames(root, ['--ignore-submodules=dirty', '--diff-filter=A', '--'], env)
    if (announced.length) await forget(announced)
    const { folders, others } = await findReplacements(root, env)
    if (folders.length || others.length) {
      const there = ['--', ...[...folders, ...others].map(exactPath)]
      const added = await listNew(...there)
      const held = new Set([...added, ...(await list(['--cached', ...there]))])
      // Without an index, git lists all files on the disk: also ignored ones, which it would delete without a question.
      const all = await list(['--others', ...there], { GIT_INDEX_FILE: `${env.GIT_INDEX_FILE}-none` })
      const inTheWay = all.filter(path => !held.has(path))
      if (inTheWay.length) throw inTheWayError(inTheWay)
      // `git stash` overlooks that a folder has replaced a file.
      if (folders.length) await forget(folders)
      // Stages the new files of a folder that has replaced a file. If they were untracked, git would restore them before it
      // deletes that file, and fail.
      if (added.length) await add(added)
    }
    const tracked = (await runGit(root, ['stash', 'create', message], { env })).trim()
    const files = includeUntracked && !(await hidesNewFiles(root)) ? await listNew() : []
    if (!files.length) return { stash: tracked, tree: `${tracked}^{tree}` }

    const base = tracked ? `${tracked}^1` : head
    const write = () => writeTree(root, env)
    await runGit(root, ['read-tree', '--empty'], { env })
    await add(files)
    const untracked = await write()
    await runGit(root, ['read-tree', `${tracked || base}^{tree}`], { env })
    const entries = await runGit(root, ['ls-tree', '-r', '-z', '--full-tree', untracked])
    await runGit(root, ['update-index', '-z', '--index-info'], { env, input: entries })
    const index = tracked
      ? `${tracked}^2`
      : await writeCommit(root, `${base}^{tree}`, `index: ${message}`, base)
    const news = await writeCommit(root, untracked, `untracked files: ${message}`)
    const stash = await writeCommit(root, `${tracked || base}^{tree}`, message, base, index, news)
    return { stash, tree: await write() }
  })
}

/**
 * Refuses to stash files of which git would store only a part, because their filter leaves something out, such as the outputs of a
 * notebook. The rest would be gone from the disk.
 */
async function requireWhole(root: string, tree: string, env: Record<string, string>): Promise<void> {
  const changed = new Set(await listNames(root, ['--diff-filter=d', 'HEAD', tree, '--', ...FILTERED]))
  if (!changed.size) return
  const run = (args: readonly string[], input?: string) => runGit(root, args, { ...READS_FILES, env, input })
  const cut = (await listPartlyStored(root, run)).filter(path => changed.has(path))
  if (!cut.length) return
  throw new GitError(
    `Nothing was stashed, because a filter of this repository leaves out a part of ${nameFew(cut)}, such as a notebook's outputs. That part would be lost. Commit these files, or copy them elsewhere and run git stash in a terminal.`,
    'needsTerminal',
  )
}

/**
 * Stashes uncommitted changes. `git stash` reads the files first and removes them a while later, so it loses what an agent writes
 * in between. Here, a file is only removed if it is the same in the stash. Returns the stash's id, or null when there is nothing to
 * stash, for example when only a submodule changed.
 */
export async function stashChanges(
  repository: Repository,
  message: string | null,
  includeUntracked: boolean,
): Promise<string | null> {
  const { gitDir, root } = repository
  for (let tries = 1; ; tries++) {
    const head = await findCommit(root, 'HEAD')
    if (!head) throw new GitError('There is no commit yet. Nothing can be stashed before the first one.')
    const subject = await describe(root, message)
    const { stash, tree } = await record(repository, head, subject, includeUntracked)
    if (!stash) return null
    const { refusal, failure } = await withOwnIndex(gitDir, async env => {
      await runGit(root, ['read-tree', '--reset', tree], { env })
      await runGit(root, ['update-index', '-q', '--refresh'], { ...READS_FILES, env, goodCodes: [1] })
      const clear = (...options: readonly string[]) =>
        runGit(root, ['read-tree', ...options, '-m', '-u', tree, 'HEAD'], { env }).then(
          () => null,
          (error: GitError) => error,
        )
      // Git is asked first whether it would refuse, because a failure later could also mean that some files are gone already.
      const refused = await clear('--dry-run')
      if (refused) return { refusal: refused }
      await requireWhole(root, tree, env)
      await runGit(root, ['stash', 'store', '--message', subject, stash])
      return { failure: await clear() }
    })
    if (refusal) {
      if (tries === TRIES)
        throw new GitError(
          `Files are being written here just now, so nothing was stashed. Try again. Git says: ${refusal.message}`,
        )
      // Waits a second, because some builds of git take a file for changed if it was written in the same second as the index.
      await wait(1000)
      continue
    }
    const restored = await listNames(root, ['--ignore-submodules=all', '--diff-filter=d', tree, 'HEAD'])
    const input = restored.map(path => `${path}\0`).join('')
    const unstage = async () => {
      // The index has to know the new sizes. Where git changes line ends, it would take the files for changed otherwise.
      const read = ['update-index', '--info-only', '--add', '--remove', '--replace', '-z', '--stdin']
      await runGit(root, read, { ...READS_FILES, input })
      await runGit(root, ['reset', '--quiet'])
    }
    await onceUnlocked(gitDir, unstage).catch((error: unknown) => {
      throw stashedError('what was staged still counts as that', error)
    })
    if (failure) throw stashedError('some may still be here', failure)
    return stash
  }
}

const listNames = async (root: string, args: readonly string[], env = {}) =>
  (await runGit(root, ['diff', '--name-only', '--no-renames', '-z', ...args], { env }))
    .split('\0')
    .filter(Boolean)
/**
 * Lists the files that a merge, rebase or cherry-pick changed or left in conflict. Null with an older git, which doesn't record
 * them.
 */
export async function listMerged(root: string): Promise<Set<string> | null> {
  const own = await listNames(root, ['HEAD', 'AUTO_MERGE']).catch(() => null)
  if (!own) return null
  // Files in conflict are added, because AUTO_MERGE lacks those that the other side deleted and binary ones: git leaves them as
  // they are.
  const left = await runGit(root, ['ls-files', '--unmerged', '--resolve-undo', '-z'])
  const conflicted = left.split('\0').filter(Boolean)
  return new Set([...own, ...conflicted.map(line => line.slice(line.indexOf('\t') + 1))])
}

interface Kept {
  stash: string
  files: string[]
}
/**
 * Stashes what was written to the files of a merge, rebase or cherry-pick since it stopped at conflicts: resolutions, and work of
 * agents. Aborting the operation would lose it. Without a record of what git has merged itself, as during `git am` or at a rebase's
 * `edit`, all that is staged counts as written.
 */
export async function keepWritten({ root, gitDir }: Repository, message: string): Promise<Kept | null> {
  // Git can't stash before the first commit.
  if (!(await findCommit(root, 'HEAD'))) return null
  const merged = await listMerged(root)
  // Leaves out deleted files, which have no text to keep.
  const since = merged ? ['AUTO_MERGE'] : ['--cached', 'HEAD']
  const changed = await listNames(root, ['--diff-filter=d', ...since, '--'])
  // Staged entries can also be submodules, and files that a sparse checkout leaves off the disk.
  const files = merged ? changed.filter(path => merged.has(path)) : await listOnDisk(root, changed, false)
  if (!files.length) return null
  return await withOwnIndex(gitDir, async env => {
    await runGit(root, ['read-tree', 'HEAD'], { env })
    const add = ['update-index', '--add', '--remove', '-z', '--stdin']
    await runGit(root, add, { ...READS_FILES, env, input: files.map(path => `${path}\0`).join('') })
    // Leaves out files that equal one side of the merge, because their text is in git already.
    let written = [...new Set(files)]
    for (const side of ['HEAD', 'MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REBASE_HEAD'])
      if (written.length && (await findCommit(root, side))) {
        const others = await listNames(root, ['--cached', side, '--'], env)
        written = written.filter(path => others.includes(path))
      }
    if (!written.length) return null
    const tree = await writeTree(root, env)
    const subject = await describe(root, message)
    const index = await writeCommit(root, 'HEAD^{tree}', `index: ${message}`, 'HEAD')
    const stash = await writeCommit(root, tree, subject, 'HEAD', index)
    await runGit(root, ['stash', 'store', '--message', subject, stash])
    return { stash, files: written }
  })
}

async function isStillThere(root: string, { stash, files }: Kept): Promise<boolean> {
  const changed = new Set(await listNames(root, [stash, '--']))
  return !files.some(path => changed.has(path))
}
/** Drops what was stashed before an undo if the files still have it all. Returns whether they do. */
export async function forgetKept(root: string, kept: Kept): Promise<boolean> {
  const isThere = await isStillThere(root, kept)
  if (isThere) await takeBackStash(root, kept.stash)
  return isThere
}

/**
 * Creates a stash that `git stash list` doesn't show. It is needed if `git merge` fails: git then removes all uncommitted changes
 * for a moment, and on a full disk they don't return.
 */
export async function recordChanges({ gitDir, root }: Repository): Promise<Kept | null> {
  const create = async (env: Record<string, string>) =>
    (await runGit(root, ['stash', 'create'], { ...READS_FILES, env })).trim()
  const stash = await withOwnIndex(gitDir, create).catch(() => '')
  return stash ? { stash, files: await listNames(root, [`${stash}^1`, stash]) } : null
}
/** Lists that stash if the files don't have it all any more. Returns whether it did. */
export async function listIfLost(root: string, kept: Kept): Promise<boolean> {
  if (await isStillThere(root, kept)) return false
  const subject = await describe(root, 'Before a merge that failed')
  await runGit(root, ['stash', 'store', '--message', subject, kept.stash])
  return true
}
