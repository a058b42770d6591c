/** How long a click on a notification waits for a layout that is still being built. */
const REVEAL_REPLAY_WINDOW_MS = 15_000

/** What a notification is about. */
export interface RevealTarget {
  inboxKey: string
  requestId?: string
}
type RevealHandler = (target: RevealTarget) => boolean

let handler: RevealHandler | null = null
let waiting: { target: RevealTarget; at: number } | null = null

/** Lets one layout lead to what notifications are about in its own way; gives what ends that. */
export function registerRevealHandler(next: RevealHandler): () => void {
  handler = next
  const held = waiting
  waiting = null
  if (held && Date.now() - held.at < REVEAL_REPLAY_WINDOW_MS) next(held.target)
  return () => {
    if (handler === next) handler = null
  }
}
/** False when the caller has to lead there itself. */
export function requestReveal(target: RevealTarget): boolean {
  if (handler) return handler(target)
  waiting = { target, at: Date.now() }
  return false
}
