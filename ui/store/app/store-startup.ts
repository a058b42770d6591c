import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { recordError } from './app-log.ts'
import { type BackendLoads, runBackendLoads } from './backend-loads.ts'
import { followBackendHealth, type HealthFollower } from './backend-health-follower.ts'
import { createStaleResultGuard } from './stale-results.ts'
import { resetAppState } from './state-reset.ts'

export interface StartSlice {
  /** Waits for the backend and loads the first data; called again while it runs, it joins in. Never rejects. */
  init: () => Promise<void>
  /** Empties the state and cuts off a start that is running; ends when that one has. */
  reset: () => Promise<void>
}
export interface StartOperations {
  /** The projects, the settings and the window's arrangement; false when the answer came too late to be used. */
  loadAppData: () => Promise<boolean>
  loads: BackendLoads
  markLiveWorkLost: (message: string) => void
  /** Runs once the page is loaded or recovered, for what had to wait until then. */
  afterLoad: () => void
}

export function createStart(state: AppState, operations: StartOperations): StartSlice {
  let follower: HealthFollower | undefined
  let running: Promise<void> | null = null
  let resets = 0
  let tried = 0

  async function recover(isCurrent: () => boolean): Promise<void> {
    await runBackendLoads([[operations.loadAppData], ...operations.loads], isCurrent)
    if (isCurrent()) operations.afterLoad()
  }

  async function start(): Promise<void> {
    const before = resets
    const isWanted = () => resets === before
    state.initializing = true
    state.error = ''
    try {
      follower ??= followBackendHealth(state, {
        initialize: init,
        recover,
        markLiveWorkLost: operations.markLiveWorkLost,
      })
      follower.install()
      const ready = await follower.waitForReady()
      if (!isWanted()) return
      if (!ready) {
        state.error = 'Backend is unavailable. Waiting for it to recover.'
        return
      }
      tried = state.backendHealth.generation
      const isCurrent = createStaleResultGuard(state)
      if (!(await operations.loadAppData()) || !isCurrent()) return
      state.ready = true
      follower.markRecovered()
      operations.afterLoad()
      await runBackendLoads(operations.loads, isCurrent)
    } catch (error) {
      if (isWanted()) recordError(state, 'backend', error)
    } finally {
      if (isWanted()) state.initializing = false
    }
  }
  function init(): Promise<void> {
    if (state.ready) return running ?? Promise.resolve()
    if (running) return running
    const run = start().finally(() => {
      if (running !== run) return
      running = null
      // A failed start is tried again when the backend next reports; one that it was replaced under, at once.
      if (state.backendHealth.generation !== tried) follower?.catchUp()
    })
    return (running = run)
  }
  // Until the settings come anew from a new backend, its reports of them are no edits of the person.
  watch(
    () => state.backendHealth.generation,
    () => (state.settingsHydrated = false),
    { flush: 'sync' },
  )
  return {
    init,
    async reset() {
      resets++
      const abandoned = running
      running = null
      resetAppState()
      await abandoned
    },
  }
}
