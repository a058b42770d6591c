/*
 * Describes the regular pull request checks with a short text, a full text and an icon.
 * `pullRequestPollingStatus` returns the first state that applies: off, paused, failed, waiting,
 * or else the time of the last check. Errors get their words from `buildForgeAccessNotice`, so
 * they read the same here as in the notices. Times are measured against the caller's `nowMs`, so
 * the texts age until they are built again.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestPollStatus } from '@shared/pull-requests/polling.ts'
import { formatClockTime } from '../app/texts/formats.ts'
import { formatRelativeTime } from '../app/texts/relative-time.ts'
import { buildForgeAccessNotice } from './access-notice.ts'

export interface PullRequestPollingCopy {
  short: string
  full: string
  icon: string
}

const count = (number: number, unit: string) => `next in ${pluralizeCount(number, unit)}`
function nextPollText(nextAtMs: number | null | undefined, nowMs: number): string | null {
  // A time that is missing or already reached gives no text instead of a count of zero or less.
  if (!nextAtMs || nextAtMs <= nowMs) return null
  // Rounds down, so 90 seconds count as 1 minute and 119 minutes as 1 hour.
  const minutes = Math.floor((nextAtMs - nowMs) / 60_000)
  if (minutes < 1) return 'next in under a minute'
  return minutes < 60 ? count(minutes, 'minute') : count(Math.floor(minutes / 60), 'hour')
}
function pollErrorText(
  { kind, message }: NonNullable<PullRequestPollStatus['lastError']>,
  nowMs: number,
  origin: ForgeOrigin | null,
): string {
  const name = forgeDisplayName(origin)
  // `hasData` has to be false: an error kind without a case of its own would otherwise give null,
  // and reading the title below would fail.
  const notice = buildForgeAccessNotice({
    availability: { kind, message },
    signedOut: false,
    hasData: false,
    subject: name,
    origin: origin ?? {},
    githubClientId: null,
    nowMs,
  })
  return notice!.title
}

/** The state of the regular pull request checks; null until it is known. */
export function pullRequestPollingStatus(
  status: PullRequestPollStatus | null,
  nowMs: number,
  {
    origin = null,
    projectLabel = null,
    severalForges = false,
  }: { origin?: ForgeOrigin | null; severalForges?: boolean; projectLabel?: string | null } = {},
): PullRequestPollingCopy | null {
  if (!status) return null
  const { enabled, lastError, lastTickAtMs, nextTickAtMs, pausedUntilMs } = status
  if (!enabled) return { short: 'Off', full: 'Polling is off', icon: 'i-lucide-circle-slash' }
  // A pause that has run out is ignored, so an old time needs no clearing.
  if (pausedUntilMs && pausedUntilMs > nowMs) {
    // With several forges and no `origin`, the limit can't be pinned on one of them, so it stays
    // unnamed.
    const limited = severalForges && !origin ? 'rate limit' : `${forgeDisplayName(origin)} rate limit`
    const full = `Paused until ${formatClockTime(pausedUntilMs)} — ${limited}`
    return { short: 'Paused', full, icon: 'i-lucide-hourglass' }
  }
  // Tested before the waiting state, so an error shows even if no check time is recorded.
  if (lastError) {
    const of = projectLabel ? ` (${projectLabel})` : ''
    return {
      short: 'Failed',
      full: `Last check failed: ${pollErrorText(lastError, nowMs, origin)}${of}`,
      icon: lastError.kind === 'offline' ? 'i-lucide-wifi-off' : 'i-lucide-circle-alert',
    }
  }
  if (!lastTickAtMs) return { short: 'Waiting', full: 'Waiting for the first check', icon: 'i-lucide-clock' }
  const ago = formatRelativeTime(new Date(lastTickAtMs).toISOString(), nowMs)
  const next = nextPollText(nextTickAtMs, nowMs)
  return { short: ago, full: `Last checked ${ago}${next ? ` · ${next}` : ''}`, icon: 'i-lucide-check' }
}
