import type { GitCommitSplitChunk } from '@shared/contract/commit-split.ts'
import type { GitDiffFile } from '@shared/contract/git.ts'
import { DIFF_OPTIONS, LIST_FILES, parseDiffFiles, splitPatch } from '../reads/diff-files.ts'
import { readOperation } from '../operation.ts'
import { findCommit, type Repository, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit, runGitBytes } from '../run-git.ts'
import { captureState } from '../worktrees/capture-state.ts'
import { readGitStatus } from '../worktrees/worktree-changes.ts'

/**
 * Encoding in which files are read and written. Latin-1 has one character for each byte, so text in any encoding is written back
 * unchanged.
 */
export const BYTES = 'latin1'

export interface SplitSource {
  cwd: string
  base: string
  sha: string
}
export interface SplitChanges {
  files: GitDiffFile[]
  chunks: GitCommitSplitChunk[]
}

/** Refuses to split changes during a merge or rebase, because the first commit would end it with only a part of its changes. */
export async function refuseDuringOperation({ gitDir, root }: Repository): Promise<void> {
  const { entries } = await readGitStatus({ root }, 'normal')
  if (entries.some(({ conflictStatus }) => conflictStatus)) throw new GitError('Resolve the conflicts first.')
  if (await readOperation(gitDir, []))
    throw new GitError('A merge or another operation is under way. Finish it first.')
}

export async function captureChanges({ cwd }: { cwd: string }): Promise<{ base: string; sha: string }> {
  const repository = await requireRepository(cwd)
  const { root } = repository
  const base = await findCommit(root, 'HEAD')
  if (!base) throw new GitError('There is no commit yet. Make the first one by hand.')
  await refuseDuringOperation(repository)
  const sha = await captureState(root)
  if (sha === base) throw new GitError('There are no changes to split.')
  return { base, sha }
}

const HUNK = /(?<![^\n])@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/g
const range = (start = '0', count = '1') => ({ start: Number(start), count: Number(count) })

/**
 * Returns the hunks of edited files by path. Added, deleted, moved and binary files have none, because they are committed whole.
 */
async function readHunks(root: string, { base, sha }: SplitSource): Promise<Map<string, RegExpMatchArray[]>> {
  const edited = ['--diff-filter=M', base, sha, '--']
  const files = parseDiffFiles(await runGit(root, ['diff', ...LIST_FILES, ...edited]))
  const patch = await runGitBytes(root, ['diff', ...DIFF_OPTIONS, '--patch', '--unified=0', ...edited])
  const sections = splitPatch(patch.toString(BYTES))
  return new Map(
    files.map(({ path }, i) => {
      const section = sections[i] ?? ''
      const hunks = [...section.matchAll(HUNK)]
      const head = section.slice(0, hunks[0]?.index)
      return [path, /^old mode |^index \S+ 160000$/m.test(head) ? [] : hunks]
    }),
  )
}

/** Leaves out files whose name isn't UTF-8: they would be committed under a different name. */
const isText = (path: string) => !path.includes('\uFFFD')

/** Divides all changes into chunks that can go into different commits. A chunk has the same id each time the changes are read. */
export async function readSplitChanges(source: SplitSource): Promise<SplitChanges> {
  const { root } = await requireRepository(source.cwd)
  const [list, hunksByPath, entries] = await Promise.all([
    runGit(root, ['diff', ...LIST_FILES, source.base, source.sha, '--']),
    readHunks(root, source),
    readEntries(root, source.base, source.sha),
  ])
  // Leaves out new nested repositories. Git would commit them as a mere reference, without their files.
  const isOther = ({ kind, path }: GitDiffFile) => kind === 'added' && entries.get(path)?.startsWith('160000')
  const files = parseDiffFiles(list).filter(
    file => isText(file.path) && isText(file.previousPath ?? '') && !isOther(file),
  )
  const chunks = files.flatMap((file): Omit<GitCommitSplitChunk, 'id'>[] => {
    const { additions, deletions, path, previousPath } = file
    const hunks = hunksByPath.get(path) ?? []
    if (!hunks.length) {
      const whole = { oldRange: { start: 1, count: deletions }, newRange: { start: 1, count: additions } }
      return [{ path, previousPath, kind: 'file', additions, deletions, ...whole }]
    }
    return hunks.map(([, oldStart, oldCount, newStart, newCount]) => {
      const [oldRange, newRange] = [range(oldStart, oldCount), range(newStart, newCount)]
      const counts = { additions: newRange.count, deletions: oldRange.count }
      return { path, previousPath, kind: 'hunk', ...counts, oldRange, newRange }
    })
  })
  return { files, chunks: chunks.map((chunk, i) => ({ id: `c${i + 1}`, ...chunk })) }
}

export async function readSplitPatch({
  base,
  cwd,
  paths,
  sha,
}: SplitSource & {
  /** The file's path and, if it was moved, its former path. */
  paths: string[]
}): Promise<string> {
  const { root } = await requireRepository(cwd)
  const named = paths.map(path => `:(top,literal)${path}`)
  return await runGit(root, ['diff', ...DIFF_OPTIONS, '--patch', base, sha, '--', ...named])
}

/**
 * Returns the paths that differ between two commits, each with its mode and blob id in `to`, as `git update-index` takes them.
 * Deleted paths have mode 000000.
 */
export async function readEntries(root: string, from: string, to: string): Promise<Map<string, string>> {
  const options = ['--raw', '--no-abbrev', '-z', ...DIFF_OPTIONS, '--no-renames']
  const items = (await runGit(root, ['diff', ...options, from, to, '--'])).split('\0')
  const entries = new Map<string, string>()
  for (let i = 0; i + 1 < items.length; i += 2) {
    const [, mode, , id] = items[i]!.split(' ')
    if (isText(items[i + 1]!)) entries.set(items[i + 1]!, `${mode} ${id}`)
  }
  return entries
}
