import { Cron } from 'croner'
import { type CronSchedule, parseCron, validateCronExpression } from './cron-syntax.ts'

const MINUTE_MS = 60_000

const written = ({ days, hours, minutes, months, seconds, weekdays, years }: CronSchedule) =>
  [seconds, minutes, hours, days, months, weekdays, years].map(values => values?.join() ?? '*').join(' ')

/**
 * When it is due next in local time; null when it never will be. What is due at certain hours is due once on days on which
 * the clock changes: right after an hour that is left out, and in the first of two. What is due every hour is due in both.
 */
export function nextCronRun(expression: string, after: Date): Date | null {
  if (validateCronExpression(expression)) return null
  return new Cron(written(parseCron(expression)), { fixedTimeRule: 'no-wildcard' }).nextRun(after)
}
/** Whether it is due within the minute of a time. */
export function isCronDue(expression: string, time: Date): boolean {
  const minute = Math.floor(time.getTime() / MINUTE_MS) * MINUTE_MS
  const next = nextCronRun(expression, new Date(minute - 1))
  return next !== null && next.getTime() < minute + MINUTE_MS
}
