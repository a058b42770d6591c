import { removeWorktree } from '../git/worktrees/remove-worktree.ts'
import { findUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import { deleteTree, settleRemoval } from './take-away.ts'

/** What the disk process can do: plain data in, plain data out. */
export const diskTasks = {
  deleteTree: ({ folder }: { folder: string }) => deleteTree(folder),
  findUnsavedWork,
  removeWorktree,
  settleRemoval,
}
export type DiskTasks = typeof diskTasks
