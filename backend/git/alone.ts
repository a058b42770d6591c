import { setTimeout } from 'node:timers/promises'
import { commitPlace } from '@shared/remote-places.ts'
import { whileStoppable } from './remote-stops.ts'
import { findRepository } from './repository.ts'
import { endRemoteCalls } from './run-git.ts'

const last = new Map<string, Promise<unknown>>()

/**
 * Two changes of one checkout would find its index locked, or undo each other. Other checkouts of the repository go on: a hook may take
 * minutes, and can be stopped by the folder. Nothing that waits for a remote may run in here, or nobody could even stage a file
 * meanwhile.
 */
export async function runAlone<T>(folders: string | readonly string[], change: () => Promise<T>): Promise<T> {
  const asked = [folders].flat()
  const places = await Promise.all(
    asked.map(async cwd => (await findRepository(cwd).catch(() => null))?.gitDir ?? cwd),
  )
  const keys = [...new Set(places)]
  const before = Promise.allSettled(keys.map(key => last.get(key) ?? Promise.resolve()))
  const run = before.then(() => whileStoppable(asked.map(commitPlace), change))
  for (const key of keys) last.set(key, run)
  const forget = () => {
    for (const key of keys) if (last.get(key) === run) last.delete(key)
  }
  run.then(forget, forget)
  return await run
}

/** As long as a status waits for a change: hooks may take minutes, and somebody may want to see the files meanwhile. */
const PATIENCE_MS = 2000

/** Before a status is read: while git writes the files of a merge, those that it is about to write look deleted. */
export async function whenStill(cwd: string): Promise<void> {
  if (!last.size) return
  const place = (await findRepository(cwd).catch(() => null))?.gitDir ?? cwd
  const patience = new AbortController()
  const waited = setTimeout(PATIENCE_MS, null, { signal: patience.signal }).catch(() => {})
  await Promise.race([Promise.allSettled([last.get(place)]), waited])
  patience.abort()
}

/** For the end of Orvo: nothing stays half changed, and nobody waits for a remote any more. */
export async function finishChanges(): Promise<void> {
  endRemoteCalls()
  while (last.size) await Promise.allSettled(last.values())
}
