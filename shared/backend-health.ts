export type BackendHealthStatus = 'stopped' | 'starting' | 'restarting' | 'ready' | 'unresponsive'

/** The backend's condition as the host last saw it. */
export interface BackendHealthSnapshot {
  status: BackendHealthStatus
  /** How many backend processes were started so far; tells one process from the next. */
  generation: number
  /** Unexpected failures since the backend was last found ready. */
  restartCount: number
  reason: string | null
  lastError: string | null
  changedAt: number
}

export function createInitialBackendHealthSnapshot(now = Date.now()): BackendHealthSnapshot {
  return { status: 'stopped', generation: 0, restartCount: 0, reason: null, lastError: null, changedAt: now }
}

/** Raised for a request that no backend is ready to take, or that one took and didn't live to answer. */
export class BackendUnavailableError extends Error {
  override readonly name = 'BackendUnavailableError'

  constructor(
    readonly health: BackendHealthSnapshot,
    message = `Backend is not ready (status: ${health.status}).`,
  ) {
    super(message)
  }
}
