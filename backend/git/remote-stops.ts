import { AsyncLocalStorage } from 'node:async_hooks'

/**
 * Ends what git does at remotes, of which one may never answer, and a commit while its hooks run. All else that it does here
 * goes on: stopped halfway, it leaves some files old and some new.
 */
export const remoteStop = new AsyncLocalStorage<AbortSignal>()
const stops = new Map<string, Set<AbortController>>()

/** Until `run` has ended, whoever names the place can stop it. */
export async function whileStoppable<T>(place: string, run: () => Promise<T>): Promise<T> {
  const own = new AbortController()
  const others = stops.get(place) ?? new Set()
  stops.set(place, others.add(own))
  try {
    return await remoteStop.run(own.signal, run)
  } finally {
    others.delete(own)
    if (!others.size && stops.get(place) === others) stops.delete(place)
  }
}
export async function stopAtRemote({ place }: { place: string }): Promise<null> {
  for (const control of stops.get(place) ?? []) control.abort()
  return null
}
