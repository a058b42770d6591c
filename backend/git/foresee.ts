import type { Foreseen, ForeseenChange } from '@shared/contract/git.ts'
import { findSwitch } from './branches.ts'
import { isHeldByOperation } from './operation.ts'
import { withOwnIndex } from './own-index.ts'
import { findCommit, type Repository, requireCommit, requireRepository } from './repository.ts'
import { resolveBranch } from './run-operation.ts'
import { runGit } from './run-git.ts'
import { requireRoom } from './worktrees/worktree-merge.ts'
import { currentBranch, readWorktrees } from './worktrees/worktrees.ts'

const isPossible = (trial: Promise<unknown>): Promise<boolean> =>
  trial.then(
    () => true,
    () => false,
  )

async function wouldSwitch({ gitDir, root }: Repository, name: string, kind: string): Promise<boolean> {
  if (await isHeldByOperation(gitDir)) return false
  const place = (await findSwitch(root, name, kind)).at(-1)!
  const branch = await findCommit(root, `refs/heads/${place}`)
  const isTaken = ({ branch: taken, path, prunable }: Awaited<ReturnType<typeof readWorktrees>>[number]) =>
    taken === place && path !== root && !prunable
  if (branch && (await readWorktrees(root)).some(isTaken)) return false
  const commits = [await requireCommit(root, 'HEAD'), branch ?? (await requireCommit(root, place))]
  return await withOwnIndex(gitDir, async env => {
    await runGit(root, ['update-index', '-q', '--refresh'], { env, goodCodes: [1] })
    return await isPossible(runGit(root, ['read-tree', '-n', '-u', '-m', ...commits], { env }))
  })
}

const isSet = async (root: string, setting: string) =>
  (await runGit(root, ['config', '--type=bool', setting], { goodCodes: [1] })).trim() === 'true'

async function wouldMerge({ root }: Repository, name: string): Promise<string[] | false> {
  const before = await requireCommit(root, 'HEAD')
  const other = await requireCommit(root, await resolveBranch(root, name))
  const base = (await runGit(root, ['merge-base', before, other], { goodCodes: [1] })).trim()
  if (base === other) return false
  // With conflicts git begins it as well.
  const args = ['merge-tree', '--write-tree', '--name-only', '--no-messages', before, other]
  const [tree = '', ...conflicts] = (await runGit(root, args, { goodCodes: [1] })).split('\n').filter(Boolean)
  if (await isSet(root, 'merge.autoStash')) return conflicts
  const place = { path: root, branch: await currentBranch(root) }
  const isFree = await isPossible(requireRoom(place, { before, tree, isAhead: base === before }))
  return isFree && conflicts
}

async function wouldRebase({ gitDir, root }: Repository): Promise<boolean> {
  if (await isHeldByOperation(gitDir)) return false
  // Git rebases over a submodule that is at another commit.
  const args = ['status', '--porcelain', '--untracked-files=no', '--ignore-submodules=all']
  return !(await runGit(root, args)) || (await isSet(root, 'rebase.autoStash'))
}

/** How a checkout would change by it; null where git refuses it, or has nothing to do. Nothing is changed by the answer. */
export async function foreseeChange({
  cwd,
  by,
  kind = 'local',
  name,
}: ForeseenChange): Promise<Foreseen | null> {
  const repository = await requireRepository(cwd)
  const found = await {
    switch: () => wouldSwitch(repository, name, kind),
    merge: () => wouldMerge(repository, name),
    rebase: () => wouldRebase(repository),
  }[by]()
  return found === false ? null : { conflicts: found === true ? [] : found }
}
