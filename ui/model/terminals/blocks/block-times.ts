import { formatDuration } from '../../app/texts/formats.ts'

const MINUTE = 60_000

/** Formats when a command ran. The date is left out for today. */
export function formatBlockClock(ms: number): string {
  const date = new Date(ms)
  const isToday = date.toDateString() === new Date().toDateString()
  return isToday
    ? date.toLocaleTimeString(undefined, { timeStyle: 'medium' })
    : date.toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'medium' })
}
export const formatTookDuration = (ms: number): string =>
  ms < MINUTE ? `${(ms / 1000).toFixed(3)}s` : formatDuration(ms)
