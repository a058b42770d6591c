/*
 * Holds two shapes of state about forge accounts and repositories, and for each a function that
 * makes its starting value: nothing loaded, nothing in progress, no error.
 */
import type {
  ForgeAccount,
  ForgeRepository,
  ForgeRepositoryListing,
  GitHubAuthStatus,
  GitHubDeviceFlow,
} from '@shared/pull-requests/forge-accounts.ts'

export interface ForgesAreaState {
  forgeAccounts: {
    /** Null until loaded. */
    list: ForgeAccount[] | null
    loading: boolean
    error: string | null
  }
}

export interface CloneForgesState {
  githubAuthStatus: GitHubAuthStatus | null
  githubAuthLoading: boolean
  deviceFlow: GitHubDeviceFlow | null
  forgeRepositories: ForgeRepository[]
  forgeRepositoryWarnings: ForgeRepositoryListing['warnings']
  forgeRepositoriesLoading: boolean
  searchError: string | null
}

/**
 * Builds new objects at each call, so two holders of the state don't share one. A `list` of null
 * means “not loaded”, which an empty array would confuse with “no accounts”.
 */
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
