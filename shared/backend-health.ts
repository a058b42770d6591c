export type BackendHealthStatus = 'stopped' | 'starting' | 'restarting' | 'ready' | 'unresponsive'

export interface BackendHealthSnapshot {
  status: BackendHealthStatus
  /** Number of backend processes started so far, which identifies the current one. */
  generation: number
  /** Unexpected failures since the backend was last ready. */
  restartCount: number
  reason: string | null
  lastError: string | null
  changedAt: number
}

export function createInitialBackendHealthSnapshot(): BackendHealthSnapshot {
  return {
    status: 'stopped',
    generation: 0,
    restartCount: 0,
    reason: null,
    lastError: null,
    changedAt: Date.now(),
  }
}

/** Thrown when no backend is ready for a request, or when it ended before answering. */
export class BackendUnavailableError extends Error {
  override readonly name = 'BackendUnavailableError'

  constructor(
    readonly health: BackendHealthSnapshot,
    message = `Backend is not ready (status: ${health.status}).`,
  ) {
    super(message)
  }
}
