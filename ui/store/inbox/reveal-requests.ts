/** How long a click on a notification waits for a layout that is still loading. */
const REVEAL_REPLAY_WINDOW_MS = 15_000

export interface RevealTarget {
  inboxKey: string
  requestId?: string
}
type RevealHandler = (target: RevealTarget) => boolean

let handler: RevealHandler | null = null
let waiting: { target: RevealTarget; at: number } | null = null

/** Lets a layout, such as that of phones, open notifications itself. Returns a function that unregisters it. */
export function registerRevealHandler(next: RevealHandler): () => void {
  handler = next
  const held = waiting
  waiting = null
  if (held && Date.now() - held.at < REVEAL_REPLAY_WINDOW_MS) next(held.target)
  return () => {
    if (handler === next) handler = null
  }
}
/** False if the caller must open the target. */
export function requestReveal(target: RevealTarget): boolean {
  if (handler) return handler(target)
  waiting = { target, at: Date.now() }
  return false
}
