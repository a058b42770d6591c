import type { GitWorktreeMergePreview } from '@shared/contract/git.ts'
import { nameFew } from '@shared/count-text.ts'
import { type Failure, type FailureReason, reasonOf } from '@shared/errors.ts'
import { branchLabel } from '@shared/project-envs.ts'
import { workTitle } from '@shared/work-title.ts'
import { findBranchCheckout, moveBranch } from '../branch-holders.ts'
import { commitChanges, describeChangedSince, requireShown } from '../changes.ts'
import { readLog } from '../commits.ts'
import { currentBranch, requireStill } from '../current-branch.ts'
import { findInTheWay, isFastForward, type MergedTree, tryMerge } from '../merge-room.ts'
import { hasAutostash, isHeldByOperation, NAMES, readOperation } from '../operation.ts'
import { requireNothingOverwritten } from '../overwrites.ts'
import { type OwnObjects, withOwnObjects } from '../own-index.ts'
import { findCommit, requireCommit, requireRepository } from '../repository.ts'
import { beginOperation, OPTIONS } from '../undo-operation.ts'
import { GitError, reword, tellMore } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import { findArrival, hasArrived, hasContent } from './arrival.ts'
import { captureState } from './capture-state.ts'
import { findOwnBranch, readStart } from './own-branch.ts'
import { findWayAhead, leaveArrivedCommits, tryAhead } from './renew-worktree.ts'
import { listCommittable, listUnmeant } from '../submodules.ts'
import { bringSubmoduleWork, findMissingInSubmodules } from './submodule-work.ts'
import { readFilesSince, readGitStatus } from './worktree-changes.ts'
import { findBranchStart, findWorktree, type Worktree } from './worktrees.ts'

const MAX_COMMITS = 100

/** Returns the full name of the branch that was last checked out in a checkout whose HEAD is detached now. */
async function findLastBranch(root: string): Promise<string | null> {
  const notes = await runGit(root, ['log', '--walk-reflogs', '--format=%gs', 'HEAD', '--'])
  const left = [...notes.matchAll(/^checkout: moving from (\S+) to /gm)].map(([, name]) => name!)
  const name = left.find(place => !/^[0-9a-f]{40,}$/.test(place))
  return name ? `refs/heads/${name}` : null
}

/**
 * Explains why the worktree's current state has only a part of its work, for example during a rebase or on another branch. Null
 * when it has everything. Merging a part would look like success, and the worktree would be deleted with the rest.
 */
export async function findMissingWork(
  worktreePath: string,
  target: string,
  projectCwd: string,
): Promise<Failure | null> {
  const repository = await requireRepository(worktreePath)
  const { gitDir, root } = repository
  const { kind = 'merge' } = (await readOperation(gitDir, [])) ?? {}
  // An unfinished merge is no obstacle, because it is committed along with the worktree's changes. But if autostash set changes
  // aside for it, git restores them only after that commit, and they would be missing.
  if (kind !== 'merge' || (await hasAutostash(gitDir)))
    return {
      message: `The worktree has a ${NAMES[kind]} in progress. Finish or abort it there first.`,
      reason: 'unfinished',
    }
  const inSubmodules = await findMissingInSubmodules({ worktreePath: root, target, projectCwd })
  if (inSubmodules) return inSubmodules
  const current = await currentBranch(root)
  const own = (await findOwnBranch(repository)) ?? (current ? null : await findLastBranch(root))
  // The worktree's own branch is checked out, so the merge has all of its commits.
  if (current && own === `refs/heads/${current}`) return null
  const tip = own && (await findCommit(root, own))
  if (!tip || !(await runGit(root, ['rev-list', '--max-count=1', tip, '^HEAD', `^${target}`]))) return null
  // After a squash merge, the commits themselves are missing, but merging them again would change nothing.
  for (const place of [await requireCommit(root, 'HEAD'), target])
    if (await hasContent(root, place, tip)) return null
  // The whole name, because the person may need it in a terminal.
  const name = own.replace('refs/heads/', '')
  const remedy = current
    ? `Check out ${name} there and merge ${current} into it, or delete ${name} if you don't need that work.`
    : 'Check out the branch there first.'
  return {
    message: `The worktree has another ${current ? 'branch' : 'commit'} checked out than its branch ${name}, which holds more work. ${remedy}`,
  }
}

/**
 * Returns the reason to refuse a merge that would bring back commits which the person has removed from the target branch, by
 * amending, resetting or rebasing it after the worktree was created. Null if there are none. A commit also returns if only its
 * message was changed.
 */
export async function findRemovedStart(
  worktreePath: string,
  targetBranch: string,
  target: string,
): Promise<Failure | null> {
  const repository = await requireRepository(worktreePath)
  const { root } = repository
  const start = readStart(repository)
  if (start?.branch !== targetBranch) return null
  // After a rebase in the worktree, its work no longer contains the start.
  const kept = (await runGit(root, ['merge-base', start.commit, 'HEAD'], { goodCodes: [1, 128] })).trim()
  if (!kept || !(await runGit(root, ['rev-list', '--max-count=1', kept, `^${target}`]))) return null
  const [commit = ''] = (
    await runGit(root, ['log', '--max-count=1', '--format=%h “%s”', kept, `^${target}`])
  ).split('\n')
  return {
    message: `This work began on the commit ${commit}, which ${targetBranch} no longer has. Merging would bring that back. To leave it out, run this in the worktree: git rebase --autostash --onto ${target.slice(0, 10)} ${kept.slice(0, 10)}`,
  }
}

async function requireTarget(cwd: string, name: string): Promise<{ target: string; before: string }> {
  const target = name.replace(/^refs\/heads\//, '')
  const before = target && !target.startsWith('-') ? await findCommit(cwd, `refs/heads/${target}`) : null
  if (!before) throw new GitError(`There is no branch ${target} to merge into.`)
  return { target, before }
}

export interface WorktreeMerge {
  projectCwd: string
  worktreePath: string
  targetBranch: string
}
export async function previewWorktreeMerge(merge: WorktreeMerge): Promise<GitWorktreeMergePreview> {
  const { projectCwd, worktreePath } = merge
  const [{ target }] = await Promise.all([
    requireTarget(projectCwd, merge.targetBranch),
    findWorktree(projectCwd, worktreePath),
  ])
  const head = await requireCommit(worktreePath, 'HEAD')
  const { left, since } = await findArrival({ cwd: projectCwd, head, target })
  const [files, unmeant, commits] = await Promise.all([
    readFilesSince(worktreePath, since),
    readGitStatus({ root: worktreePath }, 'all').then(({ entries }) => listUnmeant(worktreePath, entries)),
    left.length
      ? readLog(projectCwd, ['--no-walk=unsorted', ...left.slice(0, MAX_COMMITS)], MAX_COMMITS)
      : [],
  ])
  return {
    files: files.filter(({ path }) => !unmeant.includes(path)),
    baseSha: since,
    headSha: head,
    commits: commits.map(({ sha, shortSha, subject }) => ({ sha, shortSha, subject })),
  }
}

/** Merges two commits without touching any file, and returns the resulting tree. Conflicts are an error. */
export async function mergeTrees(
  cwd: string,
  target: string,
  ours: string,
  theirs: string,
  /** The worktree in which the person can resolve conflicts. The error message names it. */
  worktreePath?: string,
  objects?: OwnObjects,
): Promise<string> {
  const { tree, conflicts: files } = await tryMerge(cwd, ours, theirs, objects)
  if (!files.length) return tree
  const begun = worktreePath && (await readOperation((await requireRepository(worktreePath)).gitDir, []))
  const remedy =
    begun && begun.kind === 'merge'
      ? 'Settle the conflicts of the merge that has begun in the worktree, and commit it'
      : `First merge ${target} into the worktree and settle the conflicts there`
  throw new GitError(`The merge would conflict in ${nameFew(files)}. ${remedy}.`, 'wouldConflict')
}

/** Names the folder of the target branch, because the files in the way are there and not in the worktree. */
const failedAt = (
  { path, branch }: Pick<Worktree, 'path' | 'branch'>,
  error: GitError,
  reason: FailureReason = 'failedAtTarget',
) => reword(error, `In ${path}, where ${branch} is checked out: ${error.message}`, reason)

export async function requireRoom(
  { path, branch }: Pick<Worktree, 'path' | 'branch'>,
  merged: MergedTree,
): Promise<void> {
  const repository = await requireRepository(path)
  if (await isHeldByOperation(repository.gitDir))
    throw new GitError(
      `${branch} has something in progress. Finish it first where it is checked out, in ${path}.`,
      'unfinishedAtTarget',
    )
  const found = await findInTheWay(repository, merged)
  if (found) {
    const files = found.entries.map(entry => entry.path)
    throw new GitError(
      `Uncommitted changes are in the way: ${nameFew(files) || found.refusal}. Commit or stash them first where ${branch} is checked out, in ${path}.`,
      'unfinishedAtTarget',
    )
  }
  const { objects, tree } = merged
  await requireNothingOverwritten(repository, tree, { objects }).catch((error: GitError) => {
    throw failedAt({ path, branch }, error)
  })
}

export interface WrittenMerge extends WorktreeMerge {
  message: string
  /** The files that the person saw. If the worktree has changes in others, nothing is merged. */
  only?: readonly string[] | undefined
  /** The `fileKey` of each file that the person saw. If one has changed since, nothing is merged. */
  shown?: Readonly<Record<string, string>> | undefined
  /** True if the person wrote the message. The merge then gets a commit with it, even where a fast-forward would do. */
  isWritten?: boolean
}
/** Reasons for a failed merge that go away once the person commits or stashes changes. */
const HELD_UP: readonly unknown[] = ['changedFiles', 'manyChangedFiles']
/** Checks a merge, and finds out how it is made. Null if everything has arrived in the target branch. */
const prepareMerge = async (request: WrittenMerge) =>
  withOwnObjects(await requireRepository(request.projectCwd), objects => tryToMerge(request, objects))
async function tryToMerge(request: WrittenMerge, objects: OwnObjects) {
  const { projectCwd, worktreePath, message, only, shown, isWritten = false } = request
  const worktree = await findWorktree(projectCwd, worktreePath)
  const { before, target } = await requireTarget(projectCwd, request.targetBranch)
  if (worktree.branch === target) throw new GitError(`The worktree is on ${target} itself.`)
  const missing = await findMissingWork(worktreePath, before, projectCwd)
  if (missing) throw new GitError(missing.message, missing.reason)
  const status = await readGitStatus({ root: worktreePath }, 'all')
  const entries = await listCommittable(worktreePath, status)
  const state = await captureState(worktreePath, { objects, status })
  // After a squash merge, or a merge at the remote, another merge would add the same commits a second time.
  if (!entries.length && (await hasArrived({ cwd: projectCwd, head: state, target }))) return null
  const returning = await findRemovedStart(worktreePath, target, before)
  if (returning) throw new GitError(returning.message, returning.reason)
  const ahead = await findWayAhead({ cwd: worktreePath, targetBranch: target })
  const merged = ahead?.at ? await tryAhead(worktreePath, ahead, state, objects) : state
  const tree = await mergeTrees(projectCwd, target, before, merged, worktreePath, objects)
  const [heading = ''] = message.trim().split('\n')
  const title = workTitle(heading)
  // The changes may have been committed by an earlier try, whose merge failed. The merge then doesn't get the same subject again.
  const own = await runGit(worktreePath, ['log', '--no-show-signature', '--format=%s', `${before}..HEAD`])
  const isOnWork = entries.length > 0 || own.split('\n').includes(title)
  // For a task, the message's first line differs from the commit's subject, so it can name the merge.
  const besideWork = heading === title ? '' : heading
  const mergeMessage = isOnWork ? besideWork : message.trim()
  const needsCommit = isWritten && !isOnWork && mergeMessage !== ''
  const checkout = await findBranchCheckout(projectCwd, target)
  const place = checkout && { path: checkout.path, branch: target }
  if (place) await requireRoom(place, { before, tree, isAhead: true, objects })

  if (entries.length) {
    if (!message.trim()) throw new GitError('The worktree has uncommitted changes. Write a message for them.')
    const left = 'Some changes of the worktree are still not committed. Commit or discard them first.'
    // If only some changes are staged, only those would be committed, and the merge would lack the rest.
    if (entries.some(({ stagedKind }) => stagedKind) && entries.some(({ unstagedKind }) => unstagedKind))
      throw new GitError(left, 'unfinished')
    if (only && entries.some(({ path }) => !only.includes(path))) throw new GitError(left, 'unfinished')
    await requireShown(worktreePath, entries, shown)
  }
  return { entries, isBehind: !!ahead?.at, mergeMessage, needsCommit, place, target, worktree }
}

/**
 * Tells if the merge would change files in the folder where the target branch is checked out. False when the merge would be
 * refused, or was done already.
 */
export const wouldMergeWorktree = (request: WrittenMerge): Promise<boolean> =>
  prepareMerge(request).then(
    plan => plan !== null,
    () => false,
  )

interface Joined {
  target: string
  /** Last commit of the target branch. */
  before: string
  /** Last commit of the work. */
  head: string
  message: string
  /** True if the merge has to get a commit of its own, even where the branch could simply move forward. */
  needsCommit: boolean
}
/** Returns the commit to which a merge moves the target branch: that of the work, or a new one that joins both. */
async function joinCommits(
  cwd: string,
  { before: here, head, message, needsCommit, target }: Joined,
): Promise<string> {
  // The work may have begun at the upstream. The branch first moves forward to there, as a pull would do it.
  const { newer } = await findBranchStart(cwd, target)
  const shared = newer && (await runGit(cwd, ['merge-base', newer, head], { goodCodes: [1] })).trim()
  const isAhead = shared && !(await runGit(cwd, ['rev-list', '--max-count=1', here, `^${shared}`]))
  const before = isAhead ? shared : here
  const base = (await runGit(cwd, ['merge-base', before, head], { goodCodes: [1] })).trim()
  if (base === head) return before
  if (!needsCommit && (await isFastForward(cwd, base, before))) return head
  const tree = await mergeTrees(cwd, target, before, head)
  // Unlike `git merge`, this command doesn't read the setting by which the person signs all commits.
  const signs = await runGit(cwd, ['config', '--type=bool', 'commit.gpgsign'], { goodCodes: [1] })
  const sign = signs.trim() === 'true' ? ['-S'] : []
  const args = ['commit-tree', ...sign, '-p', before, '-p', head, '-m', message, tree]
  return (await runGit(cwd, args, OPTIONS)).trim()
}

type Plan = NonNullable<Awaited<ReturnType<typeof prepareMerge>>>
/** Moves the target branch to a merge of all that is committed in the worktree. */
async function moveTarget({ projectCwd, worktreePath }: WorktreeMerge, plan: Plan): Promise<void> {
  const { isBehind, mergeMessage, needsCommit, place, target, worktree } = plan
  if (isBehind) await leaveArrivedCommits({ cwd: worktreePath, targetBranch: target })
  const head = await requireCommit(worktreePath, 'HEAD')
  const before = await requireCommit(projectCwd, `refs/heads/${target}`)
  await bringSubmoduleWork({ worktreePath, target: before, projectCwd })
  // The merge message stays in the history, so it names branches without the prefix that Orvo gives them.
  const name = worktree.branch ? `branch '${branchLabel(worktree.branch)}'` : `commit '${head}'`
  const message = mergeMessage || `Merge ${name} into ${branchLabel(target)}`
  const merged = await joinCommits(projectCwd, { target, before, head, message, needsCommit })
  if (merged === before) return
  const note = `merge ${worktree.branch ?? head}`
  if (!place) return await moveBranch(projectCwd, target, { from: before, to: merged, note })
  const repository = await requireRepository(place.path)
  // While the commit's hooks ran, somebody may have switched branches in the target's folder, or begun another operation there.
  await requireStill(repository.root, target, 'nothing was merged')
  // Git's log tells by this later that a merge commit was made here, and didn't come from elsewhere.
  const env = { ...OPTIONS.env, GIT_REFLOG_ACTION: merged === head ? note : 'commit (merge)' }
  const move = ['merge', '--quiet', '--ff-only', merged]
  await beginOperation(repository, move, merged, { ...OPTIONS, env }).catch((error: GitError) => {
    const isHeldUp = HELD_UP.includes(reasonOf(error))
    throw failedAt(place, error, isHeldUp ? 'unfinishedAtTarget' : 'failedAtTarget')
  })
}

/**
 * Merges the work of a worktree into a branch. If that fails, worktree and branch stay as they are. The message belongs to the
 * commit of uncommitted changes. When there are none, it belongs to the merge.
 *
 * The merge is complete before the branch moves to it. So it never stops midway in the folder where the branch is checked out, and
 * the project's hooks check the person's commit, but no message that the person hasn't written.
 */
export async function mergeWorktree(request: WrittenMerge & { autoStageAll: boolean }): Promise<null> {
  const { worktreePath, message, autoStageAll, only, shown } = request
  const plan = await prepareMerge(request)
  if (!plan) return null
  if (!plan.entries.length) {
    await moveTarget(request, plan)
    return null
  }
  // Commits only the files that were there before. What a hook or a running server writes meanwhile stays in the worktree, which is
  // then kept.
  const { changed } = await commitChanges({
    cwd: worktreePath,
    message: workTitle(message),
    noVerify: false,
    autoStageAll,
    only,
    shown,
  })
  if (changed.length)
    throw new GitError(
      `${describeChangedSince(changed)} The other changes are committed in the worktree, but nothing was merged.`,
      'unfinished',
    )
  await moveTarget(request, plan).catch((error: GitError) => {
    throw tellMore(error, 'The changes of the worktree are committed there.')
  })
  return null
}
