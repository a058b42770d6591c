import { setTimeout as sleep } from 'node:timers/promises'
import { isAnswering, noteAnswering } from '../../answering-folders.ts'

const PAUSE_MS = 5000
/** How much longer than a look the pause after it is. So all looks together take a twentieth of one processor at most. */
const PAUSE_SHARE = 20

/** The folder of each look. */
const looks = new Map<() => Promise<void>, string>()
let isGoingRound = false

async function goRound(): Promise<void> {
  isGoingRound = true
  let took = 0
  while (looks.size)
    for (const [look, folder] of looks) {
      await sleep(Math.max(PAUSE_MS / looks.size, PAUSE_SHARE * took), undefined, { ref: false })
      const began = performance.now()
      // Git would wait for a lost network disk, and all other checkouts would wait with it.
      await noteAnswering([folder])
      if (looks.has(look) && isAnswering(folder)) await look()
      took = performance.now() - began
    }
  isGoingRound = false
}

/**
 * Looks now and then at a checkout whose files can't be watched. All such checkouts take turns, because a `git status` in each of
 * them every few seconds would keep the computer busy. The first look comes after a pause. Returns a function that ends it.
 */
export function lookRegularly(folder: string, look: () => Promise<void>): () => void {
  looks.set(look, folder)
  if (!isGoingRound) void goRound()
  return () => looks.delete(look)
}
