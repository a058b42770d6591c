import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { lstat, readlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type {
  GitDiffFile,
  GitRepoSummary,
  GitStatus,
  GitWorktreeChange,
  GitWorktreeSnapshot,
} from '@shared/contract/git.ts'
import { isPathInside } from '@shared/paths.ts'
import { homeFolder } from '@system/places.ts'
import { openPlainFile, readPlainFile } from '../../read-plain-file.ts'
import { findLfsFiles, WITHOUT_LFS } from '../reads/attributes.ts'
import { LIST_FILES, parseDiffFiles } from '../reads/diff-files.ts'
import { readOperation } from '../operation.ts'
import { findPullPush } from '../push-target.ts'
import { type Status, type StatusEntry, parseStatus } from '../reads/parse-status.ts'
import { type Repository, findRepository, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { findCheckout } from '../trust.ts'
import { readNoted } from './noted-files.ts'

/** Limits for reading changed files. Without them, a folder full of data would delay the status. */
const MAX_READ_FILES = 2000
const MAX_COUNTED_BYTES = 256 * 1024 * 1024
const PIECE = 1024 * 1024
const MAX_KEPT = 200
/** Number of files that are opened at once. */
const AT_ONCE = 32

/** Tells if a file is binary, by git's own rule: it has a NUL in its first 8,000 bytes. */
export const isBinary = (bytes: Uint8Array) => bytes.subarray(0, 8000).includes(0)

/**
 * Lists the changed files that were there before anybody worked in this checkout, and are still the same. They are no work, and have
 * to stay out of commits.
 */
export function readFirstFiles(cwd: string): Set<string> {
  const checkout = findCheckout(cwd)
  if (!checkout) return new Set()
  return readNoted({ gitDir: checkout.gitDir, root: dirname(checkout.link) }, 'firstFiles')
}

interface Setting {
  value: string
  /** Set for this repository, not for all of the person's. */
  isOwn: boolean
}
async function readSettings(root: string): Promise<Map<string, Setting>> {
  const wanted = String.raw`^(status\.showuntrackedfiles|branch\..*\.(remote|merge))$`
  const args = ['config', '--show-scope', '-z', '--get-regexp', wanted]
  // Each setting follows its scope.
  const fields = (await runGit(root, args, { goodCodes: [1] })).split('\0')
  const settings = new Map<string, Setting>()
  for (let at = 1; at < fields.length; at += 2) {
    const [name = '', value = ''] = fields[at]!.split(/\n(.*)/s)
    settings.set(name, { value, isOwn: !/^(system|global)$/.test(fields[at - 1]!) })
  }
  return settings
}
function areNewFilesHidden(root: string, settings: ReadonlyMap<string, Setting>): boolean {
  const setting = settings.get('status.showuntrackedfiles')
  const checkout = findCheckout(root)
  if (!checkout || !setting || !/^(no|false|off|0)$/i.test(setting.value)) return false
  // Git creates a linked worktree in an empty folder, so all new files there are work. It could be deleted as empty otherwise.
  if (existsSync(join(checkout.gitDir, 'commondir'))) return false
  return setting.isOwn || isPathInside(homeFolder(), dirname(checkout.link))
}
/** Tells if a repository holds the home folder, for example because `git init` was run there by mistake. */
function isAroundHome(folder: string): boolean {
  const checkout = findCheckout(folder)
  return checkout !== null && isPathInside(homeFolder(), dirname(checkout.link))
}
/**
 * Tells if a repository's new files don't belong to its work, so that nothing commits or stashes them. That is so around the home
 * folder, where they are all that the person owns, and where `status.showUntrackedFiles=no` is set for this repository alone. If it
 * is set for all, to make git faster, new files of agents would be missing in commits, so it doesn't count.
 */
export const hidesNewFiles = async (root: string): Promise<boolean> =>
  isAroundHome(root) || areNewFilesHidden(root, await readSettings(root))

export interface CheckoutStatus extends Status {
  /** The checked-out branch follows a local one, such as the branch from which it was created. */
  followsLocal: boolean
  /** The checked-out branch has an upstream, which may be in a repository that is no remote here. */
  follows: boolean
  /** See `hidesNewFiles`. */
  hidesNew: boolean
}
/**
 * Reads the state of a checkout. The folder may also be that of a project inside of it. If the repository is around the home folder,
 * new files are only listed in the given folder: the others, such as keys and photos, are none of the project's.
 */
export async function readGitStatus(
  { root }: Pick<Repository, 'root'>,
  untracked: 'all' | 'normal',
): Promise<CheckoutStatus> {
  const first = readFirstFiles(root)
  // Git would otherwise name only the folder of new files.
  const listed = first.size ? 'all' : untracked
  const settings = await readSettings(root)
  const shown = areNewFilesHidden(root, settings) ? 'no' : listed
  const read = async (newFiles: typeof shown, ...where: readonly string[]) => {
    const options = ['--porcelain=v2', '-z', '--branch', `--untracked-files=${newFiles}`, '--find-renames']
    return parseStatus(await runGit(root, ['status', ...options, ...where]))
  }
  const isOfHome = isAroundHome(root)
  const status = await read(isOfHome ? 'no' : shown)
  if (isOfHome && shown !== 'no') {
    const { entries } = await read(shown, '--', '.')
    status.entries.push(...entries.filter(({ unstagedKind }) => unstagedKind === 'untracked'))
  }
  const entries = status.entries.filter(({ path, stagedKind }) => stagedKind || !first.has(path))
  const followsLocal = settings.get(`branch.${status.branch}.remote`)?.value === '.'
  const follows = settings.has(`branch.${status.branch}.merge`)
  return { ...status, entries, followsLocal, follows, hidesNew: isOfHome || shown === 'no' }
}

/** Returns a key that changes whenever the staged text of a file does, or the committed one below it. */
export const stagedKeyOf = ({ headId, indexId }: StatusEntry): string => `${headId}:${indexId}`

async function listConflicted(root: string): Promise<string[]> {
  const listed = (await runGit(root, ['ls-files', '--unmerged', '-z'])).split('\0').filter(Boolean)
  return [...new Set(listed.map(entry => entry.slice(entry.indexOf('\t') + 1)))]
}

export async function summarize(repository: Repository, status: CheckoutStatus): Promise<GitRepoSummary> {
  const { ahead, behind, branch, headSha, entries, follows, followsLocal } = status
  // A branch that follows a local one is published nowhere, and "Sync" would publish it without a question.
  const upstream = followsLocal ? null : status.upstream
  const conflicted = entries.filter(entry => entry.conflictStatus).map(({ path }) => path)
  const operation = await readOperation(repository.gitDir, conflicted)
  // Git may have stopped at conflicts after the status was read, so the conflicts are read again.
  if (operation && !conflicted.length) operation.conflictedPaths = await listConflicted(repository.root)
  const pullRequestPush = branch && !upstream && follows ? await findPullPush(repository.root, branch) : null
  return {
    branch,
    detached: branch === null,
    headSha,
    upstream,
    ...(pullRequestPush && { pullRequestPush }),
    ahead,
    behind,
    dirty: entries.length > 0,
    stagedCount: entries.filter(entry => entry.stagedKind).length,
    unstagedCount: entries.filter(entry => entry.unstagedKind).length,
    operation,
    rootPath: repository.root,
  }
}

async function mapSome<T, R>(items: readonly T[], map: (item: T, index: number) => Promise<R>): Promise<R[]> {
  const results: R[] = []
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const index = next++
      results[index] = await map(items[index]!, index)
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  return results
}

type LineCount = Pick<GitDiffFile, 'additions' | 'binary'>
const NOTHING: LineCount = { additions: 0, binary: false }
/** Line counts of long files, by path and state, so that an unchanged file isn't read again. */
const counted = new Map<string, LineCount>()

async function countNewFile(path: string, key: string): Promise<LineCount> {
  const name = `${path}\0${key}`
  const known = counted.get(name)
  if (known) return known
  const opened = await openPlainFile(path).catch(() => null)
  if (!opened) return NOTHING
  const { file, size } = opened
  try {
    if (size === 0) return NOTHING
    const piece = Buffer.alloc(Math.min(size, PIECE))
    let additions = 0
    let last = 10
    for (let at = 0; at < Math.min(size, MAX_COUNTED_BYTES);) {
      const { bytesRead } = await file.read(piece, 0, piece.length, at)
      if (!bytesRead) break
      const bytes = piece.subarray(0, bytesRead)
      if (at === 0 && isBinary(bytes)) return { additions: 0, binary: true }
      for (let end = bytes.indexOf(10); end >= 0; end = bytes.indexOf(10, end + 1)) additions++
      last = bytes.at(-1)!
      at += bytesRead
    }
    const count = { additions: additions + (last === 10 ? 0 : 1), binary: false }
    if (size > PIECE) {
      if (counted.size >= MAX_KEPT) counted.clear()
      counted.set(name, count)
    }
    return count
  } catch {
    return NOTHING
  } finally {
    await file.close()
  }
}

const BY_CONTENT = 'content:'
/**
 * Returns a key that changes whenever the file does. With `byContent`, a file of usual size keeps its key if it is written again
 * with the same text. Commit hooks do that when they stash unstaged changes and restore them.
 */
async function readFileKey(path: string, byContent: boolean): Promise<{ key: string; isFile: boolean }> {
  const stats = await lstat(path).catch(() => null)
  if (!stats) return { key: '', isFile: false }
  const isFile = stats.isFile()
  const bytes = byContent && isFile ? await readPlainFile(path, PIECE).catch(() => null) : null
  if (bytes) {
    const digest = createHash('sha1').update(bytes).digest('base64')
    return { key: `${BY_CONTENT}${stats.mode & 0o111}:${digest}`, isFile }
  }
  const link = stats.isSymbolicLink() ? await readlink(path).catch(() => '') : ''
  return { key: `${stats.size}:${stats.mtimeMs}:${stats.ctimeMs}:${link}`, isFile }
}
/** Whether a file is still as it was when its `fileKey` was read. */
export const isStillAs = async (path: string, fileKey: string): Promise<boolean> =>
  (await readFileKey(path, fileKey.startsWith(BY_CONTENT))).key === fileKey

/**
 * Returns a text that changes whenever the list of changes or one of the changed files does. Git's status alone stays the same when
 * a changed file is changed again.
 */
export async function readWorktreeKey(root: string): Promise<string> {
  const status = await readGitStatus({ root }, 'all')
  const files = await mapSome(status.entries, ({ path }) => readFileKey(join(root, path), false))
  return JSON.stringify([status, files])
}

/** Lists the changes of the checkout that contains a folder, with their numbers of lines. Null outside of a repository. */
export async function readWorktree({ cwd }: { cwd: string }): Promise<GitWorktreeSnapshot | null> {
  const repository = await findRepository(cwd)
  if (!repository) return null
  const { root } = repository
  const status = await readGitStatus({ root: cwd }, 'all')
  const isKnown = ({ unstagedKind }: StatusEntry) => unstagedKind !== null && unstagedKind !== 'untracked'
  const [stagedOutput, unstagedOutput] = await Promise.all([
    status.entries.some(({ stagedKind }) => stagedKind)
      ? runGit(cwd, ['diff', '--cached', ...LIST_FILES, ...WITHOUT_LFS])
      : '',
    status.entries.some(isKnown) ? runGit(cwd, ['diff', ...LIST_FILES, ...WITHOUT_LFS]) : '',
  ])
  const byPath = (output: string) => new Map(parseDiffFiles(output).map(file => [file.path, file]))
  const [stagedFiles, unstagedFiles] = [byPath(stagedOutput), byPath(unstagedOutput)]

  const files = new Map(
    await mapSome(status.entries, async ({ path }, index) => {
      return [path, await readFileKey(join(root, path), index < MAX_READ_FILES)] as const
    }),
  )
  // Git LFS stores what it is asked to compare, so the lines of its files aren't counted.
  const uncounted = status.entries.filter(
    ({ path, stagedKind, unstagedKind }) =>
      (stagedKind && !stagedFiles.has(path)) ||
      (unstagedKind && unstagedKind !== 'untracked' && !unstagedFiles.has(path)),
  )
  const ofLfs = await findLfsFiles(
    root,
    uncounted.map(({ path }) => path),
  )
  const describe = (entry: StatusEntry, file: Partial<GitDiffFile> | undefined, contentKey: string) => ({
    path: entry.path,
    previousPath: entry.previousPath,
    stagedKind: entry.stagedKind,
    unstagedKind: entry.unstagedKind,
    conflictStatus: entry.conflictStatus,
    additions: file?.additions ?? 0,
    deletions: file?.deletions ?? 0,
    binary: file?.binary ?? ofLfs.has(entry.path),
    contentKey,
    fileKey: files.get(entry.path)!.key,
  })
  const staged = status.entries
    .filter(entry => entry.stagedKind)
    .map(entry => describe(entry, stagedFiles.get(entry.path), stagedKeyOf(entry)))

  let looked = 0
  const unstaged = await mapSome(
    status.entries.filter(entry => entry.unstagedKind),
    async (entry): Promise<GitWorktreeChange> => {
      const { key, isFile } = files.get(entry.path)!
      const isCounted = entry.unstagedKind === 'untracked' && isFile && looked++ < MAX_READ_FILES
      const file = isCounted ? await countNewFile(join(root, entry.path), key) : unstagedFiles.get(entry.path)
      const change = describe(entry, file, `${entry.indexId}:${key}`)
      // The file's former path belongs to its staged change. It is only shown here if the move itself isn't staged.
      return entry.unstagedKind === 'renamed' ? change : { ...change, previousPath: null }
    },
  )
  return { staged, unstaged, summary: await summarize(repository, status) }
}

/**
 * Lists all files of a checkout that differ from a commit, with what isn't committed. Nothing is written for that, and of large new
 * files only the lines are counted.
 */
export async function readFilesSince(path: string, commit: string): Promise<GitDiffFile[]> {
  const { root } = await requireRepository(path)
  const [{ entries }, output] = await Promise.all([
    readGitStatus({ root }, 'all'),
    runGit(root, ['diff', ...LIST_FILES, commit, '--']),
  ])
  const added = await mapSome(
    entries.filter(({ unstagedKind }) => unstagedKind === 'untracked'),
    async (entry, index): Promise<GitDiffFile> => {
      const file = join(root, entry.path)
      const { isFile, key } = await readFileKey(file, false)
      const count = isFile && index < MAX_READ_FILES ? await countNewFile(file, key) : NOTHING
      return { path: entry.path, previousPath: null, kind: 'added', deletions: 0, ...count }
    },
  )
  const first = readFirstFiles(root)
  const known = parseDiffFiles(output).filter(file => !first.has(file.path))
  const files = new Map([...known, ...added].map(file => [file.path, file]))
  return [...files.values()].toSorted((one, other) => (one.path < other.path ? -1 : 1))
}

/** Returns the branch and the state of the checkout that contains a folder. Null outside of a repository. */
export async function readStatus({ cwd }: { cwd: string }): Promise<GitStatus | null> {
  const repository = await findRepository(cwd)
  if (!repository) return null
  const { branch, headSha, ahead, behind, entries } = await readGitStatus(repository, 'normal')
  return {
    branch: branch ?? headSha?.slice(0, 8) ?? '',
    dirty: entries.length > 0,
    ahead,
    behind,
    rootPath: repository.root,
  }
}
