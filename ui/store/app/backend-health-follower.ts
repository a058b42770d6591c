import type { BackendHealthSnapshot } from '@shared/backend-health.ts'
import { LOST_WORK } from '@shared/terminals/terminal-status.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { getActivePlatformAdapter, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { appendAppLog, recordError } from './app-log.ts'
import { createStaleResultGuard } from './stale-results.ts'

const READY_WAIT_MS = 8000
/** Says no more than that nobody was there. */
const OVER =
  /^Backend is not ready|Reconnecting\.$|starts again by itself\.$|^The (?:connection to the computer was lost|computer was out of reach)\.$/
/** But that something wasn't done is still so. What was only to be read is loaded again. */
const UNDONE = /^Could not (?!load|read|refresh|show)/

export interface HealthOperations {
  /** Starts the store when no backend was there at the first try. */
  initialize: () => Promise<void>
  /** Loads again what came from the old process; gives up quietly when `isCurrent` turns false. */
  recover: (isCurrent: () => boolean) => Promise<void>
  markLiveWorkLost: (message: string) => void
}
export interface HealthFollower {
  /** Takes over the backend's present condition, and from then on every change. */
  install: () => void
  /** False when no backend was ready in time; the store then starts by itself once one is. */
  waitForReady: () => Promise<boolean>
  /** Brings the page up to date with the present backend process, if it isn't. */
  catchUp: () => void
  markCurrentGenerationRecovered: () => void
}

/** Mirrors the backend's condition into the state, and brings the page up to date with each new backend process. */
export function followBackendHealth(state: AppState, operations: HealthOperations): HealthFollower {
  const source = getActivePlatformAdapter().backendHealth
  let installed = false
  let recovering = 0

  async function recover(generation: number): Promise<void> {
    const isSameBackend = createStaleResultGuard(state)
    const isCurrent = () => isSameBackend() && state.backendHealth.status === 'ready'
    recovering = generation
    state.backendRecovering = true
    // A paired device lost only its connection: what runs on the computer goes on.
    if (!isRemoteControlClient()) operations.markLiveWorkLost(LOST_WORK)
    try {
      await operations.recover(isCurrent)
      if (!isCurrent()) return
      state.backendRecoveredGeneration = generation
      // What failed meanwhile says that we reconnect, which is over.
      if (OVER.test(state.error) && !UNDONE.test(state.error)) state.error = ''
      appendAppLog(state, { level: 'info', source: 'backend', message: 'Backend recovered.' })
    } catch (error) {
      if (isCurrent()) recordError(state, 'backend', error)
    } finally {
      // Overtaken, it leaves the notice to the recovery of the next process, and may itself be needed again.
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
    // A copy: a reset empties the state's records in place.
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
