import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { nameFew } from '@shared/count-text.ts'
import { fileNameOf, getRelativePath } from '@shared/paths.ts'
import { isDeviceName, toRealPath } from '@system/places.ts'
import { moveToTrash } from '@system/trash.ts'
import { requireStill } from './current-branch.ts'
import { onceUnlocked } from './own-index.ts'
import { exactPath, findCommit, type Repository, requireRepository } from './repository.ts'
import { GitError, unresolvedError } from './git-error.ts'
import { type GitOptions, runGit } from './run-git.ts'
import { describeChangedInside, describeLeftBehind, findLeftSubmodules, isLeftOut } from './submodules.ts'
import type { StatusEntry } from './reads/parse-status.ts'
import { isStillAs, readGitStatus, readWorktree, stagedKeyOf } from './worktrees/worktree-changes.ts'

interface InFolder {
  cwd: string
}
/** A checkout, and the folder of the project there to which a change belongs. */
type ProjectCheckout = Pick<Repository, 'gitDir' | 'root'> & InFolder
interface SomeChanges extends InFolder {
  /** The files that the person saw when asking for the change. Other files are left alone, because they were changed since. */
  only?: readonly string[]
  /** `fileKey` of each file as the person saw it. If one has changed since, nothing is done. */
  shown?: Readonly<Record<string, string>>
}
interface OnePath extends SomeChanges {
  path: string
}

const ALL = ':/'
/** Git reads the paths from standard input, because systems limit the length of a command line. */
export const LISTED = ['--pathspec-from-file=-', '--pathspec-file-nul']
export const listPaths = (paths: readonly string[]) => ({
  input: paths.map(path => exactPath(path)).join('\0'),
})
/**
 * Runs a `git add` that reads paths from its input, and takes files outside of a sparse checkout, too. Git before 2.34 does that by
 * itself, and refuses the option for it.
 */
export async function addListed(root: string, add: readonly string[], options: GitOptions): Promise<void> {
  const run = (...more: string[]) => runGit(root, [...add, ...more, ...LISTED], options)
  await run('--sparse').catch((error: GitError) => {
    if (error.reason !== 'tooOld') throw error
    return run()
  })
}

const isIn = (path: string, place: string | null) =>
  place === null || path === place || path.startsWith(`${place.replace(/\/$/, '')}/`)

interface Which extends Pick<SomeChanges, 'only' | 'shown'> {
  place: string | null
  /** All changes, if they were read just now. */
  entries?: readonly StatusEntry[]
}
const CHANGED = ['status', '--porcelain', '--untracked-files=all', '--no-renames', '--']
/**
 * Lists the names that aren't in UTF-8, so git doesn't find their files by what was read: some bytes became U+FFFD. A name may
 * also contain that character itself, if a program has unpacked the file so. Git finds that file.
 */
async function listUnnamed(cwd: string, entries: readonly StatusEntry[]): Promise<string[]> {
  const names = entries.flatMap(({ path, previousPath }) => [path, previousPath ?? path])
  const unnamed: string[] = []
  for (const name of new Set(names.filter(text => text.includes('\uFFFD'))))
    if (!(await runGit(cwd, [...CHANGED, exactPath(name)]))) unnamed.push(name)
  return unnamed
}
/**
 * Finds the changed files in a place, or only those with staged or unstaged changes. Files in conflict are left out, because they are
 * resolved one by one. A name in an older encoding can't be passed back to git or the disk, which would take the file for a deleted
 * one.
 */
export async function findChanges(
  cwd: string,
  { place, only, entries }: Which,
  kind?: 'stagedKind' | 'unstagedKind',
): Promise<StatusEntry[]> {
  const all = entries ?? (await readGitStatus({ root: cwd }, 'all')).entries
  const wanted = only && new Set(only)
  const found = all.filter(
    entry =>
      !entry.conflictStatus &&
      (!kind || entry[kind]) &&
      (!wanted || wanted.has(entry.path)) &&
      (isIn(entry.path, place) || (entry.previousPath !== null && isIn(entry.previousPath, place))),
  )
  const unnamed = await listUnnamed(cwd, found)
  if (unnamed.length)
    throw new GitError(
      `Nothing was done, because these names aren't in UTF-8: ${nameFew(unnamed)}. Rename them in a terminal, or commit them there first.`,
      'needsTerminal',
    )
  return found
}

const readAgain = async (cwd: string): Promise<GitWorktreeSnapshot> => (await readWorktree({ cwd }))!

/** Finds files whose diff didn't show their present lines, because an agent, a hook or a server has written them since. */
async function findChangedSince(
  root: string,
  changes: readonly Pick<StatusEntry, 'path'>[],
  shown: Which['shown'],
): Promise<string[]> {
  const changed: string[] = []
  for (const { path } of changes)
    if (shown?.[path] !== undefined && !(await isStillAs(join(root, path), shown[path]))) changed.push(path)
  return changed
}
export const describeChangedSince = (paths: readonly string[]): string =>
  `${nameFew(paths)} ${paths.length > 1 ? 'have' : 'has'} changed since ${paths.length > 1 ? 'they were' : 'it was'} shown.`
function requireNone(changed: readonly string[]): void {
  if (changed.length) throw new GitError(`${describeChangedSince(changed)} Look again.`, 'unfinished')
}
/** Refuses a change as a whole if it would take lines that the diff didn't show. */
export const requireShown = async (...asked: Parameters<typeof findChangedSince>): Promise<void> =>
  requireNone(await findChangedSince(...asked))

const STAGED_SINCE = 'Some files were staged meanwhile. Look again before you commit.'
interface SeenChanges extends SomeChanges {
  /** `contentKey` of each staged file as the person saw it. If other text is staged by now, nothing is committed. */
  staged?: Readonly<Record<string, string>>
}
/** Refuses to commit staged changes that the person didn't see, because an agent in the same folder has staged them since. */
async function requireStagedSeen(
  root: string,
  entries: readonly StatusEntry[],
  { only, shown, staged: seen }: Omit<SeenChanges, 'cwd'>,
): Promise<void> {
  const staged = entries.filter(({ stagedKind }) => stagedKind)
  if (seen && staged.some(entry => seen[entry.path] !== stagedKeyOf(entry))) throw new GitError(STAGED_SINCE)
  if (only && staged.some(({ path }) => !only.includes(path))) throw new GitError(STAGED_SINCE)
  // The disk only tells what is staged of a file if the file has no other changes.
  await requireShown(
    root,
    staged.filter(({ unstagedKind }) => !unstagedKind),
    shown,
  )
}

/** Paths that a command has left out. */
interface LeftOut {
  /** Files that were changed since they were shown, such as a log. They don't hold up the others. */
  changed: string[]
  /** Submodules that are only outdated. */
  behind: string[]
  /** Files with the name of a device, which git can't store on Windows. */
  devices: string[]
  /** Whether other files weren't left out. */
  isPart: boolean
}
/**
 * Spells the folders of new files as git knows them, like `git add`. On a disk that ignores case, `components` and `Components` are one
 * folder, but in commits they would be two.
 */
async function spellAsKnown(root: string, paths: readonly string[]): Promise<readonly string[]> {
  if (!paths.some(path => path.includes('/')) || !existsSync(join(root, '.GIT'))) return paths
  const known = new Map<string, string>()
  for (const name of (await runGit(root, ['ls-files', '-z'])).split('\0'))
    for (let end = name.lastIndexOf('/'); end > 0; end = name.lastIndexOf('/', end - 1)) {
      const folder = name.slice(0, end)
      if (known.has(folder.toLowerCase())) break
      known.set(folder.toLowerCase(), folder)
    }
  const spell = (folder: string): string => {
    const [above, name] = [dirname(folder), basename(folder)]
    return known.get(folder.toLowerCase()) ?? (above === '.' ? name : `${spell(above)}/${name}`)
  }
  return paths.map(path => (path.includes('/') ? `${spell(dirname(path))}/${basename(path)}` : path))
}
/**
 * Stages files as they are on the disk. `git add` isn't used, because it compares each given path with each file of the repository:
 * ten seconds for 8,000 changes among 100,000 files. It also refuses all of them when a folder of theirs has become a link.
 */
async function stageFiles(
  { gitDir, root }: Omit<ProjectCheckout, 'cwd'>,
  changes: readonly StatusEntry[],
): Promise<void> {
  // Waits for an agent's git command that comes between the two steps. The next commit would hold only the first step's files.
  const update = async (options: readonly string[], paths: readonly string[]) => {
    const args = ['update-index', ...options, '-z', '--stdin']
    if (paths.length) await onceUnlocked(gitDir, () => runGit(root, args, { input: paths.join('\0') }))
  }
  const left = changes.filter(({ unstagedKind }) => unstagedKind !== 'deleted')
  const gone = changes.flatMap(({ path, previousPath, unstagedKind }) => {
    if (unstagedKind === 'renamed') return previousPath!
    return unstagedKind === 'deleted' ? path : []
  })
  // A file that can't be read stops git, so these come first: then nothing is staged.
  const options = ['--add', '--remove', '--replace']
  const isNew = ({ unstagedKind }: StatusEntry) => unstagedKind === 'untracked'
  const pathsOf = (entries: readonly StatusEntry[]) =>
    // The path of a nested repository ends with a slash in git's status.
    entries.map(({ path }) => path.replace(/\/$/, ''))
  const added = await spellAsKnown(root, pathsOf(left.filter(isNew)))
  await update(options, [...pathsOf(left.filter(entry => !isNew(entry))), ...added])
  await update(['--force-remove'], gone)
}
async function stage(checkout: ProjectCheckout, which: Which): Promise<LeftOut> {
  const { cwd, root } = checkout
  const found = await findChanges(cwd, which, 'unstagedKind')
  const changes = found.filter(entry => which.place !== null || !isLeftOut(entry))
  const devices = found.flatMap(({ isRepository, path }) =>
    !isRepository && isDeviceName(fileNameOf(path)) ? path : [],
  )
  const left = await findLeftSubmodules(root, changes)
  const { inside } = left
  // A submodule that is staged by itself is meant to be set back.
  const behind = which.place === null ? left.behind : []
  if (inside.length && inside.length === changes.length) throw new GitError(describeChangedInside(inside))
  const meant = changes.filter(({ path }) => !behind.includes(path) && !inside.includes(path))
  const changed = await findChangedSince(root, meant, which.shown)
  const same = meant.filter(({ path }) => !changed.includes(path))
  await stageFiles(checkout, same)
  return { behind, changed, devices, isPart: same.length > 0 }
}
export async function unstage({ root }: Pick<Repository, 'root'>, which: Which): Promise<void> {
  const changes = await findChanges(root, which, 'stagedKind')
  // A moved file is listed in the index under its old path (deleted) and its new one (added). Both are unstaged.
  const paths = changes.flatMap(({ path, previousPath }) => (previousPath ? [path, previousPath] : [path]))
  if (paths.length) await runGit(root, ['reset', '--quiet', ...LISTED], listPaths(paths))
}

/** Restores changed files to their staged or committed text, and moves new files to the system's trash. */
async function discard(
  { cwd, root }: ProjectCheckout,
  which: Which,
): Promise<Pick<LeftOut, 'changed' | 'isPart'>> {
  // Like `git clean`, "Discard all" stays within the project's folder, which may lie in a larger repository.
  const place = which.place ?? (getRelativePath(toRealPath(cwd), root) || null)
  const findUnstaged = () => findChanges(cwd, { ...which, place }, 'unstagedKind')
  const found = await findUnstaged()
  // A nested repository may hold commits that exist nowhere else, so it is never deleted.
  const discardable = found.filter(({ isRepository }) => !isRepository)
  if (which.place !== null && found.length && !discardable.length)
    throw new GitError(`${found[0]!.path} is a repository of its own. Discard its changes there.`)
  const changed = await findChangedSince(root, discardable, which.shown)
  const changes = discardable.filter(({ path }) => !changed.includes(path))
  // A file whose move isn't staged is a new file, and its former path is a deleted one.
  const isNew = ({ unstagedKind }: StatusEntry) => ['untracked', 'renamed', 'copied'].includes(unstagedKind!)
  const added = new Set(changes.filter(isNew).map(({ path }) => path))
  const known = new Set(
    changes.flatMap(entry => {
      if (!isNew(entry)) return entry.path
      return entry.unstagedKind === 'renamed' ? entry.previousPath! : []
    }),
  )
  if (known.size) await runGit(root, ['restore', '--worktree', ...LISTED], listPaths([...known]))
  const left = { changed, isPart: changes.length > 0 }
  if (!added.size) return left
  // Git is asked again, because it may have replaced a folder of new files by a link. Their paths would lead out of the folder.
  const paths = (await findUnstaged()).flatMap(({ path }) => (added.has(path) ? path : []))
  const refused = new Set(await moveToTrash(paths.map(path => join(root, path))))
  const isGone = (path: string) => !refused.has(join(root, path))
  // After `git add -N`, the index names a new file, which would now be shown as deleted.
  const gone = paths.filter(isGone).join('\0')
  await runGit(root, ['update-index', '--remove', '-z', '--stdin'], { input: gone })
  if (refused.size)
    throw new GitError(
      `The trash didn't take ${nameFew(paths.filter(path => !isGone(path)))}. Delete what you don't need yourself.`,
      'unfinished',
    )
  return left
}

type Change = (checkout: ProjectCheckout, which: Which) => Promise<Partial<LeftOut> | void>
/** Makes a change, and names the files that it had to leave out, if any. */
async function makeChange(change: Change, cwd: string, which: Which): Promise<GitWorktreeSnapshot> {
  const repository = await requireRepository(cwd)
  const left = await change({ ...repository, cwd }, which)
  const changed = left?.changed ?? []
  if (left?.isPart && changed.length)
    throw new GitError(`${describeChangedSince(changed)} All other files are done.`, 'unfinished')
  requireNone(changed)
  return await readAgain(cwd)
}
const changeOne =
  (change: Change) =>
  ({ cwd, path: place, only, shown }: OnePath) =>
    makeChange(change, cwd, { place, only, shown })
const changeAll =
  (change: Change) =>
  ({ cwd, only, shown }: SomeChanges) =>
    makeChange(change, cwd, { place: null, only, shown })
export const stagePath = changeOne(stage)
export const unstagePath = changeOne(unstage)
export const discardPath = changeOne(discard)
export const stageAll = changeAll(stage)
export const unstageAll = changeAll(unstage)
export const discardAll = changeAll(discard)

/** Time limit of a commit. Its hooks may run tests and linters for minutes. */
const COMMIT_TIMEOUT = 30 * 60_000

export async function runCommit(
  root: string,
  options: readonly string[],
  message?: string,
  more: Record<string, string> = {},
): Promise<void> {
  const args = [
    'commit',
    '--quiet',
    '--cleanup=whitespace',
    ...options,
    ...(message === undefined ? [] : ['--file=-']),
  ]
  await runGit(root, args, {
    input: message ?? '',
    env: { GIT_EDITOR: 'true', ...more },
    timeoutMs: COMMIT_TIMEOUT,
  })
}
export const skipHooks = (noVerify: boolean) => (noVerify ? ['--no-verify'] : [])

export interface CommitChanges extends SeenChanges {
  message: string
  noVerify: boolean
  /** Stages all changes before the commit, unless some files are staged already. */
  autoStageAll: boolean
  branch?: string | null
}
/** Commits changes. Returns what was left out. */
export async function commitChanges(request: CommitChanges): Promise<Omit<LeftOut, 'isPart'>> {
  const { cwd, message, noVerify, autoStageAll, branch, only, shown, staged } = request
  const { gitDir, root } = await requireRepository(cwd)
  await requireStill(root, branch, 'nothing was committed')
  if (!message.trim()) throw new GitError('A commit needs a message.')
  const { entries } = await readGitStatus({ root: cwd }, 'all')
  if (entries.some(({ conflictStatus }) => conflictStatus)) throw unresolvedError('committing')
  const hasStaged = entries.some(({ stagedKind }) => stagedKind)
  // An agent may have staged a part of what was shown. The commit would hold less than the person saw.
  const isPart = autoStageAll && hasStaged && entries.some(({ unstagedKind }) => unstagedKind)
  if (only && isPart) throw new GitError(STAGED_SINCE)
  await requireStagedSeen(root, entries, { only, shown, staged })
  const stagesAll = autoStageAll && !hasStaged
  const left = stagesAll ? await stage({ cwd, gitDir, root }, { place: null, entries, only, shown }) : null
  const { behind = [], changed = [], devices = [] } = left ?? {}
  if (left && !left.isPart) {
    requireNone(changed)
    if (behind.length) throw new GitError(describeLeftBehind(behind))
  }
  try {
    await runCommit(root, skipHooks(noVerify), message)
  } catch (error) {
    // Unstages everything again, because the person had staged nothing before the failed commit.
    if (stagesAll) await runGit(root, ['reset', '--quiet', '--', ALL]).catch(() => {})
    throw error
  }
  return { behind, changed, devices }
}

interface LastCommit extends InFolder {
  sha?: string
}
/** Refuses to change the last commit when a newer one was made since the person asked. */
export async function requireLast(root: string, sha: string | null | undefined): Promise<void> {
  if (sha && (await findCommit(root, 'HEAD')) !== sha)
    throw new GitError('There is a newer commit by now. Nothing was changed.')
}
interface Amendment extends LastCommit, SeenChanges {
  noVerify: boolean
}
/** Returns the repository's root, if the last commit and the staged changes are still those that the person saw. */
async function requireAmendable(request: Amendment): Promise<string> {
  const { root } = await requireRepository(request.cwd)
  await requireLast(root, request.sha)
  await requireStagedSeen(root, (await readGitStatus({ root }, 'normal')).entries, request)
  return root
}
export async function amendCommit(request: Amendment): Promise<null> {
  const root = await requireAmendable(request)
  await runCommit(root, ['--amend', '--no-edit', ...skipHooks(request.noVerify)])
  return null
}
/** Changes the last commit's message. As always with `git commit --amend`, staged files go into the commit too. */
export async function amendCommitMessage(request: Amendment & { message: string }): Promise<null> {
  const root = await requireAmendable(request)
  if (!request.message.trim()) throw new GitError('A commit needs a message.')
  const options = ['--amend', '--allow-empty', ...skipHooks(request.noVerify)]
  await runCommit(root, options, request.message)
  return null
}
/**
 * Undoes the last commit and stages its changes. If it was a merge, that merge is in progress again, so that the next commit
 * becomes a merge commit as well.
 */
export async function undoCommit({ cwd, sha }: LastCommit): Promise<GitWorktreeSnapshot> {
  const { gitDir, root } = await requireRepository(cwd)
  await requireLast(root, sha)
  if (!(await findCommit(root, 'HEAD'))) throw new GitError('There is no commit to undo.')
  const last = await runGit(root, ['log', '-1', '--no-show-signature', '--format=%P%n%B', 'HEAD'])
  const [parents = '', ...message] = last.split('\n')
  const [parent, ...merged] = parents.split(' ').filter(Boolean)
  await runGit(root, parent ? ['reset', '--soft', parent] : ['update-ref', '-d', 'HEAD'])
  if (merged.length) {
    await writeFile(join(gitDir, 'MERGE_MSG'), message.join('\n'))
    // Without `no-ff`, git would drop a parent that is an ancestor of another parent.
    await writeFile(join(gitDir, 'MERGE_MODE'), 'no-ff')
    await writeFile(join(gitDir, 'MERGE_HEAD'), merged.map(commit => `${commit}\n`).join(''))
  }
  return await readAgain(cwd)
}
