/** How often the clock is checked. On Linux, timers stand still while the computer sleeps, so a single long one would be late. */
const LOOK_MS = 30_000

/** Calls `act` at the given time, or soon after waking if the computer sleeps then. Returns a function that cancels the call. */
export function callAt(timeMs: number, act: () => void): () => void {
  const look = () => {
    const left = timeMs - Date.now()
    if (left <= 0) act()
    else timer = setTimeout(look, Math.min(LOOK_MS, left)).unref()
  }
  let timer = setTimeout(look, 0).unref()
  return () => clearTimeout(timer)
}

const STEPS = 10

/**
 * Calls `act` once the computer has been awake for the given time. On macOS and Windows, timers also count the time for which it
 * sleeps, so a single one would call right after waking. Returns a function that cancels the call.
 */
export function callAfter(awakeMs: number, act: () => void): () => void {
  let left = STEPS
  const timer = setInterval(() => {
    if (--left) return
    clearInterval(timer)
    act()
  }, awakeMs / STEPS)
  return () => clearInterval(timer)
}
