import type { GitFileHistory, GitFileHistoryEntry } from '@shared/contract/git.ts'
import { COMMIT_FIELDS, COMMIT_MARK, LOG_OPTIONS, parseCommit, withoutRefs } from '../commits.ts'
import { changeKind } from './parse-status.ts'
import { findCommit, requireCommit, requireRepository } from '../repository.ts'
import { GitError, runGit } from '../run-git.ts'

const PAGE = 50

/** Reads a log with `--name-status -z` of one path. */
export function parseFileLog(output: string): GitFileHistoryEntry[] {
  const items = output.split('\0')
  const entries: GitFileHistoryEntry[] = []
  for (let i = 0; i < items.length; i++) {
    if (!items[i]!.startsWith(COMMIT_MARK)) continue
    const commit = withoutRefs(parseCommit(items.slice(i, i + COMMIT_FIELDS)))
    i += COMMIT_FIELDS
    // The letter stands on a line of its own; a merge that took the file as it was has none.
    while (items[i] === '') i++
    const letter = /^\n?([A-Z]\d*)$/.exec(items[i] ?? '')?.[1]
    if (!letter) {
      i--
      continue
    }
    const previousPath = /^[RC]/.test(letter) ? items[++i]! : null
    entries.push({ ...commit, changeKind: changeKind(letter), path: items[++i]!, previousPath })
  }
  return entries
}

/** A page begins at the last commit of the one before, under the name that the file had there. */
function readCursor(cursor: string): { sha: string; path: string } {
  const { sha, path } = JSON.parse(cursor) as Record<string, unknown>
  if (typeof sha !== 'string' || typeof path !== 'string') throw new GitError('This page is no longer known.')
  return { sha, path }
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
  // One path alone can be followed, and only as it is written.
  const args = ['--literal-pathspecs', 'log', ...LOG_OPTIONS, ...options, start, '--', from.path]
  const found = parseFileLog(await runGit(root, args)).slice(cursor ? 1 : 0)
  const entries = found.slice(0, PAGE)
  const last = entries.at(-1)
  const hasMore = found.length > PAGE
  return {
    entries,
    nextCursor: hasMore ? JSON.stringify({ sha: last!.sha, path: last!.path }) : null,
    hasMore,
  }
}
