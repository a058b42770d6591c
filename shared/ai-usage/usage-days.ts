import type { AiUsageDay, AiUsageQuery, AiUsageReport } from '../contract/ai-usage.ts'

export const DAY_MS = 86_400_000
const MINUTE = 60_000

/** The start of a day for a fixed offset from UTC, so that page and backend mean the same days when the clocks change. */
const dayStartOf = (atMs: number, utcOffsetMinutes: number): number => {
  const offset = utcOffsetMinutes * MINUTE
  return Math.floor((atMs + offset) / DAY_MS) * DAY_MS - offset
}
export const localOffsetMinutes = (now = new Date()): number => -now.getTimezoneOffset()

/** The last days, including today. */
export function buildUsageRange(
  days: number,
  nowMs = Date.now(),
): Pick<AiUsageQuery, 'fromMs' | 'toMs' | 'utcOffsetMinutes'> {
  const utcOffsetMinutes = localOffsetMinutes(new Date(nowMs))
  const today = dayStartOf(nowMs, utcOffsetMinutes)
  return { fromMs: today - (days - 1) * DAY_MS, toMs: today + DAY_MS, utcOffsetMinutes }
}
export function fillUsageDays(
  { days }: Pick<AiUsageReport, 'days'>,
  { fromMs, toMs, utcOffsetMinutes }: AiUsageQuery,
): AiUsageDay[] {
  const known = new Map(days.map(day => [day.dayStartMs, day]))
  const filled: AiUsageDay[] = []
  for (let dayStartMs = dayStartOf(fromMs, utcOffsetMinutes); dayStartMs < toMs; dayStartMs += DAY_MS)
    filled.push(known.get(dayStartMs) ?? { dayStartMs, byProvider: [] })
  return filled
}
