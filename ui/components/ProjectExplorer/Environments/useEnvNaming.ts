import type { GitLinkedWorktree } from '@shared/contract/git.ts'

/** What is being named: `worktree` is the one to rename, or null for a new one. */
export interface EnvNaming {
  projectId: string
  worktree: GitLinkedWorktree | null
}
