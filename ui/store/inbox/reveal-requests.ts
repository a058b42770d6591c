/**
 * After a click on a notification, the window's layout may still be loading. The click is forgotten after this time, in
 * milliseconds.
 */
const REVEAL_REPLAY_WINDOW_MS = 15_000

export interface RevealTarget {
  inboxKey: string
  requestId?: string
}
type RevealHandler = (target: RevealTarget) => boolean

let handler: RevealHandler | null = null
let waiting: { target: RevealTarget; at: number } | null = null

/** Lets a layout, such as the one for phones, open what notifications are about. Returns a function that unregisters it. */
export function registerRevealHandler(next: RevealHandler): () => void {
  handler = next
  const held = waiting
  waiting = null
  if (held && Date.now() - held.at < REVEAL_REPLAY_WINDOW_MS) next(held.target)
  return () => {
    if (handler === next) handler = null
  }
}
/** Returns false if the layout can't open the target. The caller must then do it. */
export function requestReveal(target: RevealTarget): boolean {
  if (handler) return handler(target)
  waiting = { target, at: Date.now() }
  return false
}
