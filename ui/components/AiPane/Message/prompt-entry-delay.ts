const ENTRY_MS = 360
const REMEMBERED_MS = 1500

/** Start times of the animations, by the timestamp of the prompt. */
const started = new Map<number, number>()

/**
 * Delay for the animation of a new prompt's bubble; null for no animation. The bubble is rendered again when the prompt becomes
 * a turn: a negative delay then continues the animation.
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
