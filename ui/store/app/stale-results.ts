import type { AppState } from '@/model/app/app-state.ts'

let resets = 0

/** Makes everything that was asked before count as old. */
export function bumpBackendEpoch(): void {
  resets++
}

/**
 * True until the backend's process is replaced or the page starts anew. What an older process answered must not land
 * in the state of a newer one.
 */
export function createStaleResultGuard(state: Pick<AppState, 'backendHealth'>): () => boolean {
  const [epoch, generation] = [resets, state.backendHealth.generation]
  return () => epoch === resets && generation === state.backendHealth.generation
}
/** Names the backend that answers now, for keys under which its answers are shared. */
export function getBackendGenerationKey(state: Pick<AppState, 'backendHealth'>): string {
  return `${resets}:${state.backendHealth.generation}`
}
