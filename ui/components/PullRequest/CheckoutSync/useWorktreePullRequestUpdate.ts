/*
 * Brings the branch of a linked worktree up to the head of its pull request. It tries a
 * fast-forward first and offers a rebase if local commits stand in the way. Each attempt goes
 * through move, which calls the client and hands the outcome to settle, so that the shared sync
 * state follows without a new status read. tellPlain ends the flow for outcomes that leave nothing
 * to choose. The result is true if the checkout was updated or was already current, and false
 * otherwise, including when the person declines.
 */
import { projectPullRequestId } from '@/model/pull-requests/references.ts'
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSyncMode, PullRequestSyncOutcome } from '@shared/pull-requests/checkouts.ts'
import type { PullRequestCheckout } from '@/model/pull-requests/checkouts/checkout-sync.ts'
import { formatCommitCount, undoHint } from '@/model/pull-requests/checkouts/checkout-sync-texts.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { state } from '@/store/app/state.ts'
import {
  usePullRequestCheckoutSync,
  usePullRequestCheckoutSyncState,
} from '@/store/pull-requests/checkout-sync.ts'
import { createPullRequestActionFlow } from '../pull-request-action-flow.ts'
import { useCheckoutToasts } from './useCheckoutToasts.ts'
import { CHECKOUT_SYNC_ACTION } from './usePullRequestCheckoutSyncRunner.ts'

export function useWorktreePullRequestUpdate(): {
  updateFromPullRequest: (projectId: string, worktreePath: string) => Promise<boolean>
} {
  const client = usePullRequestCheckoutSync()
  const sync = usePullRequestCheckoutSyncState()
  const { guard } = createPullRequestActionFlow(useToastQueue())
  const { tell, tellFailure } = useCheckoutToasts()

  // Patches the stored checkout from the outcome. It does nothing if the pull request has no
  // entry, if the entry doesn't list this path, or after a reset.
  function settle(
    projectId: string,
    pullId: PullRequestId,
    path: string,
    outcome: PullRequestSyncOutcome,
  ): void {
    const entry = sync.get(projectId, pullId)
    const known = entry?.checkouts.find(checkout => checkout.path === path)
    if (!entry || !known || outcome.kind === 'reset') return
    // Leaves out fastForward, so that an earlier 'refused' doesn't outlive a successful update.
    // The dirty and refused cases start from known instead and keep its other values.
    const { fastForward: _, ...rest } = known
    // For example, a refused move with localAhead 2 and remoteAhead 3 stores both counts and
    // 'refused'. A later 'updated' sets remoteAhead to 0 and dirty to false, but leaves localAhead
    // at 2.
    const next: PullRequestCheckout =
      outcome.kind === 'dirty'
        ? { ...known, dirty: true }
        : outcome.kind === 'notFastForward'
          ? {
              ...known,
              localAhead: outcome.localAhead,
              remoteAhead: outcome.remoteAhead,
              fastForward: 'refused',
            }
          : { ...rest, dirty: false, remoteAhead: 0 }
    // Finds the checkout by identity, which works because known comes from this same array. The
    // read time is cleared after each patch, the head SHA only after a refused fast-forward.
    sync.set(projectId, pullId, {
      checkouts: entry.checkouts.map(checkout => (checkout === known ? next : checkout)),
      statusReadAtMs: null,
      ...(outcome.kind === 'notFastForward' && { headSha: null }),
    })
  }

  return {
    async updateFromPullRequest(projectId, worktreePath) {
      const worktree = state.git.linkedWorktrees[projectId]?.find(({ path }) => path === worktreePath)
      if (!worktree?.pullRequest) return false
      const { pullRequest, pullRequestRepo } = worktree
      const pullId = projectPullRequestId(state, projectId, pullRequest, pullRequestRepo)

      // Without a result, the stored state stays as it was and the caller stops. After a refused
      // fast-forward, the state is already patched when the question appears, so it is right even
      // if the person declines.
      async function move(mode: PullRequestSyncMode) {
        const result = await client.updateCheckout({
          projectId,
          pullId,
          checkout: { path: worktreePath, kind: 'environment' },
          mode,
          onError: tellFailure('i-lucide-triangle-alert'),
        })
        if (result) settle(projectId, pullId, worktreePath, result.outcome)
        return result
      }
      /** Reports an outcome in a toast if the person needn't choose anything. Returns null for other outcomes. */
      function tellPlain({ kind }: PullRequestSyncOutcome): boolean | null {
        if (kind === 'dirty')
          tell({
            title: 'Uncommitted changes',
            color: 'warning',
            icon: 'i-lucide-triangle-alert',
            text: ['Commit or stash your changes before updating from the pull request.'],
          })
        if (kind === 'upToDate')
          tell({
            title: 'Already up to date',
            color: 'neutral',
            icon: 'i-lucide-check',
            text: ['This environment is already on the pull request head.'],
          })
        // True and false are final answers for the caller. Null, as for 'updated' or
        // 'notFastForward', means that the caller has to go on.
        return kind === 'upToDate' || (kind === 'dirty' ? false : null)
      }

      return await guard(CHECKOUT_SYNC_ACTION, projectId, pullId, async () => {
        const moved = await move('fastForward')
        if (!moved) return false
        const plain = tellPlain(moved.outcome)
        // Compares with null because false is an answer, too: a dirty checkout must end here and
        // not reach the rebase question.
        if (plain !== null) return plain
        if (moved.outcome.kind === 'updated') {
          const text = [`Fast-forwarded ${formatCommitCount(moved.outcome.commits)}.`]
          tell({
            title: 'Updated from pull request',
            color: 'success',
            icon: 'i-lucide-arrow-down-to-line',
            text,
          })
          return true
        }
        // Past this line only a refused fast-forward is left, so both commit counts can be read
        // from the outcome.
        if (moved.outcome.kind !== 'notFastForward') return false

        const local = formatCommitCount(moved.outcome.localAhead)
        const remote = formatCommitCount(moved.outcome.remoteAhead)
        const confirmed = await askConfirmation({
          title: 'Rebase onto the pull request head?',
          description: `${client.describePullRequest(projectId, pullId)} has ${remote} this environment does not. Rebasing replays your ${local} on top of them, which rewrites this branch.`,
          confirmLabel: 'Rebase',
          confirmColor: 'warning',
        })
        // Anything but an explicit yes leaves the branch as it is.
        if (confirmed !== true) return false
        const rebased = await move('rebase')
        if (!rebased) return false
        // The checkout may have changed while the question was open. Dirty gives false and up to
        // date gives true, each with its toast; another outcome has no plain answer and becomes
        // false.
        if (rebased.outcome.kind !== 'updated') return tellPlain(rebased.outcome) ?? false
        // The local count still comes from the refused fast-forward, while the other count and the
        // SHA for the undo hint come from the rebase.
        const text = [
          `Replayed your ${local} on top of ${formatCommitCount(rebased.outcome.commits)}.`,
          undoHint(rebased.previousSha),
        ]
        tell({ title: 'Rebased onto pull request', color: 'success', text })
        return true
      })
    },
  }
}
