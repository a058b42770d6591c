/** A linked worktree whose work can be merged. */
export interface WorktreeMergeTarget {
  projectId: string
  projectRootPath: string
  worktreePath: string
  targetBranch?: string
}
