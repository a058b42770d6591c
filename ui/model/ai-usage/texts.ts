/*
 * Turns usage numbers into the texts, bar widths and colours that show them. The current time is
 * passed in instead of read from the clock. Throughout, '≈' marks a cost that is an estimate
 * rather than a bill, and a missing cost is kept apart from a cost of zero.
 */
import type { AiUsageBilling, AiUsageProviderLimits, AiUsageTotals } from '@shared/contract/ai-usage.ts'
import { formatCompactCount } from '../app/texts/formats.ts'
import { formatRelativeTime } from '../app/texts/relative-time.ts'

export function usageSourceStateText({ sourceState, windows }: AiUsageProviderLimits, name: string): string {
  switch (sourceState.kind) {
    case 'ok':
      return windows.length ? '' : 'No limits yet'
    case 'signedOut':
      return `Sign in to ${name} to see limits`
    case 'unsupported':
      return 'Plan limits unavailable'
  }
}
function formatUsageUpdated(atMs: number | null | undefined, nowMs: number): string {
  // A missing or zero time gives no text. NaN and infinity must stop here, because `toISOString`
  // throws for them.
  if (!atMs || !Number.isFinite(atMs)) return ''
  const text = formatRelativeTime(new Date(atMs).toISOString(), nowMs)
  return text && `updated ${text}`
}
export function usageStatusLine({ fetchedAtMs, stale }: AiUsageProviderLimits, nowMs: number): string {
  // `filter(Boolean)` drops the parts that don't apply, so "updated" may come first and then needs
  // the capital letter.
  const text = [stale && 'Cached', formatUsageUpdated(fetchedAtMs, nowMs)].filter(Boolean).join(' · ')
  return text.charAt(0).toUpperCase() + text.slice(1)
}
export const tokensOf = ({
  inputTokens,
  outputTokens,
}: Pick<AiUsageTotals, 'inputTokens' | 'outputTokens'>) => inputTokens + outputTokens
export function formatUsageToday(
  today: AiUsageTotals | undefined,
  { billing }: Pick<AiUsageProviderLimits, 'billing'>,
): string {
  if (!today) return ''
  // A cost of zero becomes "0.00", which is truthy, so it is still shown as a cost. Only a missing
  // cost or another kind of billing leads to the token count.
  const cost = today.costUsd?.toFixed(2)
  if (cost && billing === 'plan') return `≈ $${cost} today at API rates`
  if (cost && billing === 'apiKey') return `$${cost} billed today`
  return `${formatCompactCount(tokensOf(today))} tokens today`
}

export const formatUsd = (usd: number | null): string => (usd === null ? 'Unavailable' : `$${usd.toFixed(2)}`)
/** Formats a cost. What isn't billed by token, such as a subscription, is marked as an estimate. */
export function formatUsageCost({ costUsd, estimatedUsd }: AiUsageTotals, billing?: AiUsageBilling): string {
  if (costUsd === null || costUsd === undefined) return '—'
  if (billing) return (billing === 'plan' ? '≈ ' : '') + formatUsd(costUsd)
  if (estimatedUsd <= 0) return formatUsd(costUsd)
  // Without a billing kind the total may mix both: a cost of 5 with 2 estimated reads "$3.00 + ≈
  // $2.00". The small tolerance keeps a rounding remainder from showing as "$0.00 + ".
  const billed = costUsd - estimatedUsd
  return `${billed > 0.000001 ? `${formatUsd(billed)} + ` : ''}≈ ${formatUsd(estimatedUsd)}`
}

export function getUsageProjectLabel(
  root: string | null | undefined,
  projects: readonly { path: string; name: string }[],
): string {
  if (!root) return 'Other folders'
  const name = projects.find(({ path }) => path === root)?.name
  // Splits at both kinds of slash and takes the last part that isn't empty, so `/work/app/` gives
  // "app". A root of just `/` has no such part and is shown whole.
  return name ?? (root.split(/[/\\]/).findLast(Boolean) || root)
}
type Row = { totals: AiUsageTotals }
export function usageBarPercent({ totals }: Row, top: Row | undefined): number {
  if (!top) return 0
  // The top row picks the unit for both rows, so that dollars are not divided by tokens. With a
  // top cost of 4, a row that cost 1 gets 25 percent.
  const sizeOf = (one: AiUsageTotals) => ((top.totals.costUsd ?? 0) > 0 ? (one.costUsd ?? 0) : tokensOf(one))
  const most = sizeOf(top.totals)
  return most > 0 ? Math.min(100, Math.max(0, (sizeOf(totals) / most) * 100)) : 0
}

const mix = (color: string, other: string, percent: number) =>
  `color-mix(in oklab, ${color}, ${other} ${percent}%)`
const COLORS = [
  'var(--ui-primary)',
  'var(--ui-info)',
  // The theme's secondary colour is mixed with another one, because it may equal one of the others here.
  mix('var(--ui-secondary)', 'var(--color-fuchsia-500)', 60),
  mix('var(--ui-success)', 'var(--ui-text-highlighted)', 20),
  mix('var(--ui-warning)', 'var(--ui-text-highlighted)', 35),
  mix('var(--ui-error)', 'var(--ui-text-highlighted)', 15),
]
export function usageProviderColor(id: string, ids: readonly string[]): string {
  // An unknown id gives -1 and so takes the first colour. A colour depends on the position in
  // `ids`, so it changes if the order does.
  const at = Math.max(0, ids.indexOf(id))
  const color = COLORS[at % COLORS.length]!
  // Beyond the six colours, they repeat with more background mixed in: index 7 is the second
  // colour with 15 percent. The share stops at 70 to keep the colour visible.
  const rounds = Math.floor(at / COLORS.length)
  return rounds ? mix(color, 'var(--ui-bg)', Math.min(70, rounds * 15)) : color
}
const day = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  year: 'numeric',
  timeZone: 'UTC',
})
/**
 * The offset is added first and the result read as UTC, so the machine's own time zone has no
 * effect. 22:00 UTC with an offset of 120 becomes midnight of the next day.
 */
export const formatUsageDay = (dayStartMs: number, utcOffsetMinutes: number): string =>
  day.format(dayStartMs + utcOffsetMinutes * 60_000)
