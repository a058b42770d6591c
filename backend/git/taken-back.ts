import { findCommit } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

const linesOf = (text: string) => text.split('\n').filter(Boolean)
async function findUpstream(root: string, branch: string): Promise<string | null> {
  const name = ['rev-parse', '--symbolic-full-name', `${branch}@{upstream}`]
  const upstream = (await runGit(root, name).catch(() => '')).trim()
  return upstream.startsWith('refs/remotes/') && (await findCommit(root, upstream)) ? upstream : null
}
/**
 * Seconds since 1970, used as `ref@{N}`. Git reads such a large number as a time, and a small one as a position in the reflog.
 */
const LONG_AGO = 100_000_000
/** Matches reflog messages of moves to a commit that existed before, and wasn't made on this branch. */
const CAME_FROM_ELSEWHERE = /^(reset|branch|clone): |^(pull|merge|fetch)\b.*: fast-forward$/i
/** Lists commits that a branch contained according to its reflog, and doesn't contain any more. */
async function listGivenUp(root: string, ref: string, had: readonly string[]): Promise<Set<string>> {
  const input = `${[...new Set(had)].join('\n')}\n^${ref}\n`
  // Ignores missing commits: the reflog may name some that git has deleted since, and a push must not fail because of them.
  return new Set(linesOf(await runGit(root, ['rev-list', '--ignore-missing', '--stdin'], { input })))
}

/**
 * Finds commits that others removed from the remote branch by force, while the local branch still contains them. A push would
 * bring them back. `tracked` is the local ref of the remote branch. By default, that is the upstream.
 */
export async function findDropped(root: string, branch: string, tracked?: string | null): Promise<string[]> {
  const upstream = tracked === undefined ? await findUpstream(root, branch) : tracked
  if (!upstream || !(await findCommit(root, upstream))) return []
  // The reflog has no line for the state before its first entry, such as that after a clone. It is asked for by a time long ago.
  const first = await findCommit(root, `${upstream}@{${LONG_AGO}}`)
  if (!first) return []
  const notes = await runGit(root, ['log', '--walk-reflogs', '--format=%H', upstream, '--'])
  const had = [...new Set([first, ...linesOf(notes)])]
  const dropped = await listGivenUp(root, upstream, had)
  if (!dropped.size) return []
  const ahead = linesOf(await runGit(root, ['rev-list', `refs/heads/${branch}`, '--not', upstream]))
  return ahead.some(sha => dropped.has(sha)) ? had.filter(sha => dropped.has(sha)) : []
}
/**
 * Returns arguments for a rebase onto the remote branch that leaves out the commits dropped there, even if they were merged with
 * newer ones here.
 */
export async function rebaseWithout(
  root: string,
  upstream: string,
  dropped: string[],
  keepsMerges: boolean,
): Promise<string[]> {
  const parents = [upstream, ...dropped].flatMap(sha => ['-p', sha])
  const past = await runGit(root, [
    'commit-tree',
    ...parents,
    '-m',
    'All that was there',
    `${upstream}^{tree}`,
  ])
  return ['rebase', '--quiet', ...(keepsMerges ? ['--rebase-merges'] : []), '--onto', upstream, past.trim()]
}

/** Commits that are at the remote only, because they were changed or undone here. */
interface TakenBack {
  /** Whether others have added commits on top, which a forced push would remove. */
  isBelowOthers: boolean
  subjects: string[]
}
/**
 * Tells if the remote branch still has commits that were amended, rebased, undone or reset here after the push: a merge would
 * bring them back. Commits that were moved to another branch before the push don't count, as they return with that branch's pull
 * request.
 */
export async function findTakenBack(
  root: string,
  branch: string,
  tracked?: string | null,
): Promise<TakenBack | null> {
  const ref = `refs/heads/${branch}`
  const upstream = tracked === undefined ? await findUpstream(root, branch) : tracked
  const there = upstream && (await findCommit(root, upstream))
  if (!there) return null
  const missing = linesOf(await runGit(root, ['rev-list', there, '--not', ref]))
  if (!missing.length) return null
  const log = ['log', '--walk-reflogs', '--date=unix', '--format=%H %gd %gs', ref, '--']
  const notes = linesOf(await runGit(root, log)).map(line => {
    const [, sha = '', since, how = ''] = /^(\w+) \S+@\{(\d+)\} ?(.*)$/.exec(line) ?? []
    return { sha, since, how }
  })
  const given = await listGivenUp(
    root,
    ref,
    notes.map(({ sha }) => sha),
  )
  const back = new Set(missing.filter(sha => given.has(sha)))
  const made = new Set(notes.flatMap(({ sha, how }) => (CAME_FROM_ELSEWHERE.test(how) ? [] : sha)))
  for (const [i, { sha }] of notes.entries()) {
    if (!back.size) return null
    const next = notes[i - 1]
    if (!next?.since || !given.has(sha)) continue
    // The remote branch's reflog may not reach back to that time, for example after a clone. Then its current state is used.
    const shared =
      (await findShared(root, sha, `${upstream}@{${next.since}}`)) ?? (await findShared(root, sha, upstream))
    if (!shared || !back.has(shared)) continue
    if (made.has(shared) || !next.how.startsWith('reset: '))
      return {
        isBelowOthers: !back.has(there),
        subjects: linesOf(await runGit(root, ['log', '--format=%s', there, '--not', ref, '--'])),
      }
    // The person undid a pull. The others' commits in it don't count as taken back: they may be pulled again, and must not be
    // overwritten on the remote.
    for (const theirs of linesOf(await runGit(root, ['rev-list', shared, '--not', ref])))
      if (!made.has(theirs)) back.delete(theirs)
  }
  return null
}
const findShared = (root: string, one: string, other: string) =>
  runGit(root, ['merge-base', one, other], { goodCodes: [1] }).then(
    text => text.trim(),
    () => null,
  )

/** At most this many commits are named in a message. */
const MAX_NAMED = 3
/** `where` is the remote and the branch, if a plain `git push` would go elsewhere. */
export function takenBackError({ isBelowOthers, subjects }: TakenBack, where = ''): GitError {
  if (isBelowOthers)
    return new GitError(
      'The remote has new commits on top of some that you changed or undid here, and a pull would bring those back. To be without them for good, pull and then revert them.',
      'takenBackBelow',
    )
  const named = subjects.slice(0, MAX_NAMED).map(subject => `“${subject}”`)
  const more = subjects.length > MAX_NAMED ? ` and ${subjects.length - MAX_NAMED} more` : ''
  // With the lease alone, git would also overwrite commits of others that Orvo has fetched since.
  const command = `git push --force-with-lease --force-if-includes${where}`
  return new GitError(
    `The remote still has commits as they were before you changed them, and a pull would bring those back: ${named.join(', ')}${more}. To replace them there, run “${command}” in a terminal.`,
    'takenBack',
  )
}
/**
 * Returns the error for a push that would bring back dropped commits. `elsewhere` is the branch's name if it isn't checked out,
 * because it has to be before it can be pulled.
 */
export const droppedError = (elsewhere: string | null = null) =>
  new GitError(
    `The remote has dropped commits that are still here, and a push would bring them back there. ${
      elsewhere
        ? `Check out ${elsewhere} and push again to choose what becomes of them.`
        : '“Pull with rebase” drops them here, too.'
    }`,
    elsewhere ? undefined : 'dropped',
  )
