import { lstat, open, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  GitDiffFile,
  GitRepoSummary,
  GitStatus,
  GitWorktreeChange,
  GitWorktreeSnapshot,
} from '@shared/contract/git.ts'
import { LIST_FILES, parseDiffFiles } from '../reads/diff-files.ts'
import { readOperation } from '../operation.ts'
import { type Status, type StatusEntry, parseStatus } from '../reads/parse-status.ts'
import { type Repository, findRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'

/** Lines of new files are counted in this many files of this size: a folder full of data must not hold us up. */
const MAX_COUNTED_FILES = 2000
const MAX_COUNTED_BYTES = 2 * 1024 * 1024
/** As many files are opened at once. */
const AT_ONCE = 32

/** Git takes a file with a NUL in its first 8,000 bytes for binary. */
export const isBinary = (bytes: Uint8Array) => bytes.subarray(0, 8000).includes(0)

export async function readGitStatus(
  { root }: Pick<Repository, 'root'>,
  untracked: 'all' | 'normal',
): Promise<Status> {
  const args = ['status', '--porcelain=v2', '-z', '--branch', `--untracked-files=${untracked}`]
  return parseStatus(await runGit(root, [...args, '--find-renames']))
}

export async function summarize(repository: Repository, status: Status): Promise<GitRepoSummary> {
  const { branch, upstream, ahead, behind, headSha, entries } = status
  const conflicted = entries.filter(entry => entry.conflictStatus).map(({ path }) => path)
  return {
    branch,
    detached: branch === null,
    headSha,
    upstream,
    ahead,
    behind,
    dirty: entries.length > 0,
    stagedCount: entries.filter(entry => entry.stagedKind).length,
    unstagedCount: entries.filter(entry => entry.unstagedKind).length,
    operation: await readOperation(repository.gitDir, conflicted),
    rootPath: repository.root,
  }
}

async function mapSome<T, R>(items: readonly T[], map: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = []
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const index = next++
      results[index] = await map(items[index]!)
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  return results
}

async function countNewFile(path: string): Promise<Pick<GitDiffFile, 'additions' | 'binary'>> {
  const file = await open(path).catch(() => null)
  if (!file) return { additions: 0, binary: false }
  try {
    const { size } = await file.stat()
    if (size > MAX_COUNTED_BYTES) {
      const { buffer } = await file.read(Buffer.alloc(8000), 0, 8000, 0)
      return { additions: 0, binary: isBinary(buffer) }
    }
    const bytes = await file.readFile()
    if (isBinary(bytes)) return { additions: 0, binary: true }
    let additions = bytes.length && bytes.at(-1) !== 10 ? 1 : 0
    for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) additions++
    return { additions, binary: false }
  } catch {
    return { additions: 0, binary: false }
  } finally {
    await file.close()
  }
}

/** What changes whenever the file on the disk does. */
async function readFileKey(path: string): Promise<{ key: string; isFile: boolean }> {
  const stats = await lstat(path).catch(() => null)
  if (!stats) return { key: '', isFile: false }
  const link = stats.isSymbolicLink() ? await readlink(path).catch(() => '') : ''
  return { key: `${stats.size}:${stats.mtimeMs}:${stats.ctimeMs}:${link}`, isFile: stats.isFile() }
}

/** The changes of the checkout around a folder, with their numbers of lines; null outside of a repository. */
export async function readWorktree({ cwd }: { cwd: string }): Promise<GitWorktreeSnapshot | null> {
  // Begun before it is known where they are read: the paths are those from the root in any case.
  const reads = Promise.all([
    readGitStatus({ root: cwd }, 'all'),
    runGit(cwd, ['diff', '--cached', ...LIST_FILES]),
    runGit(cwd, ['diff', ...LIST_FILES]),
  ])
  reads.catch(() => {})
  const repository = await findRepository(cwd)
  if (!repository) return null
  const { root } = repository
  const [status, stagedOutput, unstagedOutput] = await reads
  const byPath = (output: string) => new Map(parseDiffFiles(output).map(file => [file.path, file]))
  const [stagedFiles, unstagedFiles] = [byPath(stagedOutput), byPath(unstagedOutput)]

  const describe = (entry: StatusEntry, file: Partial<GitDiffFile> | undefined, contentKey: string) => ({
    path: entry.path,
    previousPath: entry.previousPath,
    stagedKind: entry.stagedKind,
    unstagedKind: entry.unstagedKind,
    conflictStatus: entry.conflictStatus,
    additions: file?.additions ?? 0,
    deletions: file?.deletions ?? 0,
    binary: file?.binary ?? false,
    contentKey,
  })
  const staged = status.entries
    .filter(entry => entry.stagedKind)
    .map(entry => describe(entry, stagedFiles.get(entry.path), `${entry.headId}:${entry.indexId}`))

  let counted = 0
  const unstaged = await mapSome(
    status.entries.filter(entry => entry.unstagedKind),
    async (entry): Promise<GitWorktreeChange> => {
      const path = join(root, entry.path)
      const { key, isFile } = await readFileKey(path)
      const isCounted = entry.unstagedKind === 'untracked' && isFile && counted++ < MAX_COUNTED_FILES
      const file = isCounted ? await countNewFile(path) : unstagedFiles.get(entry.path)
      const change = describe(entry, file, `${entry.indexId}:${key}`)
      // A staged move is no part of what changed since.
      return entry.unstagedKind === 'renamed' ? change : { ...change, previousPath: null }
    },
  )
  return { staged, unstaged, summary: await summarize(repository, status) }
}

/** Where the checkout around a folder stands; null outside of one. */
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
