const ENTRY_MS = 360
const REMEMBERED_MS = 1500

/** When the bubble of each new prompt began to appear, by the time of the prompt. */
const started = new Map<number, number>()

/**
 * When to begin the animation of a bubble: a negative delay goes on with one under way, null means none. Bubbles are
 * drawn anew as their prompt becomes a turn, and old ones as a thread is opened.
 */
export function promptEntryDelay(timestampMs: number | undefined): number | null {
  const now = performance.now()
  for (const [time, start] of started) if (now - start >= REMEMBERED_MS) started.delete(time)
  if (timestampMs === undefined) return null
  const start = started.get(timestampMs)
  if (start !== undefined) return now - start < ENTRY_MS ? start - now : null
  if (Date.now() - timestampMs >= REMEMBERED_MS) return null
  started.set(timestampMs, now)
  return 0
}
