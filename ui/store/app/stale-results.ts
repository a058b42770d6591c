import type { AppState } from '@/model/app/app-state.ts'

let resets = 0

export function bumpBackendEpoch(): void {
  resets++
}

/**
 * Returns a function that tells whether results may still be stored. It returns false once the backend was restarted or the state
 * was reset.
 */
export function createStaleResultGuard(state: Pick<AppState, 'backendHealth'>): () => boolean {
  const [epoch, generation] = [resets, state.backendHealth.generation]
  return () => epoch === resets && generation === state.backendHealth.generation
}
/** Returns a text that changes with each new backend process. It is part of the keys of shared requests. */
export function getBackendGenerationKey(state: Pick<AppState, 'backendHealth'>): string {
  return `${resets}:${state.backendHealth.generation}`
}
