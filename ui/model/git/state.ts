import type { GitLinkedWorktree, GitStatus } from '@shared/contract/git.ts'

/** Git repositories of the projects. */
export interface GitAreaState {
  git: {
    /** Unsent commit messages by repository. */
    commitMessageDrafts: Record<string, string>
    /** The worktrees of projects by the project's id; absent until they were read. */
    linkedWorktrees: Record<string, GitLinkedWorktree[]>
    /** Where the projects' own checkouts stand; null where there is no repository. */
    checkouts: Record<string, GitStatus | null>
  }
}

export function defaultGitAreaState(): GitAreaState {
  return { git: { commitMessageDrafts: {}, linkedWorktrees: {}, checkouts: {} } }
}
