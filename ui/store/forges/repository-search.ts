/*
 * Searches the repositories of the connected accounts for the clone step of the dialog that adds a
 * project. The accounts come from the stored list and from the GitHub sign-in status, and without
 * one nothing is asked. Results, warnings, the loading flag and the error are kept in the clone
 * picker's state. A counter shared by searching, cancelling and clearing decides whether a reply
 * may still be stored.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { DEFAULT_FORGE_REF, isDefaultForgeRef, isSameForge, resolveForgeRef } from '@shared/forge-refs.ts'
import type { ForgeAccount, ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'

/** An account whose repositories can be searched. There is at most one for each forge. */
export interface CloneAccount extends ForgeOrigin {
  login: string
  source: ForgeAccount['source']
}

export const isClonePickerOpen = ({ addProject }: Pick<AppState, 'addProject'>): boolean =>
  addProject.open && addProject.step === 'clone'

export function listCloneAccounts({
  forgeAccounts,
  git,
}: Pick<AppState, 'forgeAccounts' | 'git'>): CloneAccount[] {
  const accounts: CloneAccount[] = []
  // The first account in the list wins if several belong to the same forge.
  for (const { login, source, ...account } of forgeAccounts.list ?? [])
    if (!accounts.some(one => isSameForge(one, account)))
      accounts.push({ ...resolveForgeRef(account), login, source })
  const { githubAuthStatus: github } = git.clonePicker
  // The sign-in status only fills a gap: with a listed account on the default forge, it adds
  // nothing.
  if (github?.authenticated && !accounts.some(isDefaultForgeRef))
    accounts.push({ ...DEFAULT_FORGE_REF, login: github.login ?? '', source: github.source ?? 'oauth' })
  return accounts
}

export interface RepositorySearch {
  searchForgeRepositories: (text: string, options?: { limit?: number }) => Promise<void>
  /** Ends the current search. Its reply is ignored, and the results shown so far stay. */
  cancelGitCloneSearch: () => void
  clearGitCloneResults: () => void
  syncCloneSearchAccounts: () => void
}

export function createRepositorySearch(state: AppState): RepositorySearch {
  const { clonePicker } = state.git
  let searches = 0

  function cancelGitCloneSearch(): void {
    searches++
    Object.assign(clonePicker, { forgeRepositoriesLoading: false, searchError: null })
  }
  function clearGitCloneResults(): void {
    cancelGitCloneSearch()
    Object.assign(clonePicker, { forgeRepositories: [], forgeRepositoryWarnings: [] })
  }
  return {
    cancelGitCloneSearch,
    clearGitCloneResults,
    syncCloneSearchAccounts() {
      if (!listCloneAccounts(state).length) clearGitCloneResults()
    },
    async searchForgeRepositories(text, { limit } = {}) {
      if (!hasBackend()) return
      // Without accounts the old results go too, whereas a closed picker only ends the search and
      // keeps them.
      if (!listCloneAccounts(state).length) return clearGitCloneResults()
      if (!isClonePickerOpen(state)) return cancelGitCloneSearch()
      const search = ++searches
      const isCurrent = () => search === searches && isClonePickerOpen(state)
      Object.assign(clonePicker, { forgeRepositoriesLoading: true, searchError: null })
      try {
        // Text that is empty or only spaces is sent as null.
        const found = await invokeBackend('list_forge_repositories', { query: text.trim() || null, limit })
        if (!isCurrent()) return
        clonePicker.forgeRepositories = found.repositories
        clonePicker.forgeRepositoryWarnings = found.warnings
      } catch (error) {
        if (!isCurrent()) return
        clonePicker.searchError = toErrorMessage(error)
        recordError(state, 'git', error, { silent: true })
      } finally {
        // Compares only the number, so closing the picker doesn't leave the flag set. If search 2
        // has started, the end of search 1 must not clear the flag, because search 2 is still
        // loading.
        if (search === searches) clonePicker.forgeRepositoriesLoading = false
      }
    },
  }
}
