import { DEFAULT_FORGE_REF } from '@shared/forge-refs.ts'
import type { GitHubAuthStatus } from '@shared/pull-requests/forge-accounts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { forgetForgePullRequests } from '../pull-requests/forget.ts'
import { openForgePage } from './open-forge-page.ts'

const USUAL_INTERVAL_S = 5

export interface GitHubSignIn {
  /** With `forceRefresh`, GitHub is asked whether it still accepts the account. */
  loadGitHubAuthStatus: (options?: { forceRefresh: boolean }) => Promise<GitHubAuthStatus | null>
  applyGitHubAuthStatus: (status: GitHubAuthStatus | null) => void
  /**
   * Begins to sign in at GitHub. Shows a code, and asks regularly whether the person has entered it there. Resolves with true if
   * that has begun.
   */
  startGitHubDeviceFlow: (options?: { openVerificationPage?: boolean }) => Promise<boolean>
  cancelGitHubDeviceFlowPoll: () => void
  signOutGitHub: () => Promise<boolean>
  handleGitHubAuthChanged: (status: GitHubAuthStatus | null) => void
}

/**
 * Identifies the signed-in account by its login and by where its token comes from. Replies that were requested under another
 * account are ignored.
 */
const identityOf = (status: GitHubAuthStatus | null) =>
  status?.authenticated ? `${status.source ?? 'oauth'} ${(status.login ?? '').toLowerCase()}` : null

export function createGitHubSignIn(state: AppState, clearGitCloneResults: () => void): GitHubSignIn {
  const { clonePicker } = state.git
  /**
   * Count the started sign-ins, the requests for the status, and the changes of the account. If a number has increased since a
   * request, its reply is outdated.
   */
  let [flows, questions, identities] = [0, 0, 0]
  let timer: ReturnType<typeof setTimeout> | undefined
  const fail = (error: unknown) => recordError(state, 'git', error)

  function cancelGitHubDeviceFlowPoll(): void {
    flows++
    clearTimeout(timer)
    clonePicker.deviceFlow = null
  }
  onAppStateReset(state, cancelGitHubDeviceFlowPoll, { detached: true })

  function applyGitHubAuthStatus(status: GitHubAuthStatus | null): void {
    if (identityOf(status) !== identityOf(clonePicker.githubAuthStatus)) identities++
    clonePicker.githubAuthStatus = status
    if (!status?.authenticated) clearGitCloneResults()
  }
  async function loadGitHubAuthStatus(options?: { forceRefresh: boolean }): Promise<GitHubAuthStatus | null> {
    if (!hasBackend()) return null
    const isCurrent = createStaleResultGuard(state)
    const [question, identity] = [++questions, identities]
    const isWanted = () => isCurrent() && question === questions && identity === identities
    clonePicker.githubAuthLoading = true
    try {
      const status = await invokeBackend('get_github_auth_status', options)
      if (!isWanted()) return null
      applyGitHubAuthStatus(status)
      return status
    } catch (error) {
      if (isWanted()) fail(error)
      return null
    } finally {
      if (question === questions) clonePicker.githubAuthLoading = false
    }
  }

  function schedulePoll(deviceCode: string, intervalSeconds: number, expiresAt: string | null): void {
    clearTimeout(timer)
    if (!deviceCode) return
    const flow = flows
    const poll = async () => {
      if (expiresAt && Date.now() >= Date.parse(expiresAt)) {
        clonePicker.deviceFlow = null
        return
      }
      try {
        const status = await invokeBackend('poll_github_device_flow', { deviceCode })
        if (flow !== flows) return
        if (!status) return schedulePoll(deviceCode, intervalSeconds, expiresAt)
        // Set the status first: watchers read it when the sign-in ends.
        applyGitHubAuthStatus(status)
        clonePicker.deviceFlow = null
      } catch (error) {
        if (flow !== flows) return
        clonePicker.deviceFlow = null
        fail(error)
      }
    }
    timer = setTimeout(() => void poll(), Math.max(1, intervalSeconds) * 1000)
  }

  return {
    loadGitHubAuthStatus,
    applyGitHubAuthStatus,
    cancelGitHubDeviceFlowPoll,
    async startGitHubDeviceFlow({ openVerificationPage = true } = {}) {
      if (!hasBackend()) return false
      cancelGitHubDeviceFlowPoll()
      const flow = flows
      try {
        const started = await invokeBackend('start_github_device_flow')
        if (flow !== flows) return false
        clonePicker.deviceFlow = started
        // The code is shown already, so the sign-in continues even if the browser can't be opened.
        if (openVerificationPage)
          await openForgePage(started.verificationUriComplete ?? started.verificationUri).catch(fail)
        if (flow !== flows) return false
        schedulePoll(started.deviceCode, started.intervalSeconds ?? USUAL_INTERVAL_S, started.expiresAt)
        return true
      } catch (error) {
        if (flow === flows) fail(error)
        return false
      }
    },
    async signOutGitHub() {
      cancelGitHubDeviceFlowPoll()
      identities++
      try {
        await invokeBackend('sign_out_github')
        clearGitCloneResults()
        forgetForgePullRequests(state, DEFAULT_FORGE_REF)
        await loadGitHubAuthStatus()
        return true
      } catch (error) {
        fail(error)
        return false
      }
    },
    handleGitHubAuthChanged(status) {
      cancelGitHubDeviceFlowPoll()
      applyGitHubAuthStatus(status)
      if (!status) void loadGitHubAuthStatus()
    },
  }
}
