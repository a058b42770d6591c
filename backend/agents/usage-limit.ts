import { isPlainRecord } from '@shared/value-coercers.ts'
import type { AgentRefusal } from './agent-connection.ts'

const MINUTE = 60_000
const UNITS: Readonly<Record<string, number>> = { d: 1440 * MINUTE, h: 60 * MINUTE, m: MINUTE, s: 1000 }
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

const LIMIT = /\blimit\b|\bquota\b/i
/** The words before the time, such as "resets 3pm", "will reset in 5 hours" or "try again at Jan 9th, 2027 1:20 PM". */
const BEFORE = /\b(?:resets?|try again) (?:(?:at|on|in|after) )?/gi
const LENGTH = /^(?:\d+ ?(?:d|h|m|s)[a-z]*[, ]*)+/i
const DATE = /^([a-z]{3})[a-z]* (\d{1,2})(?:st|nd|rd|th)?(?:,? (\d{4}))?,? (?:at )?/i
const CLOCK = /^(\d{1,2})(?::(\d\d))? ?([ap])m\b/i

/** Reads a time that an agent has written for people, in the time zone of this computer. */
function readTime(text: string, now: number): number | null {
  const [length] = LENGTH.exec(text) ?? []
  if (length)
    return [...length.matchAll(/(\d+) ?([a-z])/gi)].reduce(
      (sum, [, count, unit]) => sum + Number(count) * UNITS[unit!.toLowerCase()]!,
      now,
    )
  const [date = '', month = '', day, year] = DATE.exec(text) ?? []
  const [, hour, minute = 0, half] = CLOCK.exec(text.slice(date.length)) ?? []
  if (!hour) return null
  const time = new Date(now)
  time.setHours((Number(hour) % 12) + (half!.toLowerCase() === 'p' ? 12 : 0), Number(minute), 0, 0)
  if (date) time.setMonth(MONTHS.indexOf(month.toLowerCase()), Number(day))
  if (year) time.setFullYear(Number(year))
  // Agents leave out the seconds, so the limit may last until the end of the minute.
  time.setTime(time.getTime() + MINUTE)
  if (time.getTime() <= now && !year) {
    if (date) time.setFullYear(time.getFullYear() + 1)
    else time.setDate(time.getDate() + 1)
  }
  return time.getTime()
}

/**
 * Tells when an agent can go on that has refused to work because its subscription is used up. Null if it has another reason, or
 * doesn't say until when. The protocol has a field for the time, but most agents only write it into the message.
 */
export function readLimitReset({ data, message }: Pick<AgentRefusal, 'data' | 'message'>): number | null {
  const told = isPlainRecord(data) ? Date.parse(String(data.resetsAt)) : NaN
  if (told) return told
  if (!LIMIT.test(message)) return null
  const now = Date.now()
  const times = [...message.matchAll(BEFORE)].map(({ 0: { length }, index }) =>
    readTime(message.slice(index + length), now),
  )
  return times.find(time => time !== null) ?? null
}
