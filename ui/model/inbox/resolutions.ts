/*
 * Records why inbox items went away. `resolveThreadReason` derives the reason for a thread's item
 * from its kind, the thread's present state and the answers given to its requests.
 * `resolutionsOfToday` trims the stored records to the current day. Both rely on the table of
 * reasons, whose names are what gets stored and whose values are the wording.
 */
import type { PendingInputResolution } from '@shared/ai/session-records.ts'
import type { InboxItem } from './inbox-item.ts'
import { type InboxItemKind, pendingKindOfInboxKind } from './item-kinds.ts'

export const INBOX_RESOLUTION_REASONS = {
  allowed: 'Allowed',
  denied: 'Denied',
  answered: 'Answered',
  planApproved: 'Plan approved',
  keptPlanning: 'Kept planning',
  seen: 'Seen',
  reviewSubmitted: 'Review submitted',
  checksPassed: 'Checks passed',
  closed: 'Closed',
  fixed: 'Fixed',
  cleared: 'Cleared',
  resolved: 'Resolved',
  markedDone: 'Marked done',
  aged: 'Aged out',
} as const
export type InboxResolutionReason = keyof typeof INBOX_RESOLUTION_REASONS
/**
 * `Object.hasOwn` ignores inherited names, so a stored 'toString' isn't taken for a reason as it
 * would be with `in`.
 */
export function isResolutionReason(value: unknown): value is InboxResolutionReason {
  return typeof value === 'string' && Object.hasOwn(INBOX_RESOLUTION_REASONS, value)
}

export interface InboxResolution {
  occurrence: string
  kind: InboxItemKind
  title: string
  projectId: string | null
  reason: InboxResolutionReason
  atMs: number
}

const MAX_RESOLUTIONS = 200

/** Today's resolutions, the latest first. */
export function resolutionsOfToday(
  resolved: Readonly<Record<string, InboxResolution>>,
  nowMs: number,
): Record<string, InboxResolution> {
  // `setHours` works in local time and returns milliseconds, so the day begins at the person's own
  // midnight. Records dated after `nowMs` are dropped too.
  const midnight = new Date(nowMs).setHours(0, 0, 0, 0)
  const today = Object.entries(resolved)
    .filter(([, { atMs }]) => atMs >= midnight && atMs <= nowMs)
    .toSorted(([, a], [, b]) => b.atMs - a.atMs)
  return Object.fromEntries(today.slice(0, MAX_RESOLUTIONS))
}

/**
 * A missing text becomes '', which `JSON.parse` rejects, so it ends up as an empty list just like
 * malformed text or JSON that isn't an array.
 */
function parseList(text: string | undefined): unknown[] {
  try {
    const value: unknown = JSON.parse(text ?? '')
    return Array.isArray(value) ? value : []
  } catch {
    return []
  }
}
/**
 * An occurrence with requests is a JSON list of keys that are JSON lists themselves, hence two
 * rounds of parsing. For a key made of 'question' and 'q', the first part is compared with the
 * input kind and the last with the request id. A plain id such as 'a9' matches nothing.
 */
function hasRequest(occurrence: string | undefined, { inputKind, requestId }: PendingInputResolution) {
  return parseList(occurrence).some(key => {
    const parts = typeof key === 'string' ? parseList(key) : []
    return parts[0] === inputKind && parts.at(-1) === requestId
  })
}

const ANSWERS: Readonly<Record<string, Partial<Record<string, InboxResolutionReason>>>> = {
  permission: { accepted: 'allowed', rejected: 'denied' },
  plan: { accepted: 'planApproved', rejected: 'keptPlanning' },
}
/** How a thread's item was resolved, here or on another device. */
export function resolveThreadReason(
  item: InboxItem,
  now: {
    replacement: InboxItem | undefined
    isKnown: boolean
    /** The thread was deleted, archived or is running again, so the person may not have seen the item. */
    wentOn: boolean
    answers: readonly PendingInputResolution[]
  },
): InboxResolutionReason {
  // Completions and notifications must be settled before the lookup below, which would treat them
  // as questions.
  if (item.kind === 'aiCompletion') return now.wentOn ? 'resolved' : 'seen'
  if (item.kind === 'aiNotification') return 'aged'
  if (item.kind === 'aiNextStep') return 'resolved'
  const kind = pendingKindOfInboxKind(item.kind)
  // An answer counts only if its request was part of this item and is gone from the replacement.
  // If the item had p and q and the replacement has only q, the answer to p decides. Among
  // several, the latest wins.
  const [latest] = now.answers
    .filter(answer => (answer.inputKind as string) === kind)
    .filter(answer => hasRequest(item.occurrence, answer) && !hasRequest(now.replacement?.occurrence, answer))
    .toSorted((a, b) => b.resolvedAtMs - a.resolvedAtMs)
  if (!latest) return now.isKnown ? 'answered' : 'resolved'
  // An accepted plan gives `planApproved`. Questions have no row, so an accepted one gives
  // `answered` and any other outcome `resolved`.
  return ANSWERS[kind]?.[latest.reason] ?? (latest.reason === 'accepted' ? 'answered' : 'resolved')
}
