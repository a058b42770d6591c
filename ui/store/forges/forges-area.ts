/*
 * Joins forge accounts, their checks, capabilities, the GitHub sign-in and the repository search
 * into one store area over the same app state. Callers get the operations of these parts merged
 * into one object, while two events lead to handlers that keep the parts in step. The sign-in is
 * handed a function of the search, so that losing the GitHub account also empties the results
 * found for cloning.
 */
import type { ForgeAccount } from '@shared/pull-requests/forge-accounts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import { createForgeAccountChecks, type ForgeAccountChecks } from './forge-account-checks.ts'
import { createForgeAccountsStore, type ForgeAccountsStore } from './forge-accounts.ts'
import { createForgeCapabilitiesStore, type ForgeCapabilitiesStore } from './forge-capabilities.ts'
import { createGitHubSignIn, type GitHubSignIn } from './github-sign-in.ts'
import { createRepositorySearch, type RepositorySearch } from './repository-search.ts'

export interface ForgesOperations
  extends
    ForgeAccountsStore,
    ForgeAccountChecks,
    ForgeCapabilitiesStore,
    Omit<GitHubSignIn, 'handleGitHubAuthChanged'>,
    RepositorySearch {
  loadCloneForgeAccounts: () => Promise<void>
}

function createForgesArea(state: AppState): StoreArea<ForgesOperations> {
  const search = createRepositorySearch(state)
  // The handler is taken out here because it serves the event below and isn't among the
  // operations.
  const { handleGitHubAuthChanged, ...github } = createGitHubSignIn(state, search.clearGitCloneResults)
  const accounts = createForgeAccountsStore(state)
  const capabilities = createForgeCapabilitiesStore(state)

  function applyForgeAccountsEvent(list: ForgeAccount[]): void {
    accounts.applyForgeAccounts(list)
    // Reads the account list from the state, so the new list must be applied first.
    search.syncCloneSearchAccounts()
    void capabilities.refreshForgeCapabilities()
  }
  return {
    operations: {
      ...accounts,
      ...createForgeAccountChecks(),
      ...capabilities,
      ...github,
      ...search,
      async loadCloneForgeAccounts() {
        await accounts.loadForgeAccounts()
        search.syncCloneSearchAccounts()
      },
    },
    events: {
      'forge-accounts:changed': applyForgeAccountsEvent,
      'github-auth:changed': handleGitHubAuthChanged,
    },
    // Runs at startup and after each restart of the backend.
    loads: { load: [accounts.loadForgeAccounts] },
  }
}

export const useForges = lateArea(createForgesArea)
