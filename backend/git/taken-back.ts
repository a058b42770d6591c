import { findCommit } from './repository.ts'
import { GitError, runGit } from './run-git.ts'

const linesOf = (text: string) => text.split('\n').filter(Boolean)
async function findUpstream(root: string, branch: string, way = 'upstream'): Promise<string | null> {
  const name = ['rev-parse', '--symbolic-full-name', `${branch}@{${way}}`]
  const upstream = (await runGit(root, name).catch(() => '')).trim()
  return upstream.startsWith('refs/remotes/') && (await findCommit(root, upstream)) ? upstream : null
}
/** In seconds; a smaller number git takes for a place in the list. */
const LONG_AGO = 100_000_000
/** How git notes that a branch was moved to a commit that there was already. */
const CAME_FROM_ELSEWHERE = /^(reset|branch|clone): |^(pull|merge|fetch)\b.*: fast-forward$/i
/** What a branch has had, by its notes, and has no more. */
async function listGivenUp(root: string, ref: string, had: readonly string[]): Promise<Set<string>> {
  const input = `${[...new Set(had)].join('\n')}\n^${ref}\n`
  // The notes may name what git has tidied up since: that must keep nobody from a push.
  return new Set(linesOf(await runGit(root, ['rev-list', '--ignore-missing', '--stdin'], { input })))
}

/** For a push, which may go elsewhere than a pull comes from: to this remote, or as git itself would. */
interface Push {
  remote?: string
}
const findTheirs = async (root: string, branch: string, push?: Push) =>
  push?.remote ? `refs/remotes/${push.remote}/${branch}` : await findUpstream(root, branch, push && 'push')

/** What the remote's branch was until somebody took it back there; none where this one has nothing of that. */
export async function findDropped(root: string, branch: string, push?: Push): Promise<string[]> {
  const upstream = await findTheirs(root, branch, push)
  if (!upstream || !(await findCommit(root, upstream))) return []
  // What it was at first, as after a clone, stands in no line of its own.
  const first = await findCommit(root, `${upstream}@{${LONG_AGO}}`)
  if (!first) return []
  const notes = await runGit(root, ['log', '--walk-reflogs', '--format=%H', upstream, '--'])
  const had = [...new Set([first, ...linesOf(notes)])]
  const dropped = await listGivenUp(root, upstream, had)
  if (!dropped.size) return []
  const ahead = linesOf(await runGit(root, ['rev-list', `refs/heads/${branch}`, '--not', upstream]))
  return ahead.some(sha => dropped.has(sha)) ? had.filter(sha => dropped.has(sha)) : []
}
/** A rebase onto the remote's branch that leaves out what was dropped there, also where that was merged with its successor. */
export async function rebaseWithout(root: string, upstream: string, dropped: string[]): Promise<string[]> {
  const parents = [upstream, ...dropped].flatMap(sha => ['-p', sha])
  const past = await runGit(root, [
    'commit-tree',
    ...parents,
    '-m',
    'All that was there',
    `${upstream}^{tree}`,
  ])
  return ['rebase', '--quiet', '--onto', upstream, past.trim()]
}

/**
 * Whether the remote's branch still has commits that this one gave up after they were there: amended, rebased, undone or reset. A
 * merge would bring them back. One that was moved to another branch before it was pushed, and comes by a pull request, is none.
 */
export async function findTakenBack(
  root: string,
  branch: string,
  push?: Push,
): Promise<'all' | 'below others' | null> {
  const ref = `refs/heads/${branch}`
  const upstream = await findTheirs(root, branch, push)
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
    // Without a note of its own, as after a clone, it was never anything else.
    const shared =
      (await findShared(root, sha, `${upstream}@{${next.since}}`)) ?? (await findShared(root, sha, upstream))
    if (!shared || !back.has(shared)) continue
    if (made.has(shared) || !next.how.startsWith('reset: ')) return back.has(there) ? 'all' : 'below others'
    // A pull was undone. What others made may come again, and must not be replaced there.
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

export const takenBackError = (kind: 'all' | 'below others', which = '') =>
  new GitError(
    kind === 'all'
      ? `The remote still has the commits as they were before you changed them, and a pull would bring those back. To replace them there, run “git push --force-with-lease${which}” in a terminal.`
      : 'The remote has new commits on top of some that you changed or undid here, and a pull would bring those back. To be without them for good, pull and then revert them.',
    kind === 'all' ? 'takenBack' : 'takenBackBelow',
  )
/** A branch that isn't checked out can't be pulled. */
export const droppedError = (elsewhere: string | null = null) =>
  new GitError(
    `The remote has dropped commits that are still here, and a push would bring them back there. ${
      elsewhere
        ? `Check out ${elsewhere} and push again to choose what becomes of them.`
        : '“Pull with rebase” drops them here, too.'
    }`,
    elsewhere ? undefined : 'dropped',
  )
