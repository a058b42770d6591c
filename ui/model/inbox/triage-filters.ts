import type { InboxBucket } from './item-kinds.ts'

/** The fields that show whether an item was already handled. */
export interface TriagedItem {
  key: string
  /** Changes when the same subject needs attention again. */
  occurrence: string
}
export interface InboxSnooze {
  occurrence: string
  untilMs: number | null
  untilChange: boolean
}
/** Both maps are keyed by the item's key. */
export interface TriageRecord {
  done: Readonly<Record<string, { occurrence: string }>>
  snoozed: Readonly<Record<string, InboxSnooze>>
}

function parseList(text: string): unknown[] | null {
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) ? value : null
  } catch {
    return null
  }
}

/**
 * Whether the recorded occurrence covers the current one. For a thread's requests, all current ones must have been recorded: if
 * some were answered since, that is no news.
 */
export function sameOccurrence(current: string, recorded: string | null | undefined): boolean {
  if (recorded === null || recorded === undefined) return false
  if (current === recorded) return true
  const [now, before] = [parseList(current), parseList(recorded)]
  if (!now?.length || !before) return false
  const known = new Set(before.map(element => JSON.stringify(element)))
  return now.every(element => known.has(JSON.stringify(element)))
}
export function isSnoozeActive(item: TriagedItem, snooze: InboxSnooze | undefined, nowMs: number): boolean {
  if (!snooze || !sameOccurrence(item.occurrence, snooze.occurrence)) return false
  return snooze.untilMs === null ? snooze.untilChange : snooze.untilMs > nowMs
}

function openItems<T extends TriagedItem>(
  items: readonly T[],
  { done, snoozed }: TriageRecord,
  nowMs: number,
  wantSnoozed: boolean,
): T[] {
  return items.filter(
    item =>
      !sameOccurrence(item.occurrence, done[item.key]?.occurrence) &&
      isSnoozeActive(item, snoozed[item.key], nowMs) === wantSnoozed,
  )
}
export function activeInboxItems<T extends TriagedItem>(
  items: readonly T[],
  triage: TriageRecord,
  nowMs: number,
): T[] {
  return openItems(items, triage, nowMs, false)
}
export function snoozedInboxItems<T extends TriagedItem>(
  items: readonly T[],
  triage: TriageRecord,
  nowMs: number,
): T[] {
  return openItems(items, triage, nowMs, true)
}
export function inboxCounts(items: readonly { bucket: InboxBucket }[]): {
  needsYou: number
  updates: number
} {
  const needsYou = items.filter(({ bucket }) => bucket === 'needsYou').length
  return { needsYou, updates: items.length - needsYou }
}
