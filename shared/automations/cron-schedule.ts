import { Cron } from 'croner'
import { type CronSchedule, parseCron, validateCronExpression } from './cron-syntax.ts'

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
/**
 * The first time of a schedule that has come since it was last checked; null if there is none. It is long past if the computer
 * slept or Orvo was closed. What was missed several times is made up for once.
 */
export function findDueRun(expression: string, since: number, now: number): Date | null {
  const next = nextCronRun(expression, new Date(since))
  return next !== null && next.getTime() <= now ? next : null
}
