import type { GitLogCommit } from '@shared/contract/git.ts'
import { runGit } from './run-git.ts'

/** Marks the start of a commit in git's output, because `git log` may print other lines between commits. */
export const COMMIT_MARK = '\x01'
const FIELDS = ['%H', '%h', '%P', '%an', '%cI', '%D', '%s', '%B']
export const COMMIT_FIELDS = FIELDS.length
/** Format for `git log -z`. Every field ends with a NUL. */
const COMMIT_FORMAT = `--format=%x01${FIELDS.join('%x00')}%x00`
export const LOG_OPTIONS = ['-z', '--no-color', '--no-show-signature', '--decorate=full', COMMIT_FORMAT]

/** Longest commit message in a list. Graphs hold hundreds of commits, so long messages are cut. */
const MAX_MESSAGE = 4000

export interface DescribedCommit extends GitLogCommit {
  /** Full names of the refs that point at the commit, without HEAD. */
  refs: string[]
}

export function parseCommit(fields: readonly string[], maxMessage = MAX_MESSAGE): DescribedCommit {
  const [sha = '', shortSha = '', parents = '', author = '', committedAt = '', names = ''] = fields
  const [subject = '', body = ''] = fields.slice(6)
  const head = /(^|, )HEAD\b/.test(names)
  const refs = names
    .split(', ')
    .map(name => name.replace(/^(HEAD -> |tag: )/, ''))
    .filter(name => name.startsWith('refs/'))
  const message = body.trimEnd().slice(0, maxMessage)
  return {
    sha: sha.replace(/^\s*\x01/, ''),
    shortSha,
    subject,
    message,
    messagePreview: subject,
    messageTooltip: message,
    author,
    committedAt,
    head,
    parents: parents.split(' ').filter(Boolean),
    tags: refs.filter(ref => ref.startsWith('refs/tags/')).map(ref => ref.slice('refs/tags/'.length)),
    refs,
  }
}

/** Parses the output of `git log` with `LOG_OPTIONS`. */
function parseLog(output: string, maxMessage?: number): DescribedCommit[] {
  const items = output.split('\0')
  const commits: DescribedCommit[] = []
  // Skips items without the mark: git puts one more NUL between two commits.
  for (let i = 0; i < items.length; i++) {
    if (!items[i]!.startsWith(COMMIT_MARK)) continue
    commits.push(parseCommit(items.slice(i, i + COMMIT_FIELDS), maxMessage))
    i += COMMIT_FIELDS - 1
  }
  return commits
}

export function withoutRefs({ refs: _, ...commit }: DescribedCommit): GitLogCommit {
  return commit
}

/** Returns the newest commits reachable from `starts` (branches or other refs). Refs that don't exist are ignored. */
export async function readLog(
  cwd: string,
  starts: readonly string[],
  limit: number,
  maxMessage?: number,
): Promise<DescribedCommit[]> {
  if (!starts.length) return []
  return parseLog(
    await runGit(cwd, ['log', ...LOG_OPTIONS, `--max-count=${limit}`, '--ignore-missing', ...starts, '--']),
    maxMessage,
  )
}

/**
 * Returns recent commits with their whole messages, because the last one's can be edited when the commit is undone or amended.
 */
export async function readRecentCommits(cwd: string, limit: number): Promise<GitLogCommit[]> {
  return (await readLog(cwd, ['HEAD'], limit, Infinity)).map(withoutRefs)
}
