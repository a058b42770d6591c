/*
 * Decides which explorer trees show an attention badge and which badge that is. explorerTreeBadges
 * first narrows threads, failed scripts and pull request signals to the wanted projects; a helper
 * for each of these trees then drops the snoozed entries and picks the badge that ranks higher.
 * Snoozed pull requests are matched by keys, which pullRequestAttentionKeys builds in the same way
 * as the badge check. No state is kept, so the result depends on the arguments alone.
 */
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import type { ForgeFields } from '@shared/forge-refs.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { isListableThreadLink } from '../ai/threads/thread-purposes.ts'
import { aiThreadKey, pullRequestKey } from '../app/keys.ts'
import { emptyPanelChipSnooze, type PanelChipSnooze } from './state.ts'

export interface AttentionBadge {
  kind: keyof typeof BADGES
  color: 'warning' | 'info' | 'error'
  label: string
}
/**
 * `as const` keeps the colors as literals. Without it they would widen to string and badge() would
 * no longer fit AttentionBadge.
 */
const BADGES = {
  aiAttention: { color: 'warning', label: 'AI needs your input' },
  aiCompletion: { color: 'info', label: 'AI finished' },
  scriptError: { color: 'error', label: 'Script error' },
  prReviewRequested: { color: 'warning', label: 'Review requested' },
  prChecksFailing: { color: 'error', label: 'Checks failing' },
} as const
const badge = (kind: AttentionBadge['kind']): AttentionBadge => ({ kind, ...BADGES[kind] })

export interface AttentionThread {
  threadId: string
  archived: boolean
  purpose?: string | null
  link?: { kind: string } | null
  pending: readonly { kind: string }[]
  activity: string | null
  unreadBadge: string | null
}
export interface PullRequestAttention extends ForgeFields {
  repoFullName: string
  reviewRequested: readonly { number: number }[]
  checksFailing: readonly { number: number }[]
}

/**
 * A thread without a purpose passes the purpose checks, but its link must still be listable.
 */
export function isAttentionEligibleThread({ archived, purpose, link }: AttentionThread): boolean {
  return !archived && purpose !== 'ephemeral' && purpose !== 'appAiPrompt' && isListableThreadLink(link)
}
/** Whether a thread waits for the person. Waiting for another agent doesn't count. */
export function threadNeedsInput(thread: AttentionThread): boolean {
  // Pending agent calls alone don't count, yet such a thread still needs input if its activity is
  // needsAttention or planReady.
  return (
    isAttentionEligibleThread(thread) &&
    (thread.pending.some(({ kind }) => kind !== 'agentCall') ||
      thread.activity === 'needsAttention' ||
      thread.activity === 'planReady')
  )
}
export function threadHasAttention(thread: AttentionThread): boolean {
  return (
    threadNeedsInput(thread) || (isAttentionEligibleThread(thread) && thread.unreadBadge === 'completion')
  )
}

export function pullRequestAttentionKeys(signals: Readonly<Record<string, PullRequestAttention>>): string[] {
  const keys = Object.entries(signals).flatMap(([projectId, project]) =>
    [...project.reviewRequested, ...project.checksFailing].map(({ number }) =>
      pullRequestKey(projectId, pullRequestId({ ...project, number })),
    ),
  )
  // A pull request that awaits review and also has failing checks comes up twice with the same
  // key. The set keeps one.
  return [...new Set(keys)]
}

function aiTreeBadge(threads: readonly AttentionThread[], snoozed: readonly string[]): AttentionBadge | null {
  // Snoozed threads must go before the badge is chosen. If the one thread that needs input is
  // snoozed and another has finished, the tree shows aiCompletion.
  const shown = threads.filter(
    thread => threadHasAttention(thread) && !snoozed.includes(aiThreadKey(thread.threadId)),
  )
  if (shown.some(threadNeedsInput)) return badge('aiAttention')
  return shown.length ? badge('aiCompletion') : null
}
function scriptsTreeBadge(failedIds: readonly string[], snoozed: readonly string[]): AttentionBadge | null {
  return failedIds.some(id => !snoozed.includes(id)) ? badge('scriptError') : null
}
function pullRequestsTreeBadge(
  signals: Readonly<Record<string, PullRequestAttention>>,
  snoozed: readonly string[],
): AttentionBadge | null {
  // Both lists use the same key for a pull request, so snoozing it silences its review request and
  // its failing checks together.
  const shows = (list: 'reviewRequested' | 'checksFailing') =>
    Object.entries(signals).some(([projectId, project]) =>
      project[list].some(
        ({ number }) => !snoozed.includes(pullRequestKey(projectId, pullRequestId({ ...project, number }))),
      ),
    )
  if (shows('reviewRequested')) return badge('prReviewRequested')
  return shows('checksFailing') ? badge('prChecksFailing') : null
}

export interface ExplorerAttention {
  aiThreadSummaries: Readonly<Record<string, AttentionThread>>
  failedScriptItemIds: readonly string[]
  pullRequestSignals?: Readonly<Record<string, PullRequestAttention>>
  snooze?: PanelChipSnooze
  /** If set, only these projects count. The two maps assign threads and scripts to their projects. */
  only?: {
    projectIds: readonly string[]
    aiSessionProjectIds: Readonly<Record<string, string | null>>
    scriptProjectIds: Readonly<Record<string, readonly string[]>>
  }
}

export function explorerTreeBadges({
  aiThreadSummaries,
  failedScriptItemIds,
  pullRequestSignals = {},
  snooze = emptyPanelChipSnooze(),
  only,
}: ExplorerAttention): Record<ExplorerTreeId, AttentionBadge | null> {
  // Without `only`, a missing project id passes too. The thread filter relies on this, as it then
  // passes undefined.
  const isWanted = (projectId: string | null | undefined) =>
    !only || only.projectIds.includes(projectId ?? '')
  const threads = Object.values(aiThreadSummaries).filter(({ threadId }) =>
    isWanted(only?.aiSessionProjectIds[aiThreadKey(threadId)]),
  )
  // A script can belong to several projects, and one wanted project is enough. With `only` set, an
  // id that the map lacks is dropped.
  const scripts = failedScriptItemIds.filter(id => !only || only.scriptProjectIds[id]?.some(isWanted))
  const signals = Object.fromEntries(Object.entries(pullRequestSignals).filter(([id]) => isWanted(id)))
  // The return type requires an entry for each tree id, so trees that have no badge are listed
  // with null.
  return {
    ai: aiTreeBadge(threads, snooze.aiSessionKeys),
    scripts: scriptsTreeBadge(scripts, snooze.scriptItemIds),
    pullRequests: pullRequestsTreeBadge(signals, snooze.pullRequestKeys),
    automations: null,
    library: null,
    git: null,
    envs: null,
    activity: null,
  }
}
