/*
 * Loads the stored app data and carries out changes to the list of projects: adding, scanning,
 * removing and relocating. Most answers of the backend contain the complete data, which takeData
 * puts into the state while it keeps the order in the explorer in step. A finished scan can also
 * arrive as an event and then replaces just one project. Failures are returned to the caller,
 * recorded in the app log, or both, depending on the method.
 */
import type { AppData, Project } from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { normalizeAppSettings } from '@/settings/settings-snapshots.ts'
import { recordError } from '../app/app-log.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import type { UiStateSlice } from '../app/ui-state-slice.ts'
import { createFolderWatch, pickFolder } from './project-folders.ts'

export type AddProjectResult =
  | { kind: 'cancelled' }
  | { kind: 'existing' | 'added'; projectId: string }
  | { kind: 'failed'; message: string }
export type RelocateProjectResult =
  | { ok: true; path: string }
  | { ok: false; cancelled: true }
  | { ok: false; error: string }

export interface ProjectsSlice {
  /** Loads everything that is stored; used at the start and after the backend was replaced. */
  refreshFromBackend: () => Promise<void>
  isProjectFolderMissing: (projectId: string) => boolean
  /** `onRegistered` runs as soon as the folder is a project, before its scripts are read. */
  addProjectFromDialog: (onRegistered?: (projectId: string) => void) => Promise<AddProjectResult>
  addProjectPaths: (
    paths: string[],
  ) => Promise<{ added: string[]; failed: { path: string; message: string }[] }>
  scanProject: (projectId: string) => Promise<boolean>
  removeProject: (projectId: string) => Promise<void>
  relocateProject: (projectId: string) => Promise<RelocateProjectResult>
}

export function createProjectsSlice(state: AppState, ui: UiStateSlice): ProjectsSlice {
  const folders = createFolderWatch(state)
  const findProject = (id: string) => state.data.projects.find(project => project.id === id)

  // Keeps the person's order, drops projects that are gone and appends new ones. An order of b, x,
  // a with the known projects a, b, c becomes b, a, c. The set removes duplicates and keeps the
  // first place of each id.
  function takeData(data: AppData): void {
    state.data = data
    const known = data.projects.map(({ id }) => id)
    const order = state.explorer.projectOrder.filter(id => known.includes(id))
    state.explorer.projectOrder = [...new Set([...order, ...known])]
  }

  async function refreshFromBackend(): Promise<void> {
    // Has to be created before the request, so that it can tell afterwards whether the answer is
    // still wanted.
    const isCurrent = createStaleResultGuard(state)
    const { data, settings, workspace, explorer } = await invokeBackend('get_app_state')
    if (!isCurrent()) return
    takeData(data)
    const ids = data.projects.map(({ id }) => id)
    state.settings = normalizeAppSettings(settings, ids)
    // Normalized a second time rather than shared, so that changes to the draft don't reach the
    // settings in use.
    state.settingsDraft = normalizeAppSettings(settings, ids)
    state.settingsHydrated = true
    // After a restart of the backend, what is on screen is newer than what was stored.
    if (!state.ready) ui.restorePersistedState({ workspace, explorer })
    // Restoring may bring back a stored order of projects, so it is matched with the current
    // projects once more.
    takeData(data)
    await folders.check()
  }

  async function register(path: string): Promise<{ projectId: string; existed: boolean }> {
    // Remembers the ids from before the call, as the answer holds all projects and doesn't say
    // which one was added.
    const before = new Set(state.data.projects.map(({ id }) => id))
    takeData(await invokeBackend('add_project', { path }))
    const { projects } = state.data
    // The exact path is tried first, which also finds a project that existed already. If the
    // backend returned the path in another form, the project with a new id is taken.
    const added =
      projects.find(project => project.path === path) ?? projects.find(({ id }) => !before.has(id))
    if (!added) throw new Error('The selected folder was not registered as a project.')
    return { projectId: added.id, existed: before.has(added.id) }
  }
  async function scan(projectId: string): Promise<void> {
    state.scanningProjectIds.add(projectId)
    try {
      takeData(await invokeBackend('scan_project', { projectId }))
    } finally {
      // Also runs when the scan fails, so the project doesn't stay marked as scanning.
      state.scanningProjectIds.delete(projectId)
    }
  }
  void subscribeBackendEvent('scan:completed', ({ project }: { project: Project }) => {
    const index = state.data.projects.findIndex(({ id }) => id === project.id)
    // A project that was removed during its scan is no longer found, and the event must not bring
    // it back.
    if (index >= 0) state.data.projects[index] = project
  })

  return {
    refreshFromBackend,
    isProjectFolderMissing: id => state.missingProjectIds.includes(id),

    async addProjectFromDialog(onRegistered) {
      let registered = false
      try {
        const path = await pickFolder()
        if (!path) return { kind: 'cancelled' }
        const { projectId, existed } = await register(path)
        registered = true
        // Also called for a project that existed already, which is then returned without another
        // scan.
        onRegistered?.(projectId)
        if (existed) return { kind: 'existing', projectId }
        await scan(projectId)
        return { kind: 'added', projectId }
      } catch (error) {
        // By now nobody looks at the place where the folder was chosen.
        if (registered) recordError(state, 'projects', error)
        // A failure of the scan ends here too. The project stays registered in that case, although
        // the result says 'failed'.
        return { kind: 'failed', message: toErrorMessage(error) }
      }
    },
    async addProjectPaths(paths) {
      const added: string[] = []
      const failed: { path: string; message: string }[] = []
      // Paths are handled one after another, because register compares the ids before and after
      // its own call. Two calls at once could mistake each other's project for their own.
      for (const path of new Set(paths)) {
        try {
          const { projectId } = await register(path)
          await scan(projectId)
          added.push(projectId)
        } catch (error) {
          // One bad path doesn't stop the rest. A path whose scan fails is listed here as well,
          // even though its project was registered.
          failed.push({ path, message: toErrorMessage(error) })
        }
      }
      return { added, failed }
    },
    async scanProject(projectId) {
      try {
        await scan(projectId)
        return true
      } catch (error) {
        recordError(state, 'projects', error)
        return false
      }
    },
    async removeProject(projectId) {
      const name = findProject(projectId)?.name
      // Without a name to show, for example when the project isn't in the data, no question is
      // asked and the removal is sent directly.
      const confirmed =
        !name ||
        (await askConfirmation({
          title: 'Remove project',
          description: `Remove ${name} from the explorer? You can add it again later by choosing its folder again.`,
          confirmLabel: 'Remove',
          confirmColor: 'error',
        }))
      if (!confirmed) return
      try {
        takeData(await invokeBackend('remove_project', { projectId }))
      } catch (error) {
        recordError(state, 'projects', error)
      }
    },
    async relocateProject(projectId) {
      try {
        const chosen = await pickFolder(await invokeBackend('get_nearest_existing_folder', { projectId }))
        if (!chosen) return { ok: false, cancelled: true }
        takeData(await invokeBackend('relocate_project', { projectId, path: chosen }))
        // Clears the mark right away, so the project isn't shown as missing until the folders are
        // checked again.
        state.missingProjectIds = state.missingProjectIds.filter(id => id !== projectId)
        // Prefers the path as the backend stored it, which may differ from the chosen one.
        return { ok: true, path: findProject(projectId)?.path ?? chosen }
      } catch (error) {
        // The error is only returned and not recorded, so the caller has to show it.
        return { ok: false, error: toErrorMessage(error) }
      }
    },
  }
}
