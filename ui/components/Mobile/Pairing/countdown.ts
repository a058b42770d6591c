/**
 * Formats the time left as minutes and seconds, rounded up and never below zero: 61,200 ms give
 * "1:02".
 */
export function formatCountdown(untilMs: number, now: number): string {
  const left = Math.max(0, Math.ceil((untilMs - now) / 1000))
  return `${Math.floor(left / 60)}:${String(left % 60).padStart(2, '0')}`
}
