import { stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

/** A disk that has to wake up takes longer; then its folders are there with the next look. */
const PATIENCE_MS = 500

const asked = new Map<string, Promise<void>>()
/**
 * Settles when the disk of a folder answers, whatever it says. Who looks into one on a lost network disk stands still until
 * that is back; the host takes a backend that stands still for stuck, and ends it with all terminals and agents.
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
/** Learns which of the folders can be looked into now. Nobody waits again for one that was silent. */
export async function noteAnswering(folders: readonly string[]): Promise<void> {
  const hopeful = folders.filter(isAnswering)
  for (const folder of folders) void whenAnswering(folder).then(() => silent.delete(folder))
  await Promise.race([Promise.all(hopeful.map(whenAnswering)), sleep(PATIENCE_MS)])
  for (const folder of hopeful) if (asked.has(folder)) silent.add(folder)
}
