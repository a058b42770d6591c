import type { GitCommitDiff, GitCommitStats, GitDiffFile, GitRefDiff } from '@shared/contract/git.ts'
import { readLog, withoutRefs } from '../commits.ts'
import { LIST_FILES, parseDiffFiles, sumStats } from './diff-files.ts'
import { findCommit, requireCommit } from '../repository.ts'
import { runGit } from '../run-git.ts'

const listFiles = async (cwd: string, ...sides: string[]): Promise<GitDiffFile[]> =>
  parseDiffFiles(await runGit(cwd, ['diff', ...LIST_FILES, ...sides, '--']))

/** Returns the commit's first parent. For the first commit of a repository it returns the empty tree. */
export async function findParent(cwd: string, commit: string): Promise<string> {
  const parent = await findCommit(cwd, `${commit}^1`)
  return parent ?? (await runGit(cwd, ['hash-object', '-t', 'tree', '--stdin'])).trim()
}

export const WHOLE_ID = /^[0-9a-f]{40}(?:[0-9a-f]{24})?$/

export async function withParent<T>(
  cwd: string,
  name: string,
  read: (from: string, to: string) => Promise<T>,
): Promise<T> {
  // Tries a full id without looking it up first, because the look-up would take as long as the answer itself.
  if (WHOLE_ID.test(name)) {
    const answer = await read(`${name}^1`, name).catch(() => null)
    if (answer) return answer
  }
  const id = await requireCommit(cwd, name)
  return await read(await findParent(cwd, id), id)
}

interface OneCommit {
  cwd: string
  sha: string
}
export async function readCommitDiff({ cwd, sha }: OneCommit): Promise<GitCommitDiff> {
  const readCommit = async () => {
    const known = WHOLE_ID.test(sha) ? await readLog(cwd, [sha], 1).catch(() => []) : []
    return known.length ? known : await readLog(cwd, [await requireCommit(cwd, sha)], 1)
  }
  const readFiles = withParent(cwd, sha, (from, to) => listFiles(cwd, from, to))
  const [[commit], files] = await Promise.all([readCommit(), readFiles])
  return { commit: withoutRefs(commit!), files }
}

export async function readCommitStats({ cwd, sha }: OneCommit): Promise<GitCommitStats> {
  return sumStats(await withParent(cwd, sha, (from, to) => listFiles(cwd, from, to)))
}

export interface ReadRefDiff {
  cwd: string
  base: string
  head: string
  mergeBase: boolean
}
/** Lists the files that differ between two refs. Null when one of the refs doesn't exist. */
export async function readRefDiff({ cwd, base, head, mergeBase }: ReadRefDiff): Promise<GitRefDiff | null> {
  if (WHOLE_ID.test(base) && WHOLE_ID.test(head)) {
    const answer = await compareCommits(cwd, base, head, mergeBase).catch(() => null)
    if (answer) return answer
  }
  const [baseSha, headSha] = await Promise.all([findCommit(cwd, base), findCommit(cwd, head)])
  return baseSha && headSha ? await compareCommits(cwd, baseSha, headSha, mergeBase) : null
}
async function compareCommits(
  cwd: string,
  baseSha: string,
  headSha: string,
  mergeBase: boolean,
): Promise<GitRefDiff> {
  const compare = () => listFiles(cwd, baseSha, headSha)
  if (!mergeBase) return { files: await compare(), baseSha, headSha, mergeBaseSha: null }
  // Runs both commands at the same time. Git finds the merge base twice then, but that is faster than waiting for the first.
  const [common, files] = await Promise.all([
    runGit(cwd, ['merge-base', baseSha, headSha], { goodCodes: [1] }),
    listFiles(cwd, `${baseSha}...${headSha}`).catch(() => null),
  ])
  return { files: files ?? (await compare()), baseSha, headSha, mergeBaseSha: common.trim() || null }
}

export const readPatch = ({ cwd, sides }: { cwd: string; sides: readonly string[] }): Promise<string> =>
  runGit(cwd, ['diff', '--no-ext-diff', ...sides, '--'])
