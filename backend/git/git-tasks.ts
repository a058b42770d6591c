import { readStatus } from './status.ts'
import { addWorktree, findUnsavedWork, isDirty, listWorktrees, removeWorktree } from './worktrees.ts'

/** What the git process can do: plain data in, plain data out. */
export const gitTasks = { addWorktree, findUnsavedWork, isDirty, listWorktrees, readStatus, removeWorktree }

export type GitTasks = typeof gitTasks
export interface GitRequest {
  id: number
  name: keyof GitTasks
  args: unknown
}
export type GitReply = { id: number; result: unknown } | { id: number; error: string }
