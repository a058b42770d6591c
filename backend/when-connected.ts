import { setTimeout as rest } from 'node:timers/promises'
import { isConnected } from '@system/network.ts'

const LOOK_MS = 2000
/** Many computers need some seconds for their network after waking. Without one, what needs none must still be done. */
const MOST_MS = 5 * 60_000

/**
 * Resolves when the computer has a network, or has had none for some minutes. What was due during its sleep waits for that, because
 * agents and requests would fail right after waking.
 */
export async function whenConnected(): Promise<void> {
  const end = performance.now() + MOST_MS
  while (performance.now() < end && !(await isConnected())) await rest(LOOK_MS, undefined, { ref: false })
}
