/*
 * Sorts threads into date groups and filters them by a search text. Dates are compared in local
 * time, against the moment of the call.
 */
import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import { threadDisplayTitle } from '../ai/threads/thread-entries.ts'

export interface DateGroup<T> {
  id: 'this-week' | 'this-month' | 'earlier'
  label: string
  entries: T[]
}

/** Groups threads by the date of their last activity, the latest first. */
export function groupByDate<T extends { updatedAt: string }>(entries: readonly T[]): DateGroup<T>[] {
  const now = new Date()
  // Local midnight. A day of 0 or less rolls back into the previous month: on Wednesday the 1st,
  // the week starts at day -1, a Monday.
  const day = (date: number) => new Date(now.getFullYear(), now.getMonth(), date).getTime()
  // Weeks begin on Monday.
  const week = day(now.getDate() - ((now.getDay() + 6) % 7))
  const month = day(1)
  const groups: DateGroup<T>[] = [
    { id: 'this-week', label: 'This week', entries: [] },
    { id: 'this-month', label: 'This month', entries: [] },
    { id: 'earlier', label: 'Earlier', entries: [] },
  ]
  // An unreadable date counts as 0, so it sorts last and lands in Earlier.
  const timeOf = ({ updatedAt }: T) => Date.parse(updatedAt) || 0
  for (const entry of entries.toSorted((a, b) => timeOf(b) - timeOf(a))) {
    const time = timeOf(entry)
    // The week is tested first, so it can hold days of the previous month.
    groups[time >= week ? 0 : time >= month ? 1 : 2]!.entries.push(entry)
  }
  return groups.filter(group => group.entries.length)
}

export function matchesThreadQuery(entry: AiSessionHistoryEntry, query: string): boolean {
  const wanted = query.trim().toLowerCase()
  return [threadDisplayTitle(entry), entry.label, entry.firstPrompt ?? ''].some(text =>
    text.toLowerCase().includes(wanted),
  )
}
