/**
 * Identifies a project's worktree by id and paths, with an optional target branch.
 */
export interface WorktreeMergeTarget {
  projectId: string
  projectRootPath: string
  worktreePath: string
  targetBranch?: string
}
