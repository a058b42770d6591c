import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { recordError } from './app/app-log.ts'
import { followBackendHealth, type HealthFollower } from './app/backend-health-follower.ts'
import {
  type BackendLoad,
  type BackendLoadContext,
  type LoadStage,
  runBackendLoads,
} from './app/backend-loads.ts'
import { createStaleResultGuard } from './app/stale-results.ts'
import { resetAppState } from './app/state-reset.ts'
import type { ProjectChange, StoreArea } from './app/store-area.ts'
import type { ProjectsSlice } from './workspace/projects/projects-slice.ts'

export interface StartSlice {
  /** Waits for the backend and loads all data. If that has already begun, returns the same promise. Never rejects. */
  init: () => Promise<void>
  /** Clears the state and cancels a running start. Resolves once that start has stopped. */
  reset: () => Promise<void>
  /** Call after a project was added, moved or removed. All areas are informed. Never rejects: errors are shown. */
  followProject: (change: ProjectChange) => Promise<void>
  /**
   * Adds an area whose code was loaded after the start. The area's data is loaded immediately, and after each restart of the
   * backend.
   */
  addLateArea: (area: StoreArea) => Promise<void>
}

export function createStart(
  state: AppState,
  firstAreas: readonly StoreArea[],
  store: Pick<ProjectsSlice, 'refreshFromBackend'>,
): StartSlice {
  const areas = [...firstAreas]
  let follower: HealthFollower | undefined
  let running: Promise<void> | null = null
  let resets = 0
  let tried = 0

  /** Collects what the areas load. An area that is added during a load is missing here, as `addLateArea` loads its data. */
  function loadsOf(from: readonly StoreArea[]): Record<LoadStage, BackendLoad[]> {
    const of = (stage: LoadStage) => from.flatMap(({ loads }) => loads?.[stage] ?? [])
    return { declare: of('declare'), load: of('load'), refresh: of('refresh') }
  }

  function recover(isCurrent: () => boolean): Promise<void> {
    const { declare, load, refresh } = loadsOf(areas)
    const stages = [declare, [() => store.refreshFromBackend()], load, refresh]
    const reason = isRemoteControlClient() ? 'fresh-session' : 'restart'
    return runBackendLoads(stages, { reason, isCurrent })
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
        markLiveWorkLost: message => areas.forEach(area => area.markLiveWorkLost?.(message)),
      })
      follower.install()
      const ready = await follower.waitForReady()
      if (!isWanted()) return
      if (!ready) {
        state.error = 'Backend is unavailable. Waiting for it to recover.'
        return
      }
      tried = state.backendHealth.generation
      const context: BackendLoadContext = { reason: 'start', isCurrent: createStaleResultGuard(state) }
      const { declare, load, refresh } = loadsOf(areas)
      // If an area fails here, the error is shown, but the projects are loaded anyway.
      await runBackendLoads([declare], context).catch((error: unknown) =>
        recordError(state, 'backend', error),
      )
      if (!(await store.refreshFromBackend()) || !context.isCurrent()) return
      state.ready = true
      follower.markCurrentGenerationRecovered()
      await runBackendLoads([load, refresh], context)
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
      // A failed start is repeated when the backend reports its status again. If the backend was replaced during the start, it is
      // repeated immediately.
      if (state.backendHealth.generation !== tried) follower?.catchUp()
    })
    return (running = run)
  }
  // A new backend sends its settings. They aren't edits of the person, so they stay out of the undo history until all settings
  // are loaded.
  watch(
    () => state.backendHealth.generation,
    () => (state.settingsHydrated = false),
    { flush: 'sync' },
  )
  // When the permissions of a paired device change, it loads the data that was refused or incomplete before.
  watch(
    () => state.ready && isRemoteControlClient() && JSON.stringify(state.settings.remoteControlPermissions),
    (now, before) => {
      if (!now || !before) return
      recover(createStaleResultGuard(state)).catch((error: unknown) => recordError(state, 'backend', error))
    },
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
    async followProject(change) {
      const results = await Promise.allSettled(areas.map(async area => area.followProject?.(change)))
      for (const result of results)
        if (result.status === 'rejected') recordError(state, 'projects', result.reason)
    },
    async addLateArea(area) {
      areas.push(area)
      if (!state.ready) await running
      // The store hasn't started yet. Its start loads this area, too.
      if (!state.ready) return
      const context: BackendLoadContext = { reason: 'start', isCurrent: createStaleResultGuard(state) }
      const { declare, load, refresh } = loadsOf([area])
      await runBackendLoads([declare, load, refresh], context).catch((error: unknown) =>
        recordError(state, 'backend', error),
      )
    },
  }
}
