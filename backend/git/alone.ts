import { setTimeout } from 'node:timers/promises'
import { commitPlace } from '@shared/remote-places.ts'
import { whenStopped, whileStoppable } from './remote-stops.ts'
import { findRepository } from './repository.ts'
import { endRemoteCalls } from './run-git.ts'

const last = new Map<string, Promise<unknown>>()

/**
 * Runs changes (commits, merges, staging) of the same checkout one after the other: two at once would find git's index locked, or
 * undo each other. Other checkouts of the repository aren't held up, because a commit hook may take minutes. Never call a remote
 * in here: a slow network would keep even staging a file waiting. A change that is stopped while it waits for its turn never begins.
 */
export async function runAlone<T>(folders: string | readonly string[], change: () => Promise<T>): Promise<T> {
  const asked = [folders].flat()
  const stopped = whenStopped()
  const places = await Promise.all(
    asked.map(async cwd => (await findRepository(cwd).catch(() => null))?.gitDir ?? cwd),
  )
  const keys = [...new Set(places)]
  const before = Promise.allSettled(keys.map(key => last.get(key) ?? Promise.resolve()))
  const run = Promise.race([before, stopped]).then(() => whileStoppable(asked.map(commitPlace), change))
  const all = Promise.allSettled([before, run])
  for (const key of keys) last.set(key, all)
  void all.then(() => {
    for (const key of keys) if (last.get(key) === all) last.delete(key)
  })
  return await run
}

/**
 * How long reading a status waits for a running change. Commit hooks may take minutes, and the page needs the list of files
 * sooner.
 */
const PATIENCE_MS = 2000

/**
 * Waits for a running change before a status is read: while git writes a merge, files that it hasn't written yet look deleted.
 */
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
