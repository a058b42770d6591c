import { findCommit } from './repository.ts'
import { GitError, runGit } from './run-git.ts'

const linesOf = (text: string) => text.split('\n').filter(Boolean)

/**
 * Whether the remote's branch still has commits that this one gave up after they were there: amended, rebased, undone or reset. A
 * merge would bring them back. One that was moved to another branch before it was pushed, and comes by a pull request, is none.
 */
export async function findTakenBack(root: string, branch: string): Promise<'all' | 'below others' | null> {
  const ref = `refs/heads/${branch}`
  const named = await runGit(root, ['rev-parse', '--symbolic-full-name', `${branch}@{upstream}`]).catch(
    () => '',
  )
  const upstream = named.trim()
  const there = upstream.startsWith('refs/remotes/') && (await findCommit(root, upstream))
  if (!there) return null
  const missing = new Set(linesOf(await runGit(root, ['rev-list', there, '--not', ref])))
  if (!missing.size) return null
  const log = ['log', '--walk-reflogs', '--date=unix', '--format=%H %gd', ref, '--']
  const notes = linesOf(await runGit(root, log)).map(line => ({
    sha: line.slice(0, line.indexOf(' ')),
    since: /@\{(\d+)\}$/.exec(line)?.[1],
  }))
  const input = `${[...new Set(notes.map(({ sha }) => sha))].join('\n')}\n^${ref}\n`
  const given = new Set(linesOf(await runGit(root, ['rev-list', '--stdin'], { input })))
  if (![...given].some(sha => missing.has(sha))) return null
  for (const [i, { sha }] of notes.entries()) {
    const until = notes[i - 1]?.since
    if (!until || !given.has(sha)) continue
    // Without a note of its own, as after a clone, it was never anything else.
    const shared =
      (await findShared(root, sha, `${upstream}@{${until}}`)) ?? (await findShared(root, sha, upstream))
    if (shared && missing.has(shared)) return given.has(there) ? 'all' : 'below others'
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
  )
