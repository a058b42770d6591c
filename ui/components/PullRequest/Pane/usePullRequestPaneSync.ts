/*
 * Keeps a pull request pane in step with its local checkouts. The paths of the current notices
 * decide which worktrees are watched, and a change in one of them starts a new read, which can
 * change the notices in turn. Resolving a divergence goes to the runner and reloads the tabs after
 * a force push. Resolving and dismissing both end by restoring the focus, since the notice that
 * held it may be gone.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { type ComputedRef, nextTick, watch } from 'vue'
import type { PullRequestCheckout } from '@/model/pull-requests/checkouts/checkout-sync.ts'
import { offeredPullRequestTabs, type PullRequestPaneTab } from '@/model/pull-requests/pane-view-state.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { type GitWorktreeChangedNotice, subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'
import { usePullRequestCheckoutSyncState } from '@/store/pull-requests/checkout-sync.ts'
import { usePullRequestCheckoutSyncRunner } from '../CheckoutSync/usePullRequestCheckoutSyncRunner.ts'
import { type PullRequestSyncNoticeItem, usePullRequestSyncNotices } from './usePullRequestSyncNotices.ts'

export function usePullRequestPaneSync(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  activeTab: () => PullRequestPaneTab
  /** Returns the function that reloads a tab, or undefined if this tab wasn't opened yet. */
  reloadOf: (tab: PullRequestPaneTab) => (() => Promise<unknown>) | undefined
  paneElement: () => HTMLElement | null | undefined
  focusActiveTab: () => unknown
}): {
  notices: ComputedRef<PullRequestSyncNoticeItem[]>
  announcement: ComputedRef<string>
  resolveSync: (checkout: PullRequestCheckout) => Promise<boolean>
  dismissSync: (path: string) => void
} {
  const { activeTab, focusActiveTab, pullId, paneElement, projectId, reloadOf } = source
  const { announcement, notices } = usePullRequestSyncNotices({ projectId, pullId })
  const state = usePullRequestCheckoutSyncState()
  const { resolveDivergence, syncOnOpen } = usePullRequestCheckoutSyncRunner()

  /** After a commit or stash, reads the state of the checkouts again. "Resolve" may have become possible. */
  function lookAgain({ refsChanged }: GitWorktreeChangedNotice): void {
    const [project, pull] = [projectId(), pullId()]
    // Only an explicit false is skipped. A notice that leaves refsChanged undefined still leads to
    // a new read.
    if (refsChanged === false || !project || pull === null) return
    // Comes before syncOnOpen, so that no time of an earlier read is on record when it starts.
    state.set(project, pull, { statusReadAtMs: null })
    void syncOnOpen(project, pull)
  }
  // Watches a joined string instead of the array, so that rebuilt notices with the same paths
  // don't renew the subscriptions. Paths can't contain the NUL character, which makes it a clear
  // separator.
  watch(
    () => notices.value.map(({ checkout }) => checkout.path).join('\0'),
    (paths, _, onCleanup) => {
      // Without notices, split still returns one empty string. The checks here and in the cleanup
      // skip it.
      const ends = paths.split('\0').map(path => path && subscribeGitWorktreeChanges(path, lookAgain))
      onCleanup(() => ends.forEach(end => end && end()))
    },
    { immediate: true },
  )

  const tellFailure = (title: string, error: unknown) =>
    useToastQueue().add({
      title,
      description: toErrorMessage(error),
      color: 'error',
      icon: 'i-lucide-git-pull-request',
    })
  /** If the focused notice has disappeared, focuses the next one, or else the tab. */
  async function restoreFocus(): Promise<void> {
    // The notice leaves the DOM only when Vue has rendered the change.
    await nextTick()
    const { activeElement, body } = document
    // Focus on an element that is still in the document is left alone. When a focused element is
    // removed, the browser falls back to the body.
    if (activeElement?.isConnected && activeElement !== body) return
    const next = ['[data-sync-resolve]', '[data-sync-dismiss]']
      .map(selector => paneElement()?.querySelector<HTMLElement>(selector))
      .find(Boolean)
    if (next) next.focus()
    else focusActiveTab()
  }
  /** Reloads all tabs after a force push, starting with the visible one. */
  async function reloadTabs(): Promise<void> {
    const shown = activeTab()
    // Tabs reload one after another, and those not opened yet are skipped. A failure ends the
    // loop, so the remaining tabs keep their old content.
    for (const tab of [shown, ...offeredPullRequestTabs.filter(other => other !== shown)])
      await reloadOf(tab)?.()
  }

  return {
    notices,
    announcement,
    async resolveSync(checkout) {
      const [project, pull] = [projectId(), pullId()]
      if (!project || pull === null) return false
      try {
        const choice = await resolveDivergence(project, pull, checkout)
        // If reloading fails, only report this. The push itself has succeeded, and the person must not repeat it.
        if (choice === 'forcePush')
          await reloadTabs().catch(error => tellFailure('Could not reload the pull request', error))
        // Null from the runner becomes false. Any other choice gives true, even if the reload
        // failed.
        return choice !== null
      } catch (error) {
        tellFailure('Could not resolve the diverged checkout', error)
        return false
      } finally {
        void restoreFocus()
      }
    },
    dismissSync(path) {
      const [project, pull] = [projectId(), pullId()]
      if (project && pull !== null) state.dismiss(project, pull, path)
      void restoreFocus()
    },
  }
}
