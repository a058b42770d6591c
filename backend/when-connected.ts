import { setTimeout as rest } from 'node:timers/promises'
import { isConnected } from '@system/network.ts'

const LOOK_MS = 2000
/**
 * Longest wait for a network. Many computers need some seconds for theirs after waking, and work that needs none must still be done
 * without one.
 */
const MOST_MS = 5 * 60_000

/**
 * Resolves when the computer has a network, or has had none for some minutes. Call this before work that was due during its sleep:
 * agents and requests would fail right after waking.
 */
export async function whenConnected(): Promise<void> {
  const end = performance.now() + MOST_MS
  while (performance.now() < end && !(await isConnected())) await rest(LOOK_MS, undefined, { ref: false })
}
