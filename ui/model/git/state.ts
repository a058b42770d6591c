/** Git repositories of the projects. */
export interface GitAreaState {
  git: {
    /** Unsent commit messages by repository. */
    commitMessageDrafts: Record<string, string>
  }
  forgeAccounts: { list: Record<string, unknown>[] | null; loading: boolean; error: string | null }
}

export function defaultGitAreaState(): GitAreaState {
  return { git: { commitMessageDrafts: {} }, forgeAccounts: { list: null, loading: false, error: null } }
}
