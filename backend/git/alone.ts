import { setTimeout } from 'node:timers/promises'
import { commitPlace } from '@shared/remote-places.ts'
import { whileStoppable } from './remote-stops.ts'
import { findRepository } from './repository.ts'
import { endRemoteCalls } from './run-git.ts'

const last = new Map<string, Promise<unknown>>()

/**
 * Runs the changes of a checkout one after the other: two at once would find its index locked, or undo each other. Other
 * checkouts of the repository go on, because a hook may take minutes. Never call a remote in here, or nobody could even stage a
 * file meanwhile.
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

/** How long reading a status waits for a running change: hooks may take minutes, and the page needs the list of files. */
const PATIENCE_MS = 2000

/** Waits for a running change before a status is read: while git writes a merge, files not yet written look deleted. */
export async function whenStill(cwd: string): Promise<void> {
  if (!last.size) return
  const place = (await findRepository(cwd).catch(() => null))?.gitDir ?? cwd
  const patience = new AbortController()
  const waited = setTimeout(PATIENCE_MS, null, { signal: patience.signal }).catch(() => {})
  await Promise.race([Promise.allSettled([last.get(place)]), waited])
  patience.abort()
}

/** Called when Orvo quits: ends calls to remotes and waits for running changes, so that none is left half done. */
export async function finishChanges(): Promise<void> {
  endRemoteCalls()
  while (last.size) await Promise.allSettled(last.values())
}
