/** How often the clock is checked. Timers stand still while the computer sleeps, so a single long one would be late. */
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
