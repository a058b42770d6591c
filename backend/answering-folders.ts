import { stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

/** A sleeping disk needs longer to wake up. Its folders are included in the next check. */
const PATIENCE_MS = 500

const asked = new Map<string, Promise<void>>()
/**
 * Resolves when the folder's disk answers, even with an error. A synchronous read on a lost network disk would block the backend,
 * which the host then kills with all terminals and agents.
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
/** Checks which folders can be read now. Folders that didn't answer before aren't waited for again. */
export async function noteAnswering(folders: readonly string[]): Promise<void> {
  const hopeful = folders.filter(isAnswering)
  for (const folder of folders) void whenAnswering(folder).then(() => silent.delete(folder))
  await Promise.race([Promise.all(hopeful.map(whenAnswering)), sleep(PATIENCE_MS)])
  for (const folder of hopeful) if (asked.has(folder)) silent.add(folder)
}
