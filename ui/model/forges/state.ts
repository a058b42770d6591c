import type {
  ForgeAccount,
  ForgeCapabilities,
  ForgeRepo,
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

/** What is known of the projects' repositories on their forges; part of the state of pull requests. */
export interface ForgeReposState {
  /** Null where a project is on no known forge, absent until that is known. */
  forgeRepoByProjectId: Record<string, ForgeRepo | null>
  forgeRepoErrorByProjectId: Record<string, string>
  /** Null allows everything, absent only what every forge can do. */
  forgeCapabilitiesByCwd: Record<string, ForgeCapabilities | null>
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
export function defaultForgeReposState(): ForgeReposState {
  return { forgeRepoByProjectId: {}, forgeRepoErrorByProjectId: {}, forgeCapabilitiesByCwd: {} }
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
