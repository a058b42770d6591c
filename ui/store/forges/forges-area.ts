import type { ForgeAccount } from '@shared/pull-requests/forge-accounts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import { createForgeAccountChecks, type ForgeAccountChecks } from './forge-account-checks.ts'
import { createForgeAccountsStore, type ForgeAccountsStore } from './forge-accounts.ts'
import { createForgeCapabilitiesStore, type ForgeCapabilitiesStore } from './forge-capabilities.ts'
import { createForgeRepoResolver, type ForgeRepoResolver } from './forge-repos.ts'
import { createGitHubSignIn, type GitHubSignIn } from './github-sign-in.ts'
import { createRepositorySearch, type RepositorySearch } from './repository-search.ts'

const AT_ONCE = 4

/** The person's accounts on code forges, and what the projects' forges are and can do. */
export interface ForgesOperations
  extends
    ForgeAccountsStore,
    ForgeAccountChecks,
    ForgeCapabilitiesStore,
    ForgeRepoResolver,
    Omit<GitHubSignIn, 'handleGitHubAuthChanged'>,
    RepositorySearch {
  /** Finds out which forges the projects are on that nobody has looked at yet. */
  resolveForgeRepos: () => Promise<void>
  /** The accounts whose repositories can be searched. */
  loadCloneForgeAccounts: () => Promise<void>
}

export function createForgesArea(state: AppState): StoreArea<ForgesOperations> {
  const search = createRepositorySearch(state)
  const { handleGitHubAuthChanged, ...github } = createGitHubSignIn(state, search.clearGitCloneResults)
  const accounts = createForgeAccountsStore(state)
  const capabilities = createForgeCapabilitiesStore(state)
  const repos = createForgeRepoResolver(state)

  function applyForgeAccountsEvent(list: ForgeAccount[]): void {
    accounts.applyForgeAccounts(list)
    search.syncCloneSearchAccounts()
    void capabilities.refreshForgeCapabilities()
  }
  return {
    operations: {
      ...accounts,
      ...createForgeAccountChecks(),
      ...capabilities,
      ...repos,
      ...github,
      ...search,
      async resolveForgeRepos() {
        const unknown = state.data.projects.filter(({ id }) => repos.getForgeRepo(id) === undefined)
        const next = async () => {
          for (let project = unknown.pop(); project; project = unknown.pop())
            await repos.resolveForgeRepo(project.id)
        }
        await Promise.all(Array.from({ length: AT_ONCE }, next))
      },
      async loadCloneForgeAccounts() {
        await accounts.loadForgeAccounts()
        search.syncCloneSearchAccounts()
      },
    },
    events: {
      'forge-accounts:changed': applyForgeAccountsEvent,
      'github-auth:changed': handleGitHubAuthChanged,
    },
    // Whoever shows accounts needs them again after the backend was replaced.
    loads: { load: [accounts.loadForgeAccounts] },
    followProject({ kind, projectId }) {
      const { pullRequests } = state
      if (kind !== 'removed' && kind !== 'relocated') return
      delete pullRequests.forgeRepoByProjectId[projectId]
      delete pullRequests.forgeRepoErrorByProjectId[projectId]
    },
  }
}

export const useForges = lateArea(createForgesArea)
