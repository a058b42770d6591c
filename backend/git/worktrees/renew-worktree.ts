import { nameFew } from '@shared/count-text.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { branchLabel, isOwnBranch } from '@shared/project-envs.ts'
import { findFreeBranch } from '../branch-names.ts'
import { switchTo } from '../check-out.ts'
import { currentBranch } from '../current-branch.ts'
import { findInTheWay, tryChange } from '../merge-room.ts'
import { isHeldByOperation } from '../operation.ts'
import { requireNothingOverwritten } from '../overwrites.ts'
import { type OwnObjects, withOwnObjects } from '../own-index.ts'
import { NOBODY } from '../write-stashes.ts'
import { findCommit, type Repository, requireCommit, requireRepository } from '../repository.ts'
import { GitError, reword, tellMore } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import { hasOpenWork, withSubmodules } from '../submodules.ts'
import { beginOperation, takeBackBegun } from '../undo-operation.ts'
import { findArrival, findArrivedAt } from './arrival.ts'
import { findBrought } from './brought-work.ts'
import { noteOwnBranch, noteStart, readStart } from './own-branch.ts'
import { findBranchStart } from './worktrees.ts'

interface Move {
  /** Branch that the worktree is on afterwards. It may be a new one. */
  branch: string
  /** Commit at which the work continues. */
  to: string
  /** Commits to repeat there, the newest first, and the last commit that stays behind. */
  left?: readonly string[]
  since?: string
}
const describeConflicts = (files: readonly string[]) => `its changes conflict in ${nameFew(files)}`
/** Finds the files in which commits would conflict when they are repeated on top of another one. */
const findConflicts = (repository: Repository, left: readonly string[], to: string): Promise<string[]> =>
  withOwnObjects(repository, async objects => {
    let onto = to
    for (const commit of left.toReversed()) {
      const tried = await tryChange(repository.root, `${commit}^`, commit, onto, objects)
      if (tried.conflicts.length) return tried.conflicts
      onto = tried.tree
    }
    return []
  })
/** Explains why the work of a checkout can't continue at another commit. Null if it can. */
async function findMisfit(repository: Repository, { left = [], to }: Move): Promise<string | null> {
  const { gitDir, root } = repository
  if (await isHeldByOperation(gitDir)) return 'something else is in progress there'
  if (left.length) {
    const changed = ['status', '--porcelain', '--untracked-files=no', '--ignore-submodules=all']
    if (await runGit(root, changed)) return 'it has uncommitted changes'
    const conflicts = await findConflicts(repository, left, to)
    if (conflicts.length) return describeConflicts(conflicts)
  }
  const before = await requireCommit(root, 'HEAD')
  const found = await findInTheWay(repository, { before, tree: to, isAhead: true })
  if (found) {
    const files = found.entries.map(({ path }) => path)
    return `uncommitted changes are in the way: ${nameFew(files) || found.refusal}`
  }
  return await requireNothingOverwritten(repository, to).then(() => null, toErrorMessage)
}

/**
 * Continues the work of a worktree at another commit. Git itself takes uncommitted changes along, and only where it needn't touch
 * their files. A stash would take them out of the folder, and on a locked index or after a hook they wouldn't return. Returns null,
 * or why the work has to stay: then nothing has changed.
 */
async function moveWorktree(root: string, move: Move): Promise<string | null> {
  const repository = await requireRepository(root)
  const misfit = await findMisfit(repository, move)
  if (misfit) return misfit
  const { branch, left = [], since = '', to } = move
  if (left.length) await repeatCommits(repository, { branch, since, to })
  else await switchTo(root, '--no-track', '--force-create', branch, to)
  await noteOwnBranch(root)
  return null
}
async function repeatCommits(
  repository: Repository,
  { branch, since, to }: Required<Omit<Move, 'left'>>,
): Promise<void> {
  const { root } = repository
  const before = await currentBranch(root)
  if (branch !== before) await switchTo(root, '--no-track', '--create', branch)
  // The person's other branches stay where they are, whatever `rebase.updateRefs` says.
  const rebase = ['rebase', '--quiet', '--no-autostash', '--no-update-refs', '--onto', to, since]
  try {
    await withSubmodules(root, () => beginOperation(repository, rebase, to))
  } catch (error) {
    await takeBackBegun(repository).catch((left: GitError) => {
      throw tellMore(error as GitError, `The rebase is still under way in ${root}: ${left.message}`)
    })
    if (before && branch !== before) {
      await switchTo(root, before)
      await runGit(root, ['branch', '-D', '--', branch])
    }
    throw error
  }
}

/**
 * Tells if a worktree has to stay at its commit, because its uncommitted changes were brought into the project's folder. Only by
 * comparison with its state at that time, later changes can be recognised.
 */
const isBoundToCommit = async (root: string): Promise<boolean> =>
  (await findBrought(root)) !== null && (await hasOpenWork(root))

/** Finds the commit at which new work on a branch would begin now. */
const findNewest = async (root: string, branch: string): Promise<string | null> =>
  (await findBranchStart(root, branch)).newer ?? (await findCommit(root, `refs/heads/${branch}`))

export interface RenewWorktree {
  cwd: string
  targetBranch: string
  /** Commit to check out in place of the target branch, if that branch lacks commits on which the new work builds. */
  commit?: string | undefined
}
/**
 * Brings a worktree without any work to the newest commit of its target branch. The worktree may have been created long before an
 * agent begins there, and would lack later merges. Work that has begun stays where it is: the target branch may have commits that
 * the person hasn't pushed yet, and a pull request for the work would publish them.
 */
export async function renewWorktree({ cwd, targetBranch, commit }: RenewWorktree): Promise<null> {
  const repository = await requireRepository(cwd)
  const { root } = repository
  const start = readStart(repository)
  const [branch, head, target] = await Promise.all([
    currentBranch(root),
    requireCommit(root, 'HEAD'),
    commit ?? findNewest(root, targetBranch),
  ])
  // A branch that the person has made is never moved, because they may rely on where it is.
  if (!branch || !isOwnBranch(branch) || !target || head === target) return null
  // Without commits of its own, the worktree is still at its start, or the target branch contains all of them.
  const hasOwn =
    head !== start?.commit && (await runGit(root, ['rev-list', '--max-count=1', head, `^${target}`])) !== ''
  if (hasOwn || (await hasOpenWork(root))) return null
  const misfit = await moveWorktree(root, { branch, to: target }).catch((error: GitError) => {
    throw reword(
      error,
      `The worktree ${root} can't be brought to the newest commit of ${targetBranch}: ${error.message}`,
    )
  })
  if (misfit) return null
  const isHere = target === (await findCommit(root, `refs/heads/${targetBranch}`))
  await noteStart(root, { commit: target, branch: isHere ? targetBranch : null })
  return null
}

export interface ArrivedWorktree {
  cwd: string
  targetBranch: string
}
export interface WayAhead {
  branch: string
  target: string
  /** The commit that contains the merged changes. Null if only a forge has the merge, so that it has to be fetched first. */
  at: string | null
  /** Last commit whose changes were merged. */
  since: string
  /** Later commits, the newest first. */
  left: string[]
}
/**
 * Finds out if a worktree should continue at another commit, because a squash or a rebase has merged its changes without its
 * commits. These are duplicates then: the next pull request would list them again, and what follows would conflict with them.
 */
export async function findWayAhead({ cwd, targetBranch: target }: ArrivedWorktree): Promise<WayAhead | null> {
  const { gitDir, root } = await requireRepository(cwd)
  const [branch, head] = [await currentBranch(root), await requireCommit(root, 'HEAD')]
  if (!branch || !isOwnBranch(branch) || (await isHeldByOperation(gitDir))) return null
  const { isNew, left, since } = await findArrival({ cwd: root, head, target })
  if (isNew) return null
  const at = await findArrivedAt({ cwd: root, head: since, target })
  // The target branch has the commits themselves, or none of them yet.
  if (at && !(await runGit(root, ['rev-list', '--max-count=1', since, `^${at}`]))) return null
  // A rebase would leave out merges, and what was settled in them.
  if (left.length && (await runGit(root, ['rev-list', '--merges', '--no-walk', ...left]))) return null
  if (await isBoundToCommit(root)) return null
  return { at, branch, left, since, target }
}
const cantGoOn = ({ branch, target }: WayAhead, why: string) =>
  new GitError(
    `A part of ${branchLabel(branch)} is merged into ${branchLabel(target)}, and the rest doesn't fit there: ${why.replace(/\.$/, '')}.`,
    'wouldConflict',
  )
/** Returns a commit with the state that a worktree would have at the commit ahead. Conflicts are an error. */
export async function tryAhead(
  cwd: string,
  ahead: WayAhead,
  state: string,
  objects: OwnObjects = {},
): Promise<string> {
  const { at, since } = ahead
  const { conflicts, tree } = await tryChange(cwd, since, state, at!, objects)
  if (conflicts.length) throw cantGoOn(ahead, describeConflicts(conflicts))
  const args = ['commit-tree', '-p', at!, '-m', 'To compare', tree]
  return (await runGit(cwd, args, { env: { ...NOBODY, ...objects } })).trim()
}

/**
 * Moves a worktree's branch past its merged commits. Later commits or uncommitted changes move along, but not both at once: then
 * the branch stays until the changes are committed. `isAway` is true if the merge has to be fetched first.
 */
export async function leaveArrivedCommits(request: ArrivedWorktree): Promise<{ isAway: boolean }> {
  const { root } = await requireRepository(request.cwd)
  const ahead = await findWayAhead(request)
  if (!ahead?.at) return { isAway: ahead !== null }
  const { at, branch, left, since } = ahead
  // A remote that still has this branch would refuse a push with another history. So the next commits get a new branch.
  const isPublished = await runGit(root, ['for-each-ref', '--count=1', `refs/remotes/*/${branch}`])
  const next = isPublished ? await findFreeBranch(root, branch) : branch
  const misfit = await moveWorktree(root, { branch: next, to: at, left, since })
  if (misfit) throw cantGoOn(ahead, misfit)
  const { targetBranch } = request
  const isHere = at === (await findCommit(root, `refs/heads/${targetBranch}`))
  await noteStart(root, { commit: at, branch: isHere ? targetBranch : null })
  if (next !== branch) await runGit(root, ['branch', '-D', '--', branch])
  return { isAway: false }
}
