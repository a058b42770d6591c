// Formats for times, counts and words. Dates and numbers follow the person's locale.

export function formatDuration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  if (seconds < 60) return `${seconds}s`
  const minutes = Math.floor(seconds / 60)
  if (minutes < 60) return withRest(`${minutes}m`, seconds % 60, 's')
  return withRest(`${Math.floor(minutes / 60)}h`, minutes % 60, 'm')
}
export function formatTimeLeft(targetMs: number, nowMs: number): string {
  const minutes = Math.floor(Math.max(0, targetMs - nowMs) / 60_000)
  if (minutes < 1) return '<1m'
  if (minutes < 1440) return formatDuration(minutes * 60_000)
  return withRest(`${Math.floor(minutes / 1440)}d`, Math.floor((minutes % 1440) / 60), 'h')
}
function withRest(text: string, rest: number, unit: string): string {
  return rest ? `${text} ${rest}${unit}` : text
}

export function formatCompactCount(count: number): string {
  // Round integers: 1.15 is stored as slightly less, and would be rounded down.
  const tenths = (unit: number) => (Math.round(count / (unit / 10)) / 10).toFixed(1)
  if (count < 1000) return count.toLocaleString()
  if (count < 10_000) return `${tenths(1000)}k`
  return count < 1_000_000 ? `${Math.round(count / 1000)}k` : `${tenths(1_000_000)}M`
}

export const ESTIMATED_COST_HINT = 'Estimated at API rates. Subscriptions are not billed per token.'
/** Formats a cost in dollars. For subscriptions, it is only an estimate at the prices for API calls. */
export function formatCost(usd: number, isEstimate = false): string {
  return `${isEstimate ? 'est. ' : ''}$${usd.toFixed(2)}`
}

// Created on first use and then kept: creating a format takes longer than formatting, and the first one of a start 24 ms.
let wordList: Intl.ListFormat | undefined

/**
 * Returns a function that formats times in the computer's time zone. An `Intl.DateTimeFormat` keeps the zone with which it was made,
 * so it would be wrong after a journey. `Date` always knows the current one.
 */
export function localFormat(options: Intl.DateTimeFormatOptions): (time: number | Date) => string {
  let format: Intl.DateTimeFormat | undefined
  return time => {
    const date = new Date(time)
    format ??= new Intl.DateTimeFormat(undefined, { ...options, timeZone: 'UTC' })
    return format.format(date.getTime() - date.getTimezoneOffset() * 60_000)
  }
}
const DAY_MS = 86_400_000
const clockTime = localFormat({ hour: 'numeric', minute: '2-digit' })
const dateTime = localFormat({ dateStyle: 'medium', timeStyle: 'short' })

/** "a, b, and c". */
export function listWords(words: Iterable<string>): string {
  wordList ??= new Intl.ListFormat('en', { type: 'conjunction' })
  return wordList.format(words)
}
export function formatClockTime(ms: number | null | undefined): string {
  if (ms === null || ms === undefined || !Number.isFinite(ms)) return ''
  return clockTime(ms)
}
/** The clock time, with the date if that time of day comes several times until then. */
export const formatSoon = (ms: number, nowMs: number): string =>
  ms - nowMs < DAY_MS ? formatClockTime(ms) : formatDateTime(ms)
export function formatDateTime(time: string | number | null | undefined): string {
  const date = new Date(time || NaN)
  return Number.isNaN(date.getTime()) ? '' : dateTime(date)
}

/** "planReady" becomes "plan ready". */
export function splitCamelCase(identifier: string): string {
  return identifier.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase()
}
export function humanizeIdentifier(identifier: string): string {
  const words = splitCamelCase(identifier)
  return words.charAt(0).toUpperCase() + words.slice(1)
}
