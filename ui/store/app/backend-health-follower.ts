import type { BackendHealthSnapshot } from '@shared/backend-health.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { appendAppLog, recordError } from './app-log.ts'

const READY_WAIT_MS = 8000
const LOST_WORK = 'Backend restarted; live process was lost.'

export interface HealthOperations {
  /** Starts the store when no backend was there at the first try. */
  initialize: () => Promise<void>
  /** Loads again what came from the old process; gives up quietly when `isCurrent` turns false. */
  recover: (isCurrent: () => boolean) => Promise<void>
  markLiveWorkLost: (message: string) => void
}
export interface HealthFollower {
  /** False when no backend was ready in time; the store then starts by itself once one is. */
  waitForReady: () => Promise<boolean>
  markRecovered: () => void
}

/** Mirrors the backend's condition into the state, and brings the page up to date with each new backend process. */
export function followBackendHealth(state: AppState, operations: HealthOperations): HealthFollower {
  const source = getActivePlatformAdapter().backendHealth

  async function recover(generation: number): Promise<void> {
    const isCurrent = () =>
      state.backendHealth.status === 'ready' && state.backendHealth.generation === generation
    if (!state.ready) return operations.initialize()
    state.backendRecovering = true
    operations.markLiveWorkLost(LOST_WORK)
    try {
      await operations.recover(isCurrent)
      if (!isCurrent()) return
      state.backendRecoveredGeneration = generation
      appendAppLog(state, { level: 'info', source: 'backend', message: 'Backend recovered.' })
    } catch (error) {
      if (isCurrent()) recordError(state, 'backend', error)
    } finally {
      // A newer process has started a recovery of its own, which ends this notice.
      if (isCurrent()) state.backendRecovering = false
    }
  }

  let recovering = 0
  function apply(next: BackendHealthSnapshot): void {
    const previous = state.backendHealth
    state.backendHealth = next
    const { status, generation, lastError, reason } = next
    if (status !== previous.status)
      appendAppLog(state, {
        level: lastError ? 'error' : 'info',
        source: 'backend',
        message: lastError ?? reason ?? `Backend is ${status}.`,
      })
    if (status !== 'ready' || state.initializing) return
    if (generation <= state.backendRecoveredGeneration || generation === recovering) return
    recovering = generation
    void recover(generation).finally(() => {
      if (recovering === generation) recovering = 0
    })
  }
  apply(source.getSnapshot())
  source.subscribe(apply)

  return {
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
    markRecovered() {
      if (state.backendHealth.status === 'ready')
        state.backendRecoveredGeneration = state.backendHealth.generation
    },
  }
}
