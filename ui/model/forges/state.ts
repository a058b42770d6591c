import type {
  ForgeAccount,
  ForgeRepository,
  ForgeRepositoryListing,
  GitHubAuthStatus,
  GitHubDeviceFlow,
} from '@shared/pull-requests/forge-accounts.ts'

/** The person's accounts on code forges. */
export interface ForgesAreaState {
  forgeAccounts: {
    /** Null until they were read. */
    list: ForgeAccount[] | null
    loading: boolean
    error: string | null
  }
}

/** What the dialog that clones a repository knows of the forges. */
export interface CloneForgesState {
  githubAuthStatus: GitHubAuthStatus | null
  githubAuthLoading: boolean
  /** A sign-in that waits for the person. */
  deviceFlow: GitHubDeviceFlow | null
  forgeRepositories: ForgeRepository[]
  forgeRepositoryWarnings: ForgeRepositoryListing['warnings']
  forgeRepositoriesLoading: boolean
  searchError: string | null
}

export function defaultForgesAreaState(): ForgesAreaState {
  return { forgeAccounts: { list: null, loading: false, error: null } }
}
export function defaultCloneForgesState(): CloneForgesState {
  return {
    githubAuthStatus: null,
    githubAuthLoading: false,
    deviceFlow: null,
    forgeRepositories: [],
    forgeRepositoryWarnings: [],
    forgeRepositoriesLoading: false,
    searchError: null,
  }
}
