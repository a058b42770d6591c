const ENTRY_MS = 360
const REMEMBERED_MS = 1500

/** When the animation of each new prompt began, by the prompt's timestamp. */
const started = new Map<number, number>()

/**
 * Delay in milliseconds for the animation with which a new prompt appears; null for no animation. The prompt is rendered a second
 * time when its turn begins. A negative delay then continues the animation.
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
