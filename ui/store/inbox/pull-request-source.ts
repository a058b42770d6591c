/*
 * Feeds the inbox with items built from the pull request signals of each project, and tells why an
 * item has gone. The signals decide both which items exist and which projects count as loaded. The
 * reason is instead looked up in the loaded details and lists, so it stays general when neither
 * holds an answer.
 */
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import { computed } from 'vue'
import { projectScopedKey, pullRequestKey, pullRequestKeyBase } from '@/model/app/keys.ts'
import type { InboxItem, UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { PR_INBOX_KEY_PATTERN } from '@/model/inbox/pull-request-entries.ts'
import { buildPullRequestItems } from '@/model/inbox/pull-request-items.ts'
import type { InboxResolutionReason } from '@/model/inbox/resolutions.ts'
import { computedEach } from '../app/computed-each.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxSource } from './inbox-source.ts'

const PREFIX = 'pr:'
const LISTS = ['reviewRequested', 'assigned', 'yours', 'allOpen']

export function createPullRequestSource({ state }: Pick<Velmora, 'state'>): InboxSource {
  const { pullRequests } = state
  const itemsOf = computedEach(buildPullRequestItems)
  const items = computed<readonly UndatedInboxItem[]>(before =>
    keepEqualItems(before, Object.values(pullRequests.signalsByProjectId).flatMap(itemsOf)),
  )

  /**
   * Returns a loaded pull request. Undefined if the project's pull requests aren't loaded, null if they are, but without this
   * one.
   */
  function findPullRequest(projectId: string, pullId: PullRequestId): PullRequestSummary | null | undefined {
    // Details are tried first, as they are enough on their own: the pull request is found even if
    // no list of its project is loaded.
    const detail = pullRequests.detailsByKey[pullRequestKey(projectId, pullId)]
    if (detail) return detail.summary
    const lists = LISTS.flatMap(name => pullRequests.listsByKey[projectScopedKey(projectId, name)] ?? [])
    for (const list of lists) {
      const found = list.pullRequests.find(({ number }) => pullRequestId({ ...list, number }) === pullId)
      if (found) return found
    }
    return lists.length ? null : undefined
  }
  function explain({ kind, source }: InboxItem): InboxResolutionReason {
    if (kind !== 'prReviewRequested' && kind !== 'prChecksFailing') return 'aged'
    if (source.kind !== 'pullRequest') return 'resolved'
    const found = findPullRequest(source.projectId, source.pullId)
    if (found === undefined) return 'resolved'
    // Null ends up here too, as its state reads as undefined: a pull request that is in none of
    // the loaded lists counts as closed. The check for undefined must come first, or a project
    // with nothing loaded would also give "closed".
    if (found?.state !== 'open' || found.merged) return 'closed'
    return kind === 'prReviewRequested' ? 'reviewSubmitted' : 'checksPassed'
  }
  return {
    prefixes: [PREFIX],
    items: () => items.value,
    isLoaded(key) {
      // A key that doesn't match the pattern counts as not loaded.
      const found = PR_INBOX_KEY_PATTERN.exec(key.slice(PREFIX.length))?.[1]
      return !!found && pullRequestKeyBase(found) in pullRequests.signalsByProjectId
    },
    loadedParts: () => Object.keys(pullRequests.signalsByProjectId),
    explain,
  }
}
