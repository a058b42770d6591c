import type { GitLinkedWorktree } from '@shared/contract/git.ts'

/** Worktree that is being named. `worktree` is null for a new one. */
export interface EnvNaming {
  projectId: string
  worktree: GitLinkedWorktree | null
}
