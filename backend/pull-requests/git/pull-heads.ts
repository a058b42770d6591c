import type { GitRefDiff } from '@shared/contract/git.ts'
import type { PullRequestCommit } from '@shared/pull-requests/records.ts'
import { readLog } from '../../git/commits.ts'
import { DIFF_OPTIONS, splitHunks, splitPatch } from '../../git/reads/diff-files.ts'
import { readRefDiff } from '../../git/reads/diffs.ts'
import { exactPath, findCommit, findRepository, requireRepository } from '../../git/repository.ts'
import { type GitError, runGit } from '../../git/run-git.ts'
import { currentBranch } from '../../git/worktrees/worktrees.ts'
import { type GitLogin, runAtForge } from './network.ts'

export interface RepositoryRemotes {
  root: string
  remotes: { name: string; url: string }[]
  /** Null when none is checked out. */
  branch: string | null
  /** Where that branch comes from. */
  branchRemote: string | null
}
const readConfig = async (cwd: string, key: string) =>
  (await runGit(cwd, ['config', '--get', key], { goodCodes: [1] })).trim() || null

/** Null outside of a repository. */
export async function readForgeRemotes({ cwd }: { cwd: string }): Promise<RepositoryRemotes | null> {
  const repository = await findRepository(cwd)
  if (!repository) return null
  const { root } = repository
  const [output, branch] = await Promise.all([runGit(root, ['remote', '-v']), currentBranch(root)])
  const remotes = output.split('\n').flatMap(line => {
    const [, name, url] = /^(\S+)\t(.+) \(fetch\)/.exec(line) ?? []
    return name && url ? { name, url } : []
  })
  const branchRemote = branch ? await readConfig(root, `branch.${branch}.remote`) : null
  return { root, remotes, branch, branchRemote }
}

/** Where a pull request's head and base are found, and what git calls them here. */
export interface PullHead {
  /** By which it can be stopped. */
  place: string
  cwd: string
  number: number
  headSha: string
  /** The last commit of the branch that it goes to; unknown at some forges. */
  baseSha: string | null
  baseRef: string
  remote: string
  /** A ref of that remote; null when the head is only found in its own repository. */
  pullRef: string | null
  /** Where the forge keeps what a merge gives, with the head behind it. */
  mergeRef: string | null
  headUrl: string | null
  headRef: string
  /** The same repository by the address that the account's token opens. */
  webUrl: string
  login: GitLogin | null
}
export const pullRefHere = (number: number) => `refs/orvo/pull/${number}`
const baseRefHere = (number: number) => `refs/orvo/base/${number}`

const FETCH = [
  'fetch',
  '--quiet',
  '--no-tags',
  '--no-write-fetch-head',
  '--no-recurse-submodules',
  // Tidying up can wait for the person's own next fetch.
  '--no-auto-maintenance',
  '--',
]

/** Brings a head while the forge is still being asked about it. */
export async function fetchPullRef({
  cwd,
  number,
  remote,
  pullRef,
  login,
}: Pick<PullHead, 'place' | 'cwd' | 'number' | 'remote' | 'login'> & { pullRef: string }): Promise<null> {
  await runAtForge(cwd, [...FETCH, remote, `+${pullRef}:${pullRefHere(number)}`], login)
  return null
}

/** Fetches what isn't here yet, and tells the commits that were found. */
export async function fetchPull(pull: PullHead): Promise<{ headSha: string; baseSha: string }> {
  const { baseSha: base, cwd, headSha: head, number, login } = pull
  const find = () => Promise.all([head, base ?? ''].map(sha => findCommit(cwd, sha)))
  let [headSha, baseSha] = await find()
  if (!headSha || !baseSha) {
    await fetchMissing(pull, login)
    ;[headSha, baseSha] = await find()
    headSha ??= await findCommit(cwd, pullRefHere(number))
    baseSha ??= (await findCommit(cwd, baseRefHere(number))) ?? headSha
  }
  if (!headSha || !baseSha) throw new Error(`The commits of pull request #${number} can't be found.`)
  // Git tidies up what no ref holds. Nobody needs to wait for it.
  runGit(cwd, ['update-ref', pullRefHere(number), headSha]).catch(() => {})
  return { headSha, baseSha }
}
async function fetchMissing(pull: PullHead, login: GitLogin | null): Promise<void> {
  const { cwd, headRef, headUrl, number, pullRef, remote } = pull
  const fetch = async (from: string, refs: string[]) => {
    try {
      await runAtForge(cwd, [...FETCH, from, ...refs], login)
    } catch (error) {
      // The person's key may be locked, or not be on this machine.
      const isLocked = /publickey|Host key|read from remote/.test((error as GitError).output ?? '')
      if (!login || from !== remote || !isLocked) throw error
      await runAtForge(cwd, [...FETCH, pull.webUrl, ...refs], login)
    }
  }
  const base = `+refs/heads/${pull.baseRef}:${baseRefHere(number)}`
  const head = `:${pullRefHere(number)}`
  if (pullRef) {
    await fetch(remote, [`+${pullRef}${head}`, base]).catch(async (error: Error) => {
      // The branch that it went to may be gone after the merge.
      if (!/couldn't find remote ref refs\/heads/.test(error.message)) throw error
      await fetch(remote, [`+${pullRef}${head}`])
    })
    return
  }
  await fetch(remote, [base])
  // After the merge its branch may be gone, and its commits are in the base.
  if (await findCommit(cwd, pull.headSha)) return
  await fetch(headUrl ?? remote, [`+refs/heads/${headRef}${head}`]).catch(async (error: Error) => {
    // After a squash they aren't.
    if (!pull.mergeRef) throw error
    await fetch(remote, [`+${pull.mergeRef}${head}`]).catch(() => {})
    if (!(await findCommit(cwd, pull.headSha))) throw error
  })
}

interface Range {
  cwd: string
  baseSha: string
  headSha: string
}
export const readPullDiff = ({ cwd, baseSha, headSha }: Range): Promise<GitRefDiff | null> =>
  readRefDiff({ cwd, base: baseSha, head: headSha, mergeBase: true })

const MAX_COMMITS = 250
/** Oldest first, as a conversation is read. */
export async function readPullCommits({ cwd, baseSha, headSha }: Range): Promise<PullRequestCommit[]> {
  const commits = await readLog(cwd, [headSha, `^${baseSha}`], MAX_COMMITS)
  return commits.toReversed().map(commit => ({
    sha: commit.sha,
    shortSha: commit.shortSha,
    subject: commit.subject,
    messagePreview: commit.messagePreview ?? commit.subject,
    messageTooltip: commit.messageTooltip ?? commit.subject,
    author: commit.author,
    committedAt: commit.committedAt,
  }))
}

/** What a forge's diff shows of a file. */
export interface ShownFile {
  previousPath: string | null
  hunks: {
    oldStart: number
    newStart: number
    /** One sign a line: "+", "-" or a blank. */
    marks: string
  }[]
}

/** The lines of each changed file that a forge's diff shows: comments stand on no others. */
export async function readShownLines({ cwd, baseSha, headSha }: Range): Promise<Record<string, ShownFile>> {
  const { root } = await requireRepository(cwd)
  const common = (await runGit(root, ['merge-base', baseSha, headSha], { goodCodes: [1] })).trim() || baseSha
  const options = [...DIFF_OPTIONS, '--src-prefix=a/', '--dst-prefix=b/', '-U3']
  const diff = await runGit(root, ['-c', 'core.quotePath=false', 'diff', ...options, common, headSha, '--'])
  const shown: Record<string, ShownFile> = {}
  for (const part of splitPatch(diff)) {
    const before = /^--- a\/(.+?)\t?$/m.exec(part)?.[1]
    const path = /^\+\+\+ b\/(.+?)\t?$/m.exec(part)?.[1] ?? before
    if (!path) continue
    const hunks = splitHunks(part).slice(1)
    shown[path] = {
      previousPath: before && before !== path ? before : null,
      hunks: hunks.map(hunk => {
        const [, oldStart, newStart] = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(hunk)!
        const lines = hunk.split('\n').slice(1)
        const marks = lines.map(line => (/^[-+ ]/.test(line) ? line[0] : '')).join('')
        return { oldStart: Number(oldStart), newStart: Number(newStart), marks }
      }),
    }
  }
  return shown
}

export type LineMoves = Record<string, { start: number; was: number; now: number }[]>
/** What was changed in each file, or in one, from one head to a later one; null when the earlier is gone. */
export async function readLineMoves({
  cwd,
  from,
  to,
  path: only,
}: {
  cwd: string
  from: string
  to: string
  /** Renamed since, it has lost all its lines. */
  path?: string
}): Promise<LineMoves | null> {
  const [before, after] = await Promise.all([findCommit(cwd, from), findCommit(cwd, to)])
  if (!before || !after) return null
  const options = [...DIFF_OPTIONS, '--src-prefix=a/', '--dst-prefix=b/', '-U0', before, after]
  const paths = only === undefined ? [] : [exactPath(only)]
  const diff = await runGit(cwd, ['-c', 'core.quotePath=false', 'diff', ...options, '--', ...paths])
  const moves: LineMoves = {}
  for (const part of splitPatch(diff)) {
    const path = /^--- a\/(.+?)\t?$/m.exec(part)?.[1]
    if (!path) continue
    const hunks = part.matchAll(/(?<![^\n])@@ -(\d+)(?:,(\d+))? \+\d+(?:,(\d+))? @@/g)
    moves[path] = [...hunks].map(([, start, was = 1, now = 1]) => ({
      start: Number(start),
      was: Number(was),
      now: Number(now),
    }))
  }
  return moves
}
