import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { ProjectsSlice } from '../workspace/projects-slice.ts'
import { recordError } from './app-log.ts'
import { followBackendHealth, type HealthFollower } from './backend-health-follower.ts'

export interface StartSlice {
  /** Waits for the backend and loads the first data; called again while it runs, it joins in. */
  init: () => Promise<void>
}

export function createStart(state: AppState, slices: ProjectsSlice): StartSlice {
  let follower: HealthFollower | undefined
  let running: Promise<void> | null = null

  async function start(): Promise<void> {
    state.initializing = true
    state.error = ''
    try {
      follower ??= followBackendHealth(state, {
        initialize: init,
        recover: () => slices.refreshFromBackend(),
        markLiveWorkLost: () => {},
      })
      if (!(await follower.waitForReady())) {
        state.error = 'Backend is unavailable. Waiting for it to recover.'
        return
      }
      await slices.refreshFromBackend()
      state.ready = true
      follower.markRecovered()
    } catch (error) {
      recordError(state, 'backend', error)
    } finally {
      state.initializing = false
    }
  }
  function init(): Promise<void> {
    if (state.ready) return Promise.resolve()
    return (running ??= start().finally(() => (running = null)))
  }
  // Until the settings come anew from a new backend, its reports of them are no edits of the person.
  watch(
    () => state.backendHealth.generation,
    () => (state.settingsHydrated = false),
    { flush: 'sync' },
  )
  return { init }
}
