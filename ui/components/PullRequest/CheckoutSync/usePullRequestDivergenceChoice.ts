/*
 * Turns a diverged checkout into a confirmed choice, or null if the person cancels or the state no
 * longer fits. It first rejects checkouts with outdated counts, then opens the dialog. A force
 * push is confirmed against the head known before the dialog opened, while rebase and reset first
 * read the checkouts again. Nothing in the repository is changed here; the caller carries out the
 * choice with the checkout returned.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { useOverlay } from '@nuxt/ui/composables'
import type { PullRequestCheckout } from '@/model/pull-requests/checkouts/checkout-sync.ts'
import {
  countChangedMessage,
  describeCheckoutLocation,
  describePullRequestHead,
  formatCommitCount,
  resetConfirmation,
  trackedChangesMessage,
  unconfirmedStateMessage,
} from '@/model/pull-requests/checkouts/checkout-sync-texts.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { projectForgeLabel } from '@/store/forges/forge-repos.ts'
import {
  usePullRequestCheckoutSync,
  usePullRequestCheckoutSyncState,
} from '@/store/pull-requests/checkout-sync.ts'
import type { PullRequestActionFlow } from '../pull-request-action-flow.ts'
import PullRequestSyncDialog from './PullRequestSyncDialog.vue'

export type DivergenceChoice = 'rebase' | 'reset' | 'forcePush'
/**
 * A force push carries the head that it expects to replace, so that the update can be tied to the
 * commit the person saw.
 */
export type ConfirmedChoice =
  | { kind: 'rebase' | 'reset'; checkout: PullRequestCheckout }
  | { kind: 'forcePush'; checkout: PullRequestCheckout; expectedHeadSha: string }

/** Asks how to resolve a diverged checkout, and checks that its state is still the one that the person saw. */
export function usePullRequestDivergenceChoice({ refuse }: Pick<PullRequestActionFlow, 'refuse'>): {
  chooseAndConfirm: (
    projectId: string,
    pullId: PullRequestId,
    checkout: PullRequestCheckout,
  ) => Promise<ConfirmedChoice | null>
} {
  const overlay = useOverlay()
  const client = usePullRequestCheckoutSync()
  const sync = usePullRequestCheckoutSyncState()
  // Shows the reason and gives null, so that callers can return it in one step.
  const decline = (title: string) => refuse(title) || null

  /** Reads the state of the checkouts again. Results of earlier fast-forwards are kept, because reading doesn't return them. */
  async function readFreshCheckout(projectId: string, pullId: PullRequestId, path: string) {
    const status = await client.readCheckouts(projectId, pullId)
    if (!status) return null
    const before = sync.get(projectId, pullId)?.checkouts ?? []
    const checkouts = status.checkouts.map((checkout): PullRequestCheckout => {
      // Matched by path. The key is added only if an earlier result exists.
      const fastForward = before.find(known => known.path === checkout.path)?.fastForward
      return { ...checkout, ...(fastForward && { fastForward }) }
    })
    sync.recordRead(projectId, pullId, { ...status, checkouts })
    // Also null if the checkout is no longer among those read. Callers treat this like a failed
    // read.
    return checkouts.find(checkout => checkout.path === path) ?? null
  }

  return {
    async chooseAndConfirm(projectId, pullId, checkout) {
      const location = describeCheckoutLocation(checkout)
      const authorLogin = client.pullRequestAuthor(projectId, pullId)
      // The commit with which the shown checkout was compared. Another pane may load a newer one while the dialog is open.
      const { headSha = null, staleCheckoutPaths = [] } = sync.get(projectId, pullId) ?? {}
      // These paths are set after a force push from another checkout, which replaced the commit
      // behind the counts.
      if (staleCheckoutPaths.includes(checkout.path))
        return decline(
          `Refresh this pull request before resolving ${location}: another checkout has moved its head since these counts were read.`,
        )
      const dialog = overlay.create(PullRequestSyncDialog, { destroyOnClose: true })
      const kind = await dialog.open({ pullId, authorLogin, checkout }).result
      if (!kind) return null

      if (kind === 'forcePush') {
        // The head is null after a recount during a refresh, for example. Then there is no commit
        // to expect.
        if (!headSha) return decline('Refresh this pull request before force-pushing over it.')
        const count = formatCommitCount(checkout.remoteAhead)
        const confirmed = await askConfirmation({
          title: `Overwrite ${count} on ${projectForgeLabel(projectId)}?`,
          description: `Force-pushing ${location} makes its commits ${describePullRequestHead(pullId, authorLogin)}, discarding the ${count} already there. Those may not be yours, and they are not in your reflog.`,
          confirmLabel: 'Force-push',
          confirmColor: 'error',
        })
        return confirmed === true ? { kind, checkout, expectedHeadSha: headSha } : null
      }

      // The dialog may have been open for long, so the counts shown in it could be outdated.
      const fresh = await readFreshCheckout(projectId, pullId, checkout.path)
      if (!fresh) return decline(unconfirmedStateMessage(checkout))
      if (fresh.trackedDirty) return decline(trackedChangesMessage(fresh))
      // Rebase keeps the local commits, so it needs neither an equal count nor a second
      // confirmation.
      if (kind === 'rebase') return { kind, checkout: fresh }
      // A reset discards local commits, so their number must be the one shown. If the dialog
      // showed 2 and the new read finds 3, the reset is declined.
      if (fresh.localAhead !== checkout.localAhead)
        return decline(countChangedMessage(checkout, checkout.localAhead, fresh.localAhead))
      const confirmed = await askConfirmation(resetConfirmation(fresh, pullId, authorLogin))
      return confirmed === true ? { kind, checkout: fresh } : null
    },
  }
}
