import type { GitCommitDiff, GitCommitStats, GitDiffFile, GitRefDiff } from '@shared/contract/git.ts'
import { readLog, withoutRefs } from './commits.ts'
import { LIST_FILES, parseDiffFiles, sumStats } from './diff-files.ts'
import { findCommit, requireCommit } from './repository.ts'
import { runGit } from './run-git.ts'

const listFiles = async (cwd: string, from: string, to: string): Promise<GitDiffFile[]> =>
  parseDiffFiles(await runGit(cwd, ['diff', ...LIST_FILES, from, to, '--']))

/** What a commit is compared with: its first parent, or for the first commit the tree without a file. */
export async function findParent(cwd: string, commit: string): Promise<string> {
  const parent = await findCommit(cwd, `${commit}^1`)
  return parent ?? (await runGit(cwd, ['hash-object', '-t', 'tree', '--stdin'])).trim()
}

interface OneCommit {
  cwd: string
  sha: string
}
export async function readCommitDiff({ cwd, sha }: OneCommit): Promise<GitCommitDiff> {
  const id = await requireCommit(cwd, sha)
  const files = async () => await listFiles(cwd, await findParent(cwd, id), id)
  const [[commit], changed] = await Promise.all([readLog(cwd, [id], 1), files()])
  return { commit: withoutRefs(commit!), files: changed }
}

export async function readCommitStats({ cwd, sha }: OneCommit): Promise<GitCommitStats> {
  const id = await requireCommit(cwd, sha)
  return sumStats(await listFiles(cwd, await findParent(cwd, id), id))
}

export interface ReadRefDiff {
  cwd: string
  base: string
  head: string
  mergeBase: boolean
}
/** The files that differ between two refs; null when one of them doesn't exist. */
export async function readRefDiff({ cwd, base, head, mergeBase }: ReadRefDiff): Promise<GitRefDiff | null> {
  const [baseSha, headSha] = await Promise.all([findCommit(cwd, base), findCommit(cwd, head)])
  if (!baseSha || !headSha) return null
  const common = mergeBase && (await runGit(cwd, ['merge-base', baseSha, headSha], { goodCodes: [1] })).trim()
  const mergeBaseSha = common || null
  return { files: await listFiles(cwd, mergeBaseSha ?? baseSha, headSha), baseSha, headSha, mergeBaseSha }
}
