import type { GitRepoSnapshot } from '@shared/contract/git.ts'
import { runAlone } from './alone.ts'
import { switchTo } from './check-out.ts'
import { currentBranch } from './current-branch.ts'
import { publish } from './push.ts'
import { fetchFrom, findFollower, NETWORK, requireRemote } from './remote-names.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'
import { findCommit, requireCommit, requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'
import { hasArrived } from './worktrees/arrival.ts'

/** How many commits a snapshot of the repository lists when the request names no limit. */
const USUAL_LIMIT = 10
interface InFolder {
  cwd: string
}
type Answer = Promise<GitRepoSnapshot | null>
const tell = (cwd: string, limit = USUAL_LIMIT): Answer => readRepoSnapshot({ cwd, limit })

/** Removes `refs/heads/`, because requests name a branch with or without it. */
const shortName = (name: string) => name.replace(/^refs\/heads\//, '')

async function requireBranch(root: string, name: string): Promise<string> {
  const branch = shortName(name)
  if (branch.startsWith('-') || !(await findCommit(root, `refs/heads/${branch}`)))
    throw new GitError(`There is no branch ${branch}.`)
  return branch
}
async function requireNewName(root: string, name: string): Promise<string> {
  const isValid =
    !name.startsWith('-') &&
    // Git reads these two names as the commit that is checked out, so no branch may have them.
    !['@', 'HEAD'].includes(name) &&
    (await runGit(root, ['check-ref-format', `refs/heads/${name}`]).then(
      () => true,
      () => false,
    ))
  if (!isValid) throw new GitError(`“${name}” can't be the name of a branch.`)
  if (await findCommit(root, `refs/heads/${name}`)) throw new GitError(`There is a branch ${name} already.`)
  return name
}

export interface CheckoutReference extends InFolder {
  name: string
  kind: string
  limit: number
}
export async function findSwitch(root: string, name: string, kind: string): Promise<string[]> {
  if (kind === 'remote') {
    const remoteRef = name.startsWith('refs/') ? name : `refs/remotes/${name}`
    await requireCommit(root, remoteRef)
    const local = await findFollower(root, remoteRef)
    return local.isNew ? ['--no-track', '--create', local.name, remoteRef] : [local.name]
  }
  if (kind === 'tag')
    return ['--detach', await requireCommit(root, name.startsWith('refs/') ? name : `refs/tags/${name}`)]
  return kind === 'commit' ? ['--detach', await requireCommit(root, name)] : [await requireBranch(root, name)]
}
export async function checkoutReference({ cwd, name, kind, limit }: CheckoutReference): Answer {
  const { root } = await requireRepository(cwd)
  const args = await findSwitch(root, name, kind)
  await switchTo(root, ...args)
  const [, , branch, upstream] = args
  // Not done by `git switch`, which would fail after it has changed the files if the remote isn't configured for this branch.
  if (branch) await runGit(root, ['branch', `--set-upstream-to=${upstream}`, branch]).catch(() => {})
  return await tell(cwd, limit)
}
export async function checkoutCommit({ cwd, sha }: InFolder & { sha: string }): Promise<null> {
  const { root } = await requireRepository(cwd)
  await switchTo(root, '--detach', await requireCommit(root, sha))
  return null
}

export interface CreateBranch extends InFolder {
  name: string
  startPoint: string | null
  checkout: boolean
  limit?: number
}
export async function createBranch({ cwd, name, startPoint, checkout, limit }: CreateBranch): Answer {
  const { root } = await requireRepository(cwd)
  const branch = await requireNewName(root, name)
  const start = startPoint ? [await requireCommit(root, startPoint)] : []
  if (checkout) await runAlone(cwd, () => switchTo(root, '--create', branch, ...start))
  else await runGit(root, ['branch', '--no-track', '--', branch, ...start])
  return await tell(cwd, limit)
}
export async function renameBranch({
  cwd,
  oldName,
  newName,
}: InFolder & { oldName: string; newName: string }): Answer {
  const { root } = await requireRepository(cwd)
  const branch = await requireBranch(root, oldName)
  await runGit(root, ['branch', '--move', '--', branch, await requireNewName(root, newName)])
  return await tell(cwd)
}
export async function publishBranch({ cwd, name }: InFolder & { name: string }): Answer {
  const { root } = await requireRepository(cwd)
  await publish(root, await requireBranch(root, name))
  return await tell(cwd)
}

export interface DeletedBranch {
  status: 'deleted' | 'notMerged'
  message: string
  /**
   * The branch's last commit when its commits were listed. The page sends it back with `force`, so that newer commits aren't
   * deleted unseen.
   */
  sha?: string
}
const MAX_TOLD = 8
/**
 * Lists the commits that would be lost with the branch, because no other branch and no tag contains them. Null when there are
 * none.
 */
async function describeOwnCommits(root: string, branch: string): Promise<string | null> {
  const others = ['--not', `--exclude=${branch}`, '--branches', '--remotes', '--tags', 'HEAD']
  return await tellCommits(root, [`refs/heads/${branch}`, ...others], `on no branch but ${branch}`)
}
async function tellCommits(root: string, which: readonly string[], where: string): Promise<string | null> {
  const commits = (await runGit(root, ['log', '--format=%h %s', ...which, '--'])).split('\n').filter(Boolean)
  const { length } = commits
  if (!length) return null
  const head = `${length === 1 ? 'One commit is' : `${length} commits are`} ${where}:`
  const more = length > MAX_TOLD ? [`and ${length - MAX_TOLD} more`] : []
  return [head, ...commits.slice(0, MAX_TOLD), ...more].join('\n')
}

/**
 * Lists the commits that would be lost when HEAD moves on, because HEAD is detached and no branch contains them. Null when there
 * are none.
 */
export async function describeDetachedCommits({ cwd }: InFolder): Promise<string | null> {
  const { root } = await requireRepository(cwd)
  if (await currentBranch(root)) return null
  return await tellCommits(root, ['HEAD', '--not', '--branches', '--remotes', '--tags'], 'on no branch')
}

/**
 * Deletes a branch. If its commits are neither on another branch nor merged into the one that is checked out, it is deleted only
 * with `force`.
 */
export async function deleteBranch(
  request: InFolder & { name: string; force: boolean; sha?: string },
): Promise<DeletedBranch> {
  const { root } = await requireRepository(request.cwd)
  const name = await requireBranch(root, request.name)
  const sha = await requireCommit(root, `refs/heads/${name}`)
  const isForced = request.force && (!request.sha || request.sha === sha)
  try {
    await runGit(root, ['branch', isForced ? '-D' : '-d', '--', name])
    return { status: 'deleted', message: '' }
  } catch (error) {
    const { message } = error as GitError
    if (!/not fully merged/.test(message)) throw error
    const branch = `refs/heads/${name}`
    const others = [`--exclude=${name}`, '--branches', 'HEAD']
    const isOnlyHere = (await runGit(root, ['rev-list', '-1', branch, '--not', ...others])).trim() !== ''
    // After a squash merge, the target branch has the changes, but not the commits themselves.
    if (isOnlyHere && !(await hasArrived({ cwd: root, head: sha, target: null })))
      return { status: 'notMerged', message: (await describeOwnCommits(root, name)) ?? message, sha }
    // `branch -d` refused, because it looks for the commits themselves, and only in the upstream. Nothing is lost.
    await runGit(root, ['update-ref', '-d', branch, sha])
    await runGit(root, ['config', '--remove-section', `branch.${name}`]).catch(() => {})
    return { status: 'deleted', message: '' }
  }
}
export async function deleteRemoteBranch(
  request: InFolder & { remote: string; name: string; sha?: string },
): Promise<null> {
  const { root } = await requireRepository(request.cwd)
  const remote = await requireRemote(root, request.remote)
  const branch = request.name.replace(/^refs\/(heads|remotes)\//, '')
  const name = branch.startsWith(`${remote}/`) ? branch.slice(remote.length + 1) : branch
  const ref = `refs/heads/${name}`
  const lease = request.sha ? [`--force-with-lease=${ref}:${await requireCommit(root, request.sha)}`] : []
  try {
    await runGit(root, ['push', '--quiet', ...lease, remote, '--delete', ref], NETWORK)
  } catch (error) {
    if (!/stale info/.test((error as GitError).output)) throw error
    // Somebody pushed to the branch. Fetches the new commits, so that the person sees them before deciding again.
    await fetchFrom(root, remote)
    if (await findCommit(root, `refs/remotes/${remote}/${name}`))
      throw new GitError(`Somebody has pushed to ${name} since. Look at it again before you delete it.`)
  }
  return null
}
