/*
 * Answers whether git would carry out a change, by trying it aside from the person's checkout.
 * foreseeChange picks one predictor by the kind of change and runs it within withOwnObjects, whose
 * objects the trial merges receive. Predictors give false for "refused or nothing to do", and
 * otherwise true or a list of conflicting files, which foreseeChange turns into its result.
 */
import type { Foreseen, ForeseenChange } from '@shared/contract/git.ts'
import { findBranchHolder } from './branch-holders.ts'
import { findSwitch } from './branches.ts'
import { currentBranch } from './current-branch.ts'
import { isFastForward, type MergedTree, tryChange, tryMerge } from './merge-room.ts'
import { isHeldByOperation } from './operation.ts'
import { requireNothingOverwritten } from './overwrites.ts'
import { type OwnObjects, withOwnIndex, withOwnObjects } from './own-index.ts'
import { findCommit, type Repository, requireCommit, requireRepository } from './repository.ts'
import { resolveBranch } from './run-operation.ts'
import { runGit } from './run-git.ts'
import { requireRoom } from './worktrees/worktree-merge.ts'

/**
 * Turns a refusal, which arrives as a rejected promise, into an answer. The reason is lost.
 */
const isPossible = (trial: Promise<unknown>): Promise<boolean> =>
  trial.then(
    () => true,
    () => false,
  )

async function wouldSwitch(repository: Repository, name: string, kind: string): Promise<boolean> {
  const { gitDir, root } = repository
  if (await isHeldByOperation(gitDir)) return false
  const place = (await findSwitch(root, name, kind)).at(-1)!
  // The full ref makes sure that only a local branch matches. Without one, the place is resolved
  // as a commit, and no other worktree can hold it.
  const branch = await findCommit(root, `refs/heads/${place}`)
  const holder = branch && (await findBranchHolder(root, place))
  if (holder && holder.path !== root) return false
  const target = branch ?? (await requireCommit(root, place))
  if (!(await isPossible(requireNothingOverwritten(repository, target)))) return false
  const commits = [await requireCommit(root, 'HEAD'), target]
  return await withOwnIndex(gitDir, async env => {
    // Refreshing first keeps files with merely a new timestamp from counting as changed. Exit code
    // 1 just says that some files do differ. Both commands need the same env, or read-tree would
    // not see the refreshed index.
    await runGit(root, ['update-index', '-q', '--refresh'], { env, goodCodes: [1] })
    // A dry run (-n) of the two-tree merge from HEAD to the target. It fails if a locally changed
    // file differs between the two commits, and passes if the change can be carried along.
    return await isPossible(runGit(root, ['read-tree', '-n', '-u', '-m', ...commits], { env }))
  })
}

/**
 * Git exits with 1 for a setting that is absent, which gives empty output and so counts as false.
 */
const isSet = async (root: string, setting: string): Promise<boolean> =>
  (await runGit(root, ['config', '--type=bool', setting], { goodCodes: [1] })).trim() === 'true'

/** Tells if git would start the merge. Conflicts don't prevent that, but uncommitted changes in the same files do. */
async function hasRoom(root: string, merged: MergedTree) {
  return await isPossible(requireRoom({ path: root, branch: await currentBranch(root) }, merged))
}
async function wouldMerge(
  { root }: Repository,
  name: string,
  objects: OwnObjects,
): Promise<string[] | false> {
  const before = await requireCommit(root, 'HEAD')
  const other = await requireCommit(root, await resolveBranch(root, name))
  // Histories without a common commit make git exit with 1. The base is then empty, so the next
  // check doesn't take them for merged.
  const base = (await runGit(root, ['merge-base', before, other], { goodCodes: [1] })).trim()
  if (base === other) return false
  const { tree, conflicts } = await tryMerge(root, before, other, objects)
  const isAhead = await isFastForward(root, base, before)
  // An empty array is truthy, so a clean merge yields [] and only a lack of room yields false.
  // Callers must compare with false, not test the length.
  return (await hasRoom(root, { before, tree, isAhead, objects })) && conflicts
}
/**
 * Predicts the conflicts of a cherry-pick, or of applying a stash. A stash is a commit too, but may be applied over staged
 * changes.
 */
async function wouldPick(
  { root }: Repository,
  name: string,
  objects: OwnObjects,
  isStash = false,
): Promise<string[] | false> {
  const [before, picked] = [await requireCommit(root, 'HEAD'), await requireCommit(root, name)]
  // What is picked is the difference from the first parent. For a stash, that is the commit on
  // which it was made.
  const parent = await findCommit(root, `${picked}^`)
  const { tree, conflicts } = await tryChange(root, parent, picked, 'HEAD', objects)
  // If applying the change gives HEAD's tree again, there is nothing to pick.
  const isThere = tree === (await runGit(root, ['rev-parse', `${before}^{tree}`])).trim()
  return !isThere && (await hasRoom(root, { before, tree, isAhead: isStash, objects })) && conflicts
}

async function wouldRebase(repository: Repository, name: string): Promise<boolean> {
  const { gitDir, root } = repository
  if (await isHeldByOperation(gitDir)) return false
  // Ignores submodules, because git rebases although a submodule is at another commit.
  const args = ['status', '--porcelain', '--untracked-files=no', '--ignore-submodules=all']
  // Any staged or unstaged change in a tracked file stops a rebase, unless git is set to stash it
  // by itself.
  if ((await runGit(root, args)) && !(await isSet(root, 'rebase.autoStash'))) return false
  const onto = await requireCommit(root, await resolveBranch(root, name))
  // Tells only if the rebase can start. Conflicts of the replayed commits aren't looked for, so
  // the empty list that foreseeChange returns doesn't rule them out.
  return await isPossible(requireNothingOverwritten(repository, onto, { isRebase: true }))
}

/**
 * Predicts what a merge, cherry-pick or rebase would do, without making it. Returns its conflicts, or null when git would refuse
 * or has nothing to do.
 */
export async function foreseeChange({
  cwd,
  by,
  kind = 'local',
  name,
}: ForeseenChange): Promise<Foreseen | null> {
  const repository = await requireRepository(cwd)
  // Functions, so that only the chosen predictor runs.
  const look = {
    switch: () => wouldSwitch(repository, name, kind),
    merge: (objects: OwnObjects) => wouldMerge(repository, name, objects),
    rebase: () => wouldRebase(repository, name),
    cherryPick: (objects: OwnObjects) => wouldPick(repository, name, objects),
    stash: (objects: OwnObjects) => wouldPick(repository, name, objects, true),
  }[by]
  const found = await withOwnObjects<string[] | boolean>(repository, look)
  // For example, false becomes null, true becomes no conflicts, and ['file'] is passed on as it
  // is.
  return found === false ? null : { conflicts: found === true ? [] : found }
}
