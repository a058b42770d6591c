import { setTimeout as sleep } from 'node:timers/promises'

const PAUSE_MS = 5000
/** How much longer than a look the pause after it is. So all looks together take a twentieth of one processor at most. */
const PAUSE_SHARE = 20

const looks = new Set<() => Promise<void>>()
let isGoingRound = false

async function goRound(): Promise<void> {
  isGoingRound = true
  let took = 0
  while (looks.size)
    for (const look of looks) {
      await sleep(Math.max(PAUSE_MS / looks.size, PAUSE_SHARE * took), undefined, { ref: false })
      const began = performance.now()
      if (looks.has(look)) await look()
      took = performance.now() - began
    }
  isGoingRound = false
}

/**
 * Looks now and then at a checkout whose files can't be watched. All such checkouts take turns, because a `git status` in each of
 * them every few seconds would keep the computer busy. The first look comes after a pause. Returns a function that ends it.
 */
export function lookRegularly(look: () => Promise<void>): () => void {
  looks.add(look)
  if (!isGoingRound) void goRound()
  return () => looks.delete(look)
}
