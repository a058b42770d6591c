import { holdCaptured } from '../commit-split/held-states.ts'
import { readNote, writeNote } from '../notes.ts'
import { withOwnObjects } from '../own-index.ts'
import { findCommit, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { hasOpenWork } from '../submodules.ts'
import { captureState } from './capture-state.ts'
import { hasArrived } from './arrival.ts'

/**
 * Stores the state of a worktree whose changes were brought into the project's folder as uncommitted ones. No branch contains them,
 * and what the worktree's agents add later can only be told from them by this state.
 */
export async function noteBrought(worktreePath: string, state: string): Promise<void> {
  const { gitDir } = await requireRepository(worktreePath)
  writeNote(gitDir, 'brought', state)
  await holdCaptured({ cwd: worktreePath, shas: [state] })
}
/** Returns the commit with the state that was brought last. Null if there is none. */
export async function findBrought(worktreePath: string): Promise<string | null> {
  const { gitDir, root } = await requireRepository(worktreePath)
  return await findCommit(root, readNote(gitDir, 'brought'))
}

export interface WorktreeWork {
  cwd: string
  headSha: string
  targetBranch: string | null
  worktreePath: string
}
/** Tells if a worktree has work that is neither merged nor in the project's folder. */
export async function hasWorkLeft({
  cwd,
  headSha: head,
  targetBranch: target,
  worktreePath,
}: WorktreeWork): Promise<boolean> {
  if (!(await hasOpenWork(worktreePath)) && (await hasArrived({ cwd, head, target }))) return false
  const brought = await findBrought(worktreePath)
  if (!brought) return true
  return await withOwnObjects(await requireRepository(worktreePath), async objects => {
    const state = await captureState(worktreePath, { objects })
    const args = ['diff-tree', '-r', '--name-only', brought, state]
    return (await runGit(worktreePath, args, { env: { ...objects } })) !== ''
  })
}
