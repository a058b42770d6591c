/*
 * Turns the GitHub status in the store into what a settings view shows: a badge, a detail line and
 * the action on offer. The values are computed, so they follow the store, and a status of null
 * reads as not signed in. Much depends on two separate facts: whether the token in use comes from
 * the `gh` command, and whether an OAuth login exists.
 */
import type { GitHubAuthStatus, GitHubDeviceFlow } from '@shared/pull-requests/forge-accounts.ts'
import { computed, type ComputedRef } from 'vue'
import { state } from '@/store/app/state.ts'
import { useForges } from '@/store/forges/forges-area.ts'
import { openForgePage } from '@/store/forges/open-forge-page.ts'

export interface GitHubConnectionStatus {
  githubAuthStatus: ComputedRef<GitHubAuthStatus | null>
  githubAuthLoading: ComputedRef<boolean>
  githubDeviceFlow: ComputedRef<GitHubDeviceFlow | null>
  githubMissingScopes: ComputedRef<string[]>
  githubNeedsReconnect: ComputedRef<boolean>
  githubUsingCli: ComputedRef<boolean>
  githubOauthConnected: ComputedRef<boolean>
  githubNotConfigured: ComputedRef<boolean>
  githubConnected: ComputedRef<boolean>
  /** Organisations that are only accessible with the login of the `gh` command. */
  githubCliOrgs: ComputedRef<string[]>
  statusBadge: ComputedRef<{ label: string; color: 'error' | 'warning' | 'success' | 'neutral' }>
  statusDetail: ComputedRef<string | null>
  connectAction: ComputedRef<'Connect' | 'Reconnect' | null>
  openVerificationPage: () => Promise<boolean>
  refreshGitHubAuthStatus: () => Promise<boolean>
}

export function useGitHubConnectionStatus(): GitHubConnectionStatus {
  const { loadGitHubAuthStatus } = useForges()
  const { clonePicker } = state.git
  const status = computed(() => clonePicker.githubAuthStatus)
  const isConfigured = computed(() => status.value?.clientIdConfigured ?? false)
  const missing = computed(() => status.value?.missingScopes ?? [])
  const isAuthenticated = computed(() => status.value?.authenticated ?? false)
  const usesCli = computed(() => status.value?.source === 'cli')
  // If the status doesn't say, a login counts as OAuth unless its source is 'cli'.
  const hasOauth = computed(() => status.value?.oauthConnected ?? (isAuthenticated.value && !usesCli.value))
  const isCliOnly = computed(() => usesCli.value && !hasOauth.value)
  // There is a token, but neither an account name nor an error came back for it.
  const isUnverified = computed(() => isAuthenticated.value && !status.value?.login && !status.value?.error)
  // A status with an error can still count as connected here. The badge therefore looks at the
  // error first.
  const isConnected = computed(() => isAuthenticated.value && !isUnverified.value)

  return {
    githubAuthStatus: status,
    githubAuthLoading: computed(() => clonePicker.githubAuthLoading),
    githubDeviceFlow: computed(() => clonePicker.deviceFlow),
    githubMissingScopes: missing,
    githubNeedsReconnect: computed(() => isAuthenticated.value && missing.value.length > 0),
    githubUsingCli: usesCli,
    githubOauthConnected: hasOauth,
    githubNotConfigured: computed(
      () => status.value !== null && !isConfigured.value && !usesCli.value && !hasOauth.value,
    ),
    githubConnected: isConnected,
    githubCliOrgs: computed(() => {
      const { cliLogin, cliOrgs = [], login } = status.value ?? {}
      // Logins are compared without case, so 'Ann' equals 'ann'. Two missing names don't count as
      // the same account.
      const isSame = !!cliLogin && cliLogin.toLowerCase() === login?.toLowerCase()
      // Empty while the command's own token is in use, since nothing is then out of reach of the
      // current login.
      return isConnected.value && !usesCli.value && isSame ? cliOrgs : []
    }),
    statusBadge: computed(() => {
      if (status.value?.error) return { label: 'Error', color: 'error' }
      if (isUnverified.value) return { label: 'Unverified', color: 'warning' }
      return isConnected.value
        ? { label: 'Connected', color: 'success' }
        : { label: 'Not connected', color: 'neutral' }
    }),
    statusDetail: computed(() => {
      if (isUnverified.value) return "Couldn't reach GitHub to verify the token right now."
      // Past this line the status can't be null, which the `!` below relies on.
      if (!isConnected.value) return null
      const by = usesCli.value ? 'GitHub CLI token' : 'Orvo OAuth app'
      // With the scopes 'repo' and 'gist' this gives "GitHub CLI token · repo, gist". Without
      // scopes the filter drops the empty part and its separator.
      return [by, status.value!.scopes.join(', ')].filter(Boolean).join(' · ')
    }),
    connectAction: computed(() => {
      // Without a client id there is no sign-in to offer.
      if (!isConfigured.value) return null
      if (isAuthenticated.value && !missing.value.length && !isCliOnly.value) return null
      // A login by the command alone gets 'Connect' even if scopes are missing, as there is no
      // OAuth login to renew.
      return missing.value.length && !isCliOnly.value ? 'Reconnect' : 'Connect'
    }),
    async openVerificationPage() {
      const flow = clonePicker.deviceFlow
      return openForgePage(flow?.verificationUriComplete ?? flow?.verificationUri)
    },
    // Asks for a fresh status. A result of null becomes false.
    refreshGitHubAuthStatus: async () => (await loadGitHubAuthStatus({ forceRefresh: true })) !== null,
  }
}
