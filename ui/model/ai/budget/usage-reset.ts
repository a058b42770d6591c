/**
 * Words the time until a limit resets, as a weekday and time from 24 hours on.
 */
const WEEKDAY_TIME = { weekday: 'short', hour: '2-digit', minute: '2-digit', hour12: false } as const
export function formatUsageReset(resetsAtMs: number, nowMs: number): string {
  const left = resetsAtMs - nowMs
  if (left <= 0) return 'resets now'
  const minutes = Math.floor(left / 60_000)
  if (minutes >= 24 * 60)
    return `resets ${new Date(resetsAtMs).toLocaleString('en-GB', WEEKDAY_TIME).replace(',', '')}`
  if (!minutes) return 'resets in <1 m'
  // Zero parts are dropped: 135 minutes give "2 h 15 m", 120 give "2 h".
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60]
  return `resets in ${[hours && `${hours} h`, rest && `${rest} m`].filter(Boolean).join(' ')}`
}
