import { AsyncLocalStorage } from 'node:async_hooks'
import { KnownError } from '@shared/errors.ts'

/**
 * Signal that stops the git commands of a request when the person cancels it. They may wait for a remote that never answers, or
 * for a hook.
 */
export const remoteStop = new AsyncLocalStorage<AbortSignal>()
const stops = new Map<string, Set<AbortController>>()

/** Rejects when the request that runs now is stopped. Never settles in one that began after the stop, because it cleans up. */
export function whenStopped(): Promise<never> {
  const stopped = new Promise<never>((_, reject) => {
    const stop = () => reject(new KnownError('It was stopped.', 'stopped'))
    remoteStop.getStore()?.addEventListener('abort', stop, { once: true })
  })
  stopped.catch(() => {})
  return stopped
}

export async function whileStoppable<T>(
  places: string | readonly string[],
  run: () => Promise<T>,
): Promise<T> {
  const own = new AbortController()
  const around = remoteStop.getStore()
  const named = [places].flat()
  for (const place of named) stops.set(place, (stops.get(place) ?? new Set()).add(own))
  try {
    return await remoteStop.run(around ? AbortSignal.any([around, own.signal]) : own.signal, run)
  } finally {
    for (const place of named) {
      stops.get(place)?.delete(own)
      if (!stops.get(place)?.size) stops.delete(place)
    }
  }
}
export async function stopAtRemote({ place }: { place: string }): Promise<null> {
  for (const control of stops.get(place) ?? []) control.abort()
  return null
}
