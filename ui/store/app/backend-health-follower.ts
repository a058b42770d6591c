import type { BackendHealthSnapshot } from '@shared/backend-health.ts'
import { LOST_WORK } from '@shared/terminals/terminal-status.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { getActivePlatformAdapter, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { appendAppLog, recordError } from './app-log.ts'
import { createStaleResultGuard } from './stale-results.ts'

const READY_WAIT_MS = 8000
/** Error messages that only report a missing connection. They are removed once the backend is back. */
const OVER =
  /^Backend is not ready|Reconnecting\.$|starts again by itself\.$|^The (?:connection to the computer was lost|computer was out of reach)\.$/
/**
 * Error messages about an action that wasn't carried out. They stay after a reconnection, except for failed loads, which are
 * repeated automatically.
 */
const UNDONE = /^Could not (?!load|read|refresh|show)/

export interface HealthOperations {
  initialize: () => Promise<void>
  /** Loads the data again after a restart of the backend. Stops without an error when `isCurrent` returns false. */
  recover: (isCurrent: () => boolean) => Promise<void>
  markLiveWorkLost: (message: string) => void
}
export interface HealthFollower {
  install: () => void
  /** Resolves with false after a timeout. The store then starts later, once a backend is ready. */
  waitForReady: () => Promise<boolean>
  /** If the page's data comes from an earlier backend process, loads it again. */
  catchUp: () => void
  markCurrentGenerationRecovered: () => void
}

/** Shows the state of the backend, and loads the data again after each restart. */
export function followBackendHealth(state: AppState, operations: HealthOperations): HealthFollower {
  const source = getActivePlatformAdapter().backendHealth
  let installed = false
  let recovering = 0

  async function recover(generation: number): Promise<void> {
    const isSameBackend = createStaleResultGuard(state)
    const isCurrent = () => isSameBackend() && state.backendHealth.status === 'ready'
    recovering = generation
    state.backendRecovering = true
    // If a paired device has lost its connection, nothing has ended: terminals and agents on the computer continue.
    if (!isRemoteControlClient()) operations.markLiveWorkLost(LOST_WORK)
    try {
      await operations.recover(isCurrent)
      if (!isCurrent()) return
      state.backendRecoveredGeneration = generation
      // Removes an error message about the lost connection.
      if (OVER.test(state.error) && !UNDONE.test(state.error)) state.error = ''
      appendAppLog(state, { level: 'info', source: 'backend', message: 'Backend recovered.' })
    } catch (error) {
      if (isCurrent()) recordError(state, 'backend', error)
    } finally {
      // The backend may have restarted again during this recovery. Then the next recovery removes the notice, and this generation
      // may be recovered again.
      if (isCurrent()) state.backendRecovering = false
      else if (recovering === generation) recovering = 0
    }
  }

  function catchUp(): void {
    const { status, generation } = state.backendHealth
    if (status !== 'ready' || state.initializing || generation <= state.backendRecoveredGeneration) return
    if (!state.ready) void operations.initialize()
    else if (generation !== recovering) void recover(generation)
  }
  function apply(next: BackendHealthSnapshot): void {
    const { status } = state.backendHealth
    // Copied, because resetting the state clears the objects in it.
    state.backendHealth = { ...next }
    if (next.status !== status)
      appendAppLog(state, {
        level: next.lastError ? 'error' : 'info',
        source: 'backend',
        message: next.lastError ?? next.reason ?? `Backend is ${next.status}.`,
      })
    catchUp()
  }

  return {
    install() {
      apply(source.getSnapshot())
      if (!installed) source.subscribe(apply)
      installed = true
    },
    waitForReady() {
      if (source.getSnapshot().status === 'ready') return Promise.resolve(true)
      return new Promise(resolve => {
        const done = (ready: boolean) => {
          clearTimeout(timer)
          unsubscribe()
          resolve(ready)
        }
        const timer = setTimeout(done, READY_WAIT_MS, false)
        const unsubscribe = source.subscribe(({ status }) => status === 'ready' && done(true))
      })
    },
    catchUp,
    markCurrentGenerationRecovered() {
      if (state.backendHealth.status === 'ready')
        state.backendRecoveredGeneration = state.backendHealth.generation
    },
  }
}
