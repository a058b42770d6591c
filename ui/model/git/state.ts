/** Git repositories of the projects. */
export interface GitAreaState {
  git: {
    /** Unsent commit messages by repository. */
    commitMessageDrafts: Record<string, string>
  }
}

export function defaultGitAreaState(): GitAreaState {
  return { git: { commitMessageDrafts: {} } }
}
