/*
 * Builds the preview of a pull request, for its own pane and for that of its diff alike. What is
 * known of a pull request is spread over several maps of the state, which share one key and may
 * each lack an entry. The preview combines whatever is there, and for values such as the checks it
 * asks the more specific source first and the loaded lists last. It thus shows something useful
 * before the details have arrived.
 */
import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { replaceEmojiShortcodes } from '@/model/app/emoji/emoji-short-codes.ts'
import { projectScopedKey, pullRequestKey } from '@/model/app/keys.ts'
import { markdownToExcerpt } from '@/model/app/texts/safe-markdown.ts'
import { REVIEW_COMMENTS, sanitizeReviewDrafts } from '@/model/pull-requests/review/review-drafts.ts'
import {
  findInList,
  findPullRequestSummary,
  unwrapPullRequestSummary,
} from '@/model/pull-requests/summaries.ts'
import {
  type BadgeTone,
  getChecksBadge,
  getPullRequestStateBadge,
  getReviewDecisionBadge,
  isSpinningBadge,
  type ToneBadge,
} from '@/model/pull-requests/tone-badges.ts'
import {
  type TinyPaneFacts,
  type TinyPanePillSpec,
  type TinyPaneTone,
} from '@/model/workspace/panes/tiny-pane.ts'

type PullRequestPane = PullRequestBinding | PullRequestDiffBinding
type State = Pick<AppState, 'paneDrafts' | 'pullRequests'>

/** Finds the pull request in the loaded lists. The entry there has details such as the checks. */
function findInLists(
  { pullRequests }: State,
  projectId: string,
  pullId: PullRequestId,
): PullRequestSummary | null {
  // The order of the filters decides which entry is used if several lists hold the pull request.
  for (const filter of PULL_REQUEST_FILTERS) {
    const found = findInList(pullRequests.listsByKey[projectScopedKey(projectId, filter)], pullId)
    if (found) return found
  }
  return null
}

/**
 * Tones that are missing here become "neutral" at the chip.
 */
const CHIP_TONES: Partial<Record<BadgeTone, TinyPaneTone>> = {
  success: 'success',
  error: 'error',
  warning: 'warning',
  merged: 'primary',
}
/**
 * Returns a list so that a missing badge spreads into no pill at all. A spinning badge is running
 * whatever its tone is; otherwise success becomes done, error becomes failed, and any other tone,
 * such as warning, becomes pending.
 */
function badgeToPill(badge: ToneBadge | null): TinyPanePillSpec[] {
  if (!badge) return []
  const states = { success: 'done', error: 'failed' } as const
  const state = isSpinningBadge(badge) ? 'running' : states[badge.tone as keyof typeof states]
  return [{ text: badge.label, state: state ?? 'pending' }]
}

export function buildPullRequestTinyPaneFacts(state: State, pane: PullRequestPane): TinyPaneFacts {
  const { projectId, repoFullName } = pane
  const pullId = boundPullRequestId(state, pane)
  const { checksByKey, detailsByKey, diffsByKey, loadingDetailKeys, reviewThreadsByKey, viewedFilesByKey } =
    state.pullRequests
  const key = pullRequestKey(projectId, pullId)
  const detail = detailsByKey[key]
  const summary = unwrapPullRequestSummary(findPullRequestSummary(state, projectId, pullId))
  const listed = findInLists(state, projectId, pullId)
  const badge = summary && getPullRequestStateBadge(summary)

  const threads = reviewThreadsByKey[key]
  // The loaded threads are counted first, then the two summaries are asked. Zero is a real answer
  // that ?? keeps: if all threads are resolved, the pill reads "0 open", while an unknown count
  // leaves out the pill.
  const open =
    threads?.threads.filter(({ isResolved }) => !isResolved).length ??
    summary?.unresolvedThreads ??
    listed?.unresolvedThreads
  const files = diffsByKey[key]?.files
  const viewed = viewedFilesByKey[key]?.viewedPaths
  const total = files?.length ?? detail?.changedFiles ?? 0
  // With the files at hand, only viewed paths that are part of the diff count. Without them, the
  // number of viewed paths is capped at the total, so that progress can't pass its end: seven
  // viewed paths with five changed files give 5 of 5.
  const done = files
    ? files.filter(({ path }) => viewed?.includes(path)).length
    : Math.min(viewed?.length ?? 0, total)
  // A draft is addressed by a path that starts with its kind and its owner. Comparing the owner
  // with the key keeps drafts for other pull requests out of this preview.
  const waiting = state.paneDrafts.find(
    ({ path: [kind, owner] }) => kind === REVIEW_COMMENTS && owner === key,
  )
  // Counted after sanitizing, so that entries dropped there aren't announced. Zero leaves out the
  // strip.
  const pending = sanitizeReviewDrafts(waiting?.value).length
  // A plus sign after the open threads, as in "3+ open", means that the list of threads was
  // truncated. Progress needs both a record of viewed files and a total above zero, so an empty
  // diff shows no bar.
  return {
    loading: loadingDetailKeys.has(key),
    chip: badge
      ? { text: badge.label, icon: badge.icon, tone: CHIP_TONES[badge.tone] ?? 'neutral' }
      : undefined,
    headline: summary ? replaceEmojiShortcodes(summary.title) : undefined,
    headlineLines: 2,
    excerpt: (detail && markdownToExcerpt(detail.body)) || undefined,
    pills: [
      ...badgeToPill(getChecksBadge(checksByKey[key]?.status ?? summary?.checks ?? listed?.checks)),
      ...badgeToPill(getReviewDecisionBadge(summary?.reviewDecision ?? listed?.reviewDecision)),
      ...(open === undefined || open === null
        ? []
        : [{ text: `${open}${threads?.truncated ? '+' : ''} open`, state: 'pending' as const }]),
    ],
    progress: viewed && total ? { done, total } : undefined,
    strip: pending
      ? { text: pluralizeCount(pending, 'pending comment'), tone: 'primary', icon: 'i-lucide-message-square' }
      : undefined,
    footer: {
      ...(detail && { counts: detail, files: detail.changedFiles }),
      end: repoFullName,
    },
  }
}
