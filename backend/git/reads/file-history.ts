import type { GitFileHistory, GitFileHistoryEntry } from '@shared/contract/git.ts'
import { COMMIT_FIELDS, COMMIT_MARK, LOG_OPTIONS, parseCommit, withoutRefs } from '../commits.ts'
import { changeKind } from './parse-status.ts'
import { findCommit, requireCommit, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'

const PAGE = 50

/** Parses the output of `git log --name-status -z` for a single path. */
function parseFileLog(output: string): GitFileHistoryEntry[] {
  const items = output.split('\0')
  const entries: GitFileHistoryEntry[] = []
  for (let i = 0; i < items.length; i++) {
    if (!items[i]!.startsWith(COMMIT_MARK)) continue
    const commit = withoutRefs(parseCommit(items.slice(i, i + COMMIT_FIELDS)))
    i += COMMIT_FIELDS
    // The kind of change (such as M or A) follows after a line break. A merge that didn't change the file has none.
    while (items[i] === '') i++
    // For a merge that differs from both parents, git writes one letter for each parent.
    const letter = /^\n?([A-Z]+\d*)$/.exec(items[i] ?? '')?.[1]
    if (!letter) {
      i--
      continue
    }
    const previousPath = /^[RC]\d+$/.test(letter) ? items[++i]! : null
    entries.push({ ...commit, changeKind: changeKind(letter), path: items[++i]!, previousPath })
  }
  return entries
}

/** Parses the cursor of a page. It names the last commit of the previous page, and the file's name in that commit. */
function readCursor(cursor: string): { sha: string; path: string } {
  const { sha, path } = JSON.parse(cursor) as Record<string, unknown>
  if (typeof sha !== 'string' || typeof path !== 'string') throw new GitError('This page is no longer known.')
  return { sha, path }
}

/**
 * Reads the merges that changed a file. `git log --follow` leaves out merges, even those that resolved a conflict in the file.
 */
async function readMerges(
  root: string,
  { path, range }: { path: string; range: readonly string[] },
): Promise<GitFileHistoryEntry[]> {
  const options = ['--merges', '-c', '--name-status', `--max-count=${PAGE}`]
  const args = ['--literal-pathspecs', 'log', ...LOG_OPTIONS, ...options, ...range, '--', path]
  return parseFileLog(await runGit(root, args))
}
function insertByTime(
  entries: readonly GitFileHistoryEntry[],
  merges: readonly GitFileHistoryEntry[],
): GitFileHistoryEntry[] {
  const all = [...entries]
  for (const merge of merges.toReversed()) {
    const at = all.findIndex(entry => Date.parse(entry.committedAt) <= Date.parse(merge.committedAt))
    all.splice(at < 0 ? all.length : at, 0, merge)
  }
  return all
}

export interface ReadFileHistory {
  cwd: string
  path: string
  cursor: string | null
}
export async function readFileHistory({ cwd, path, cursor }: ReadFileHistory): Promise<GitFileHistory> {
  const { root } = await requireRepository(cwd)
  const from = cursor ? readCursor(cursor) : { sha: 'HEAD', path }
  const start = cursor ? await requireCommit(root, from.sha) : await findCommit(root, from.sha)
  if (!start) return { entries: [], nextCursor: null, hasMore: false }
  const options = ['--follow', '--find-renames', '--name-status', `--max-count=${PAGE + 2}`]
  // `--literal-pathspecs` is needed, because `--follow` accepts exactly one path and no pattern.
  const args = ['--literal-pathspecs', 'log', ...LOG_OPTIONS, ...options, start, '--', from.path]
  const found = parseFileLog(await runGit(root, args)).slice(cursor ? 1 : 0)
  const entries = found.slice(0, PAGE)
  const last = entries.at(-1)
  const hasMore = found.length > PAGE
  const range = hasMore ? [start, `^${last!.sha}`] : [start]
  const merges = await readMerges(root, { path: from.path, range })
  return {
    entries: insertByTime(entries, merges),
    nextCursor: hasMore ? JSON.stringify({ sha: last!.sha, path: last!.path }) : null,
    hasMore,
  }
}
