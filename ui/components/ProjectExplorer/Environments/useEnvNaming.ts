import type { GitLinkedWorktree } from '@shared/contract/git.ts'

/** The worktree that is being renamed; null for a new one. */
export interface EnvNaming {
  projectId: string
  worktree: GitLinkedWorktree | null
}
