/*
 * Derives the short texts and marks that tell what a thread is doing, either from a live session
 * with its turns or from a thread summary. For a session, a pending request outranks the running
 * step and the last answer, while duration, plan and file changes go into a second line. For a
 * summary, an error comes first, then a request, file changes and the snippet.
 */
import { plainFailure } from '@shared/errors.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import type { TurnFileChanges } from '@shared/ai/session-records.ts'
import { aiSessionNeedsInput, hasPendingPlanReview, unreadActivity } from '@shared/ai/session-status.ts'
import type { AiThreadActivity, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { turnFileChanges } from '@shared/ai/turn-file-changes.ts'
import { formatDuration } from '../../app/texts/formats.ts'
import { attentionActivityFor } from '../../app/status-moods.ts'
import type { PageAiSession } from '../page-session.ts'
import { normalizePlanStatus } from '../transcript/plan-progress.ts'
import { toolPartPresentation } from '../transcript/activity-steps.ts'
import { toolCallToUiPart } from '../ui-message.ts'

/**
 * Cancelling counts as work too, so a thread isn't reported as finished before its turn has
 * stopped.
 */
export const isThreadAtWork = ({ status }: Pick<PageAiSession, 'status'>): boolean =>
  ['submitted', 'streaming', 'cancelling', 'authenticating'].includes(status)

export interface PlanProgress<T> {
  total: number
  done: number
  current: T | null
}
/**
 * The current entry is the first in progress, or else the first pending. For done, pending,
 * in-progress, pending this gives total 4, done 1 and the third entry; an empty or completed plan
 * has no current entry.
 */
function planProgress<T extends { status: string }>(entries: readonly T[]): PlanProgress<T> {
  const withStatus = (wanted: string) =>
    entries.filter(({ status }) => normalizePlanStatus(status) === wanted)
  const { length: done } = withStatus('done')
  const current = withStatus('in-progress')[0] ?? withStatus('pending')[0] ?? null
  return { total: entries.length, done, current }
}

type ChangeCounts = Pick<TurnFileChanges, 'filesChanged' | 'totalAdditions' | 'totalDeletions'>
export function fileChangesLine({ filesChanged, totalAdditions, totalDeletions }: ChangeCounts): string {
  return `${pluralizeCount(filesChanged, 'file')} +${totalAdditions} −${totalDeletions}`
}

type Turn = PageAiSession['turns'][number]
const toolCalls = ({ items }: Turn) => items.flatMap(item => (item.kind === 'tool' ? [item.call] : []))

export interface ThreadActivityLine {
  headline: string
  meta: string
  changes: TurnFileChanges | null
  /**
   * The last assistant turn, which is also the one that the changes belong to.
   */
  turnId: string | null
  finished: boolean
}

/**
 * An empty result means that nothing is waiting, and threadActivityLine uses it that way for both
 * headline and finished. Questions go before permissions, and these before a plan review; only the
 * first of each is read.
 */
function pendingText(session: PageAiSession): string {
  const [question] = session.pendingQuestions
  const [permission] = session.pendingPermissions
  const asked = question?.message?.trim() || question?.questions[0]?.question
  const wanted = permission?.toolDisplayTitle || permission?.toolTitle
  return asked || wanted || (hasPendingPlanReview(session) ? 'Review plan' : '')
}
function liveStep(last: Turn | undefined): string {
  // If several calls stream at once, the latest is shown. Between calls, or once the turn has
  // stopped streaming, the text falls back to Thinking.
  const call = last?.streaming ? toolCalls(last).findLast(({ streaming }) => streaming) : undefined
  if (!call) return 'Thinking'
  const { label, liveVerb, target } = toolPartPresentation(toolCallToUiPart(call))
  return [liveVerb, target ?? label].filter(Boolean).join(' ')
}
function lastWords(answers: readonly Turn[]): string {
  // Goes back turn by turn, because the latest one may hold only tool calls. Trimming before the
  // split matters: "\n\nDone.\nDetails" gives "Done.", not an empty line.
  for (const { items } of answers.toReversed()) {
    const text = items.findLast(item => item.kind === 'text' && item.segment.text.trim())
    if (text?.kind === 'text') return text.segment.text.trim().split('\n', 1)[0]!.trim()
  }
  return ''
}

export function threadActivityLine(
  session: PageAiSession | null | undefined,
  elapsedMs: number,
): ThreadActivityLine {
  if (!session) return { headline: 'New thread', meta: '', changes: null, turnId: null, finished: false }
  const isBusy = isThreadAtWork(session)
  const answers = session.turns.filter(({ role }) => role === 'assistant')
  const last = answers.at(-1)
  const pending = pendingText(session)
  const summed = last?.fileChanges
  // Changes that were reverted give null and are not counted again from the turn. The count from
  // the turn is used only when it has no ready-made changes.
  const changes = summed?.reverted || !last ? null : (summed ?? turnFileChanges(last, 0))
  const duration = isBusy ? elapsedMs : last?.completionStats?.durationMs
  const { done, total } = planProgress(session.planEntries)
  // The duration is compared with undefined so that 0 is still formatted, whereas a plan with 0
  // entries is dropped.
  const meta = [
    duration !== undefined && formatDuration(duration),
    total && `plan ${done} of ${total}`,
    changes && fileChangesLine(changes),
  ]
  return {
    headline: pending || (isBusy ? liveStep(last) : lastWords(answers) || session.label || 'New thread'),
    meta: meta.filter(Boolean).join(' · '),
    changes,
    turnId: last?.id ?? null,
    finished: !!last && !last.streaming && !isBusy && !pending,
  }
}

/** The activity mark in lists. For an open thread it is computed from the live session, which is newer than the summary. */
export function summaryActivity(session: AiThreadSummary | PageAiSession): AiThreadActivity | null {
  // Only summaries have the field busy, which tells the two types apart; their activity is already
  // worked out.
  if ('busy' in session) return session.activity
  // Comes before the check for work, so that a request made in the middle of a turn shows as
  // needing input, not as streaming.
  if (aiSessionNeedsInput(session)) return attentionActivityFor(session)
  if (isThreadAtWork(session)) return 'streaming'
  if (session.error) return 'error'
  return unreadActivity(session)
}

/**
 * Requests of kind agentCall are passed over, so they affect neither the attention mark nor the
 * status line.
 */
const ownPending = ({ pending }: Pick<AiThreadSummary, 'pending'>) =>
  pending.find(({ kind }) => kind !== 'agentCall')
/**
 * Passes on only activities that need input. A summary marked as streaming still gives planReady
 * if a plan is pending, and one marked as error gives null if nothing is.
 */
export function summaryAttentionActivity(summary: AiThreadSummary): AiThreadActivity | null {
  const { activity } = summary
  if (activity === 'needsAttention' || activity === 'planReady') return activity
  const item = ownPending(summary)
  if (!item) return null
  return item.kind === 'plan' || item.planApproval ? 'planReady' : 'needsAttention'
}
/**
 * Null while the thread is busy or when no file was changed; the status line then falls back to
 * the snippet.
 */
export function reviewableChanges({ busy, fileChanges }: AiThreadSummary): AiThreadSummary['fileChanges'] {
  return !busy && fileChanges && fileChanges.filesChanged > 0 ? fileChanges : null
}
export function summaryStatusLine(summary: AiThreadSummary): string {
  const { archived, error, headline, snippet } = summary
  const item = ownPending(summary)
  const changes = reviewableChanges(summary)
  const asked = item && (item.kind === 'nextStep' ? `Waiting · ${item.title}` : item.title || item.preview)
  const said = asked || (changes ? fileChangesLine(changes) : snippet || headline || '')
  const line = error ? `Failed · ${plainFailure(error)}` : said
  return archived ? ['Archived', line].filter(Boolean).join(' · ') : line
}
