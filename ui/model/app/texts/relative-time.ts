import { pluralizeCount } from '@shared/count-text.ts'
const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

const ago = (count: number, unit: string) => `${pluralizeCount(count, unit)} ago`

/** Short form for columns, such as "5m"; empty for an invalid time. */
export function formatRelativeAge(time: string, now = Date.now()): string {
  const age = now - Date.parse(time)
  if (!Number.isFinite(age)) return ''
  if (age < MINUTE) return 'now'
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m`
  if (age < DAY) return `${Math.floor(age / HOUR)}h`
  return age < 30 * DAY ? `${Math.floor(age / DAY)}d` : new Date(time).toLocaleDateString()
}

export function formatDueTime(atMs: number, now = Date.now()): string {
  const wait = atMs - now
  const within = (count: number, unit: string) => `in ${pluralizeCount(count, unit)}`
  if (wait < MINUTE) return 'in less than a minute'
  if (wait < HOUR) return within(Math.round(wait / MINUTE), 'minute')
  return wait < DAY ? within(Math.round(wait / HOUR), 'hour') : within(Math.round(wait / DAY), 'day')
}

/** Long form, such as "5 minutes ago"; empty for an invalid time. */
export function formatRelativeTime(time: string, now = Date.now()): string {
  const age = Math.max(0, now - Date.parse(time))
  if (!Number.isFinite(age)) return ''
  if (age < MINUTE) return 'just now'
  if (age < HOUR) return ago(Math.floor(age / MINUTE), 'minute')
  if (age < DAY) return ago(Math.floor(age / HOUR), 'hour')
  const days = Math.floor(age / DAY)
  if (days < 7) return days === 1 ? 'yesterday' : ago(days, 'day')
  const weeks = Math.floor(days / 7)
  if (days < 30) return ['last week', 'two weeks ago'][weeks - 1] ?? ago(weeks, 'week')
  const months = Math.floor(days / 30)
  if (months < 12) return months === 1 ? 'last month' : ago(months, 'month')
  const years = Math.max(1, Math.floor(days / 365))
  return years === 1 ? 'last year' : ago(years, 'year')
}
