import type { Sidecar } from './sidecar.ts'

/**
 * Reads what the page asks for first while the browser still starts: after years of work it is megabytes. Whatever happens in
 * the backend before the page asks makes it old. Gives it once; null when the backend must be asked.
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
