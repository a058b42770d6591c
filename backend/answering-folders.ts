import { stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * How long to wait until a folder's disk answers. A disk that was asleep needs longer, and its folders are read with the next
 * check.
 */
const PATIENCE_MS = 500

const asked = new Map<string, Promise<void>>()
/**
 * Resolves when the disk of a folder answers, even with an error. Reading from a network disk that was lost would block the
 * backend. The host would then kill it, with all terminals and agents.
 */
export function whenAnswering(folder: string): Promise<void> {
  const known = asked.get(folder)
  if (known) return known
  const forget = () => void asked.delete(folder)
  const answer = stat(folder).then(forget, forget)
  asked.set(folder, answer)
  return answer
}

const silent = new Set<string>()
export const isAnswering = (folder: string): boolean => !silent.has(folder)
/** Checks which folders can be read now. If one hasn't answered before, nobody waits for it again. */
export async function noteAnswering(folders: readonly string[]): Promise<void> {
  const hopeful = folders.filter(isAnswering)
  for (const folder of folders) void whenAnswering(folder).then(() => silent.delete(folder))
  await Promise.race([Promise.all(hopeful.map(whenAnswering)), sleep(PATIENCE_MS)])
  for (const folder of hopeful) if (asked.has(folder)) silent.add(folder)
}
