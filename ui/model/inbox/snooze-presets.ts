/*
 * Offers the ends a person can choose for a snooze and words the end of an existing one. An end is
 * either a moment or the next change of the item. The current time is passed in, and days and
 * hours are reckoned from it in local time.
 */
import type { InboxItem } from './inbox-item.ts'
import type { InboxSnooze } from './triage-filters.ts'

export type SnoozeOptions = { untilMs: number } | { untilChange: true }
export interface SnoozePreset {
  label: string
  timeLabel?: string
  options: SnoozeOptions
}

const CLOCK = { hour: '2-digit', minute: '2-digit', hour12: false } as const
const DAY = { weekday: 'short', day: 'numeric', month: 'short' } as const
const isSameDay = (a: number, b: number) => new Date(a).toDateString() === new Date(b).toDateString()

/** A full hour some calendar days ahead. Adding 24 hours would be wrong when the clocks change. */
function dayAt(nowMs: number, daysAhead: number, hour: number): number {
  const day = new Date(nowMs)
  // `setDate` carries over into the next month, so one day after 31 December is 1 January.
  day.setDate(day.getDate() + daysAhead)
  return day.setHours(hour, 0, 0, 0)
}
function timed(label: string, untilMs: number, nowMs: number): SnoozePreset {
  const time = new Date(untilMs).toLocaleTimeString('en-GB', CLOCK)
  // The fixed locale gives 'Thu, 18 Dec', and without its comma the label reads 'Thu 18 Dec ·
  // 09:00'.
  const day = new Date(untilMs).toLocaleDateString('en-GB', DAY).replace(',', '')
  return { label, timeLabel: isSameDay(untilMs, nowMs) ? time : `${day} · ${time}`, options: { untilMs } }
}

export const NEXT_REPLY: SnoozePreset = { label: 'Next reply', options: { untilChange: true } }

export function buildSnoozePresets({ kind }: Pick<InboxItem, 'kind'>, nowMs: number): SnoozePreset[] {
  const evening = dayAt(nowMs, 0, 18)
  // Once 18:00 is reached, this evening is no longer ahead. Tomorrow evening then takes its place,
  // but after tomorrow morning, which keeps the presets in order.
  const isEvening = evening <= nowMs
  // `getDay` counts from Sunday as 0. Wednesday gives (8 - 3) % 7 = 5 and Sunday 1; Monday gives
  // 0, which `|| 7` turns into a full week.
  const daysToMonday = (8 - new Date(nowMs).getDay()) % 7 || 7
  return [
    timed('In 1 hour', nowMs + 3_600_000, nowMs),
    ...(isEvening ? [] : [timed('This evening', evening, nowMs)]),
    timed('Tomorrow morning', dayAt(nowMs, 1, 9), nowMs),
    ...(isEvening ? [timed('Tomorrow evening', dayAt(nowMs, 1, 18), nowMs)] : []),
    timed('Next week', dayAt(nowMs, daysToMonday, 9), nowMs),
    ...(kind.startsWith('ai') ? [NEXT_REPLY] : []),
  ]
}

export function formatSnoozeUntil(snooze: InboxSnooze | undefined, nowMs: number): string {
  // The loose comparison covers both a missing snooze and one without a time.
  if (snooze?.untilMs == null) return 'Until it changes'
  const until = new Date(snooze.untilMs)
  const time = until.toLocaleTimeString('en', { hour: 'numeric', minute: '2-digit', hourCycle: 'h23' })
  if (isSameDay(snooze.untilMs, nowMs)) return time
  return `${until.toLocaleDateString('en', { weekday: 'short' })} ${time}`
}
