import type { AppState } from '@/model/app/app-state.ts'

let resets = 0

export function bumpBackendEpoch(): void {
  resets++
}

/**
 * Returns a function that is true until the backend restarts or the state is reset. Results from before must not be stored
 * afterwards.
 */
export function createStaleResultGuard(state: Pick<AppState, 'backendHealth'>): () => boolean {
  const [epoch, generation] = [resets, state.backendHealth.generation]
  return () => epoch === resets && generation === state.backendHealth.generation
}
/** Identifies the current backend process, for keys of shared requests. */
export function getBackendGenerationKey(state: Pick<AppState, 'backendHealth'>): string {
  return `${resets}:${state.backendHealth.generation}`
}
