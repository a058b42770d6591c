/*
 * Keeps the list of forge accounts in the app state and sends changes to accounts to the backend.
 * The list is written in one place, which serves both loaded replies and lists passed in from
 * outside. A counter of those writes decides whether a loaded reply is still newer than what the
 * state holds. Removing an account or changing its projects doesn't touch the list, so the new
 * list has to arrive through one of these two ways.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { resolveForgeRef } from '@shared/forge-refs.ts'
import type {
  ForgeAccount,
  ForgeOrigin,
  ForgeTokenHint,
  NamedForgeAccount,
} from '@shared/pull-requests/forge-accounts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import { createSharedCalls } from '../app/shared-calls.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { forgetForgePullRequests } from '../pull-requests/forget.ts'

const SOURCE = 'forge-accounts'

export interface ForgeAccountsStore {
  /** Loads the accounts. Resolves with null on failure. Concurrent calls share one request. */
  loadForgeAccounts: () => Promise<ForgeAccount[] | null>
  applyForgeAccounts: (accounts: ForgeAccount[]) => void
  removeForgeAccount: (account: NamedForgeAccount) => Promise<boolean>
  setForgeAccountProjects: (account: ForgeAccount, projectIds: string[]) => Promise<void>
  /** Asks the forge whether the account's token is still valid. Resolves with null on failure. */
  validateForgeAccount: (account: NamedForgeAccount) => Promise<ForgeAccount | null>
  loadForgeTokenHint: (origin: ForgeOrigin) => Promise<ForgeTokenHint | null>
}

export function createForgeAccountsStore(state: AppState): ForgeAccountsStore {
  const { forgeAccounts } = state
  const calls = createSharedCalls<ForgeAccount[] | null>()
  /** Counts how often the list of accounts has changed. A reply that was requested before the last change is outdated. */
  let changes = 0
  onAppStateReset(state, calls.forget, { detached: true })

  function applyForgeAccounts(accounts: ForgeAccount[]): void {
    // Anything other than an array is ignored, and the current list and error stay.
    if (!Array.isArray(accounts)) return
    // Has to be counted for each new list, otherwise a load that began earlier would overwrite it
    // with older accounts.
    changes++
    Object.assign(forgeAccounts, { list: accounts, error: null })
  }
  async function load(): Promise<ForgeAccount[] | null> {
    const isCurrent = createStaleResultGuard(state)
    // If the counter is 3 here and a list is applied during the request, it is 4 when the reply
    // arrives. The reply is then dropped, and the caller gets the applied list.
    const before = changes
    forgeAccounts.loading = true
    try {
      const accounts = await invokeBackend('list_forge_accounts')
      // This guard concerns the app state as a whole, while the counter only concerns the list.
      if (!isCurrent()) return null
      if (changes === before) applyForgeAccounts(accounts)
      return forgeAccounts.list
    } catch (error) {
      if (!isCurrent()) return null
      forgeAccounts.error = toErrorMessage(error)
      // The message is already in the account state, so it is recorded silently.
      recordError(state, SOURCE, error, { silent: true })
      return null
    } finally {
      forgeAccounts.loading = false
    }
  }

  return {
    applyForgeAccounts,
    // All callers use the same key, so they join the request under way. Without a backend, nothing
    // is requested and the state stays as it is.
    loadForgeAccounts: () => (hasBackend() ? calls.share('', load) : Promise.resolve(null)),
    async removeForgeAccount({ login, ...ref }) {
      const origin = resolveForgeRef(ref)
      try {
        await invokeBackend('remove_forge_account', { ...origin, ...(login && { login }) })
        // Reached only if the backend has removed the account. After a failure, the pull requests
        // of this forge are kept.
        forgetForgePullRequests(state, origin)
        return true
      } catch (error) {
        recordError(state, SOURCE, error)
        return false
      }
    },
    // Resolves after a failure, too, which is only recorded. The caller can't tell from the
    // promise whether the projects were saved.
    async setForgeAccountProjects({ forge, instance, login }, projectIds) {
      try {
        await invokeBackend('set_forge_account_projects', { forge, instance, login, projectIds })
        forgetForgePullRequests(state, { forge, instance })
      } catch (error) {
        recordError(state, SOURCE, error)
      }
    },
    // Returns the checked account without putting it into the list.
    async validateForgeAccount({ forge, instance, login }) {
      try {
        return await invokeBackend('validate_forge_account', { forge, instance, ...(login && { login }) })
      } catch (error) {
        recordError(state, SOURCE, error)
        return null
      }
    },
    async loadForgeTokenHint({ forge, instance }) {
      if (!hasBackend()) return null
      try {
        return await invokeBackend('get_forge_token_hint', { forge, instance })
      } catch (error) {
        // A missing hint is no reason to disturb the person, so the failure is recorded silently
        // and the caller gets null.
        recordError(state, SOURCE, error, { silent: true })
        return null
      }
    },
  }
}
