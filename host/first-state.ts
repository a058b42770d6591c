import type { Sidecar } from './sidecar.ts'

/**
 * Preloads the application state while the browser starts, as it can be megabytes. It is discarded if anything changes in the
 * backend before the page asks for it. Returns a function that provides it once; null means that the backend must be asked.
 */
export function readFirstState(sidecar: Sidecar): () => Promise<unknown> {
  let state: Promise<unknown> | null = null
  const drop = () => void (state = null)
  const stopFollowing = [
    sidecar.onEvent(drop),
    sidecar.onHealth(({ status }) => {
      if (status !== 'ready') drop()
      else state ??= sidecar.invoke('get_app_state', undefined, { asText: true }).catch(() => null)
    }),
  ]
  return async () => {
    const asked = state
    for (const stop of stopFollowing.splice(0)) stop()
    drop()
    return asked
  }
}
