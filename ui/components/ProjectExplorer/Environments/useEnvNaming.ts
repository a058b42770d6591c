import type { GitLinkedWorktree } from '@shared/contract/git.ts'

/** What is being named: a worktree, or one that is made with the name. */
export interface EnvNaming {
  projectId: string
  worktree: GitLinkedWorktree | null
}
