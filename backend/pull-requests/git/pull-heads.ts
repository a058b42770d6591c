import type { GitRefDiff } from '@shared/contract/git.ts'
import type { PullRequestCommit } from '@shared/pull-requests/records.ts'
import { readLog } from '../../git/commits.ts'
import { DIFF_OPTIONS, splitHunks, splitPatch } from '../../git/reads/diff-files.ts'
import { readRefDiff } from '../../git/reads/diffs.ts'
import { isShallow } from '../../git/branch-of-folder.ts'
import { currentBranch } from '../../git/current-branch.ts'
import { findCommit, findRepository, requireRepository } from '../../git/repository.ts'
import { findSshHost } from '../../git/remote-address.ts'
import { GitError } from '../../git/git-error.ts'
import { runFetch } from '../../git/remote-names.ts'
import { runGit } from '../../git/run-git.ts'
import { pullRefHere } from '../../git/worktrees/worktrees.ts'
import { type GitLogin, runAtForge } from '../../git/remote-logins.ts'

export interface RepositoryRemotes {
  root: string
  /** `pushUrl` differs from `url` where the person fetches from the original and pushes to a fork. */
  remotes: { name: string; url: string; pushUrl: string }[]
  /** For each address over SSH, the computer to which it leads. */
  sshHosts: Record<string, string | null>
  /** The checked-out branch. Null when HEAD is detached. */
  branch: string | null
}

/** Reads the remotes of a folder's repository. Null outside of a repository. */
export async function readForgeRemotes({ cwd }: { cwd: string }): Promise<RepositoryRemotes | null> {
  const repository = await findRepository(cwd)
  if (!repository) return null
  const { root } = repository
  const [output, branch] = await Promise.all([runGit(root, ['remote', '-v']), currentBranch(root)])
  const addresses = [...output.matchAll(/^(\S+)\t(.+) \((fetch|push)\)/gm)]
  const remotes = addresses.flatMap(([, name, url, way]) => {
    const pushUrl = addresses.find(([, other, , way]) => other === name && way === 'push')?.[2]
    return way === 'fetch' ? { name: name!, url: url!, pushUrl: pushUrl ?? url! } : []
  })
  const urls = [...new Set(remotes.flatMap(({ url, pushUrl }) => [url, pushUrl]))]
  const hosts = await Promise.all(urls.map(async url => [url, await findSshHost(url)] as const))
  return { root, remotes, branch, sshHosts: Object.fromEntries(hosts) }
}

export interface PullHead {
  /** Name under which the fetch can be stopped. */
  place: string
  cwd: string
  number: number
  headSha: string
  /** The target branch's last commit. Null if the forge doesn't give it. */
  baseSha: string | null
  baseRef: string
  remote: string
  /** Ref on the remote for the pull request's last commit. Null if only the fork has that commit. */
  pullRef: string | null
  /**
   * The forge's ref for the merge result. The pull request's commits can be reached from it, even after its branch was deleted.
   */
  mergeRef: string | null
  headUrl: string | null
  headRef: string
  /** The repository's web address. There, git can use the account's token. */
  webUrl: string
  login: GitLogin | null
}
const baseRefHere = (number: number) => `refs/orvo/base/${number}`

/** Fetches refs from a remote or an address, with the person's own login or the account's token. */
async function fetchRefs(
  cwd: string,
  from: string,
  refs: readonly string[],
  login: GitLogin | null,
): Promise<void> {
  // Git may tidy up the repository after a fetch, which would take long. That can wait until the person fetches themselves.
  const options = ['--no-tags', '--no-recurse-submodules', '--no-auto-maintenance']
  const run = (command: readonly string[]) => runAtForge(cwd, command, login)
  await runFetch(cwd, [...options, '--', from, ...refs], undefined, run)
}

/**
 * Error for a clone that has only its latest commits (`--depth`). With any branch that began before these, git would fetch the whole
 * history, which may be gigabytes and stays in the person's clone. So only the person begins that.
 */
const cutOffError = () =>
  new GitError(
    'This clone has only its latest commits (git clone --depth). The pull request may need all earlier ones, and in a large repository it takes long to fetch them.',
    'cutOff',
  )

/** Fetches the last commit of a pull request in advance, while the forge is still being asked about it. */
export async function fetchPullRef({
  cwd,
  number,
  remote,
  pullRef,
  login,
}: Pick<PullHead, 'place' | 'cwd' | 'number' | 'remote' | 'login'> & { pullRef: string }): Promise<null> {
  if (!isShallow(cwd)) await fetchRefs(cwd, remote, [`+${pullRef}:${pullRefHere(number)}`], login)
  return null
}

/**
 * Fetches the commits of a pull request that are missing here. Returns the ids of its last commit, and of the target branch's.
 */
export async function fetchPull(pull: PullHead): Promise<{ headSha: string; baseSha: string }> {
  const { baseRef, baseSha: base, cwd, headSha: head, number, remote } = pull
  const find = () => Promise.all([head, base ?? ''].map(sha => findCommit(cwd, sha)))
  let [headSha, baseSha] = await find()
  if (!headSha || !baseSha) {
    if (isShallow(cwd)) {
      // From branches that were fetched before, git brings only the new commits.
      headSha ??= await findCommit(cwd, pullRefHere(number))
      baseSha ??= await findCommit(cwd, `refs/remotes/${remote}/${baseRef}`)
      if (!headSha || !baseSha) throw cutOffError()
    }
    await fetchMissing(pull)
    ;[headSha, baseSha] = await find()
    headSha ??= await findCommit(cwd, pullRefHere(number))
    baseSha ??= (await findCommit(cwd, baseRefHere(number))) ?? headSha
  }
  if (!headSha || !baseSha) throw new Error(`The commits of pull request #${number} can't be found.`)
  // Adds a ref, so that git's garbage collection doesn't delete the commit. Nobody has to wait for that.
  runGit(cwd, ['update-ref', pullRefHere(number), headSha]).catch(() => {})
  return { headSha, baseSha }
}
async function fetchByAnyLogin(
  { cwd, login, remote, webUrl }: PullHead,
  from: string,
  refs: readonly string[],
): Promise<void> {
  try {
    await fetchRefs(cwd, from, refs, login)
  } catch (error) {
    // The person's SSH key may be locked or missing. Then the repository's web address is used, with the account's token.
    const isLocked = /publickey|Host key|read from remote/.test((error as GitError).output ?? '')
    if (!login || from !== remote || !isLocked) throw error
    await fetchRefs(cwd, webUrl, refs, login)
  }
}
async function fetchMissing(pull: PullHead): Promise<void> {
  const { baseRef, cwd, headRef, headUrl, number, pullRef, remote } = pull
  const fetch = (from: string, refs: string[]) => fetchByAnyLogin(pull, from, refs)
  const base = `+refs/heads/${baseRef}:${baseRefHere(number)}`
  const head = `:${pullRefHere(number)}`
  if (pullRef) {
    await fetch(remote, [`+${pullRef}${head}`, base]).catch(async (error: Error) => {
      // The target branch may have been deleted after the merge, so only the pull request itself is fetched.
      if (!/couldn't find remote ref refs\/heads/.test(error.message)) throw error
      await fetch(remote, [`+${pullRef}${head}`])
    })
    return
  }
  await fetch(remote, [base])
  // After the merge, the branch may be deleted. But then the target branch usually contains its commits.
  if (await findCommit(cwd, pull.headSha)) return
  await fetch(headUrl ?? remote, [`+refs/heads/${headRef}${head}`]).catch(async (error: Error) => {
    // After a squash merge, the target branch lacks these commits. Only the ref of the merge result leads to them.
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
export async function readPullDiff({ cwd, baseSha, headSha }: Range): Promise<GitRefDiff | null> {
  const diff = await readRefDiff({ cwd, base: baseSha, head: headSha, mergeBase: true })
  if (diff) requireBeginning(cwd, diff.mergeBaseSha)
  return diff
}

const MAX_COMMITS = 250
/** Lists the commits of a pull request, the oldest first. */
export async function readPullCommits({ cwd, baseSha, headSha }: Range): Promise<PullRequestCommit[]> {
  if (isShallow(cwd)) await findMergeBase(cwd, baseSha, headSha)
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

/** The parts of a file that the forge shows in its diff. */
export interface ShownFile {
  previousPath: string | null
  hunks: {
    oldStart: number
    newStart: number
    /** Marks of the lines, each "+", "-" or a blank. */
    marks: string
  }[]
}

/**
 * Throws if a clone with only its latest commits lacks the one at which a pull request began. Otherwise, all that the target branch has
 * got since would be shown as deleted by the pull request.
 */
function requireBeginning(cwd: string, mergeBase: string | null): void {
  if (!mergeBase && isShallow(cwd)) throw cutOffError()
}
/**
 * Returns the commit at which a pull request left its target branch. The old side of its diff shows the files of that commit. Throws if
 * the clone lacks it.
 */
export async function findMergeBase(cwd: string, baseSha: string, headSha: string): Promise<string> {
  const found = (await runGit(cwd, ['merge-base', baseSha, headSha], { goodCodes: [1] })).trim()
  requireBeginning(cwd, found)
  return found || baseSha
}

/** Returns the lines that the forge shows in its diff. Comments can only be written at these. */
export async function readShownLines({ cwd, baseSha, headSha }: Range): Promise<Record<string, ShownFile>> {
  const { root } = await requireRepository(cwd)
  const common = await findMergeBase(root, baseSha, headSha)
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
