import { Cron } from 'croner'
import { type CronSchedule, parseCron, validateCronExpression } from './cron-syntax.ts'

const MINUTE_MS = 60_000

const formatFields = ({ days, hours, minutes, months, seconds, weekdays, years }: CronSchedule) =>
  [seconds, minutes, hours, days, months, weekdays, years].map(values => values?.join() ?? '*').join(' ')

/**
 * The next time of a schedule in local time; null if there is none. When the clocks change, a schedule for certain hours still
 * runs once: after a skipped hour, or in the first of two repeated ones. A schedule for every hour runs in both.
 */
export function nextCronRun(expression: string, after: Date): Date | null {
  if (validateCronExpression(expression)) return null
  return new Cron(formatFields(parseCron(expression)), { fixedTimeRule: 'no-wildcard' }).nextRun(after)
}
/** Whether the schedule has a time within this minute. */
export function isCronDue(expression: string, time: Date): boolean {
  const minute = Math.floor(time.getTime() / MINUTE_MS) * MINUTE_MS
  const next = nextCronRun(expression, new Date(minute - 1))
  return next !== null && next.getTime() < minute + MINUTE_MS
}
