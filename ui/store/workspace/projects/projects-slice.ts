/*
 * Keeps the page's list of projects in step with the backend. Replies to its own commands and
 * events caused elsewhere both go through the shared functions that apply a change to
 * `state.data`; tabs, panels and other parts of the store are then told through `followProject`. A
 * removal has two phases: what belongs to the project is noted while it still exists, and closed
 * once the data has changed. Loading the stored data also restores the page at startup and repairs
 * dashboards, which are saved later in a separate step.
 */
import type { AppDataChange, Project, SavedDashboard } from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { removeLayoutNode } from '@shared/workspace/layout-edits.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { unpackProjects } from '@shared/workspace/packed-projects.ts'
import { toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { nameActivity } from '@/model/explorer/activity-tree.ts'
import { followAppData, saveShownShells } from '@/model/explorer/stored-explorer.ts'
import { normalizeAppData, repairDashboardLayouts } from '@/model/workspace/stored-data.ts'
import { invokeBackend, isRemoteControlClient, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { settingsForSubmit } from '@/settings/schema-engine.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { recordError } from '../../app/app-log.ts'
import { askConfirmation } from '../../app/confirmation.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import type { SettingsSlice } from '../../settings/settings-slice.ts'
import type { DashboardSaves } from '../base/dashboard-saves.ts'
import type { ActivitySlice } from '../../explorer/activity-slice.ts'
import type { ProjectSettingsPanelsSlice } from '../../settings/project-settings-panels-slice.ts'
import type { ProjectChange } from '../../app/store-area.ts'
import type { TabOperations } from '../tabs/tab-operations.ts'
import type { ProjectSpaces } from '../tabs/project-spaces.ts'
import type { ProjectSetupSlice } from './project-setup.ts'
import type { UiStateSlice } from '../../app/ui-state-slice.ts'
import type { Dashboards } from '../tabs/dashboards.ts'
import { applyAppDataChange, changeAppData, followMoves } from '../base/app-data.ts'
import { createFolderWatch, pickFolder } from './project-folders.ts'

/**
 * 'failed' doesn't prove that the project is absent: its scan may have failed after it was
 * registered.
 */
export type AddProjectResult =
  | { kind: 'cancelled' }
  | { kind: 'existing' | 'added'; projectId: string }
  | { kind: 'failed'; message: string }
export type RelocateProjectResult =
  | { ok: true; path: string }
  | { ok: false; cancelled: true }
  | { ok: false; error: string }

export interface ProjectsSlice {
  /**
   * Loads the stored data, at startup and after a reconnection. Resolves with false if the state was reset before the data
   * arrived.
   */
  refreshFromBackend: () => Promise<boolean>
  /**
   * Some dashboards may have lost their layout, which was then restored from an open tab. Saves them. Called later, so that
   * startup doesn't wait for it.
   */
  saveRepairedDashboards: () => Promise<void>
  isProjectFolderMissing: (projectId: string) => boolean
  /**
   * Asks for a folder and adds it as a project. `onRegistered` is called once the project exists, before its scripts are read.
   */
  addProjectFromDialog: (onRegistered?: (projectId: string) => void) => Promise<AddProjectResult>
  addProjectPaths: (
    paths: string[],
  ) => Promise<{ added: string[]; failed: { path: string; message: string }[] }>
  /**
   * Resolves with false if the scan fails. The error has been recorded by then, so the caller
   * needn't show it.
   */
  scanProject: (projectId: string) => Promise<boolean>
  removeProject: (projectId: string) => Promise<void>
  relocateProject: (projectId: string) => Promise<RelocateProjectResult>
}
type Others = Pick<ActivitySlice, 'findProjectWork' | 'stopActivityItem'> &
  Pick<SettingsSlice, 'applyCommittedSettings'> &
  Pick<DashboardSaves, 'changeLayout'> &
  Pick<ProjectSettingsPanelsSlice, 'closeProjectPanelsOf'> & {
    followProject: (change: ProjectChange) => Promise<void>
  } & Pick<TabOperations, 'noteProjectTabs'> &
  Pick<ProjectSpaces, 'pruneProjectSpaces'> &
  Pick<ProjectSetupSlice, 'queueProjectSetupPrompt'> &
  Pick<UiStateSlice, 'restorePersistedState'> &
  Pick<Dashboards, 'syncDashboardTabs'>

/**
 * Loaded only when a notice is needed, so that the page doesn't load it at startup.
 */
const loadNotices = () => import('./folder-notices.ts')

export function createProjectsSlice(state: AppState, others: Others): ProjectsSlice {
  const { checkProjectFolders } = createFolderWatch(state)
  const findProject = (id: string) => state.data.projects.find(project => project.id === id)

  // The dashboards as loaded, before a repair. Set by refreshFromBackend and taken by
  // saveRepairedDashboards; null means that there is nothing to save.
  let beforeRepair: SavedDashboard[] | null = null
  const change = (answer: Promise<AppDataChange>) => changeAppData(state, answer)

  async function refreshFromBackend(): Promise<boolean> {
    const isCurrent = createStaleResultGuard(state)
    const { data, settings, workspace, explorer } = await invokeBackend('get_app_state')
    if (!isCurrent()) return false
    state.data = normalizeAppData({ ...data, projects: unpackProjects(data.projects) })
    const projectIds = state.data.projects.map(({ id }) => id)
    // Once the page is ready, this is a reconnection. The open tabs and the explorer are then kept
    // and not restored from storage.
    const isRestoring = !state.ready
    // The backend has lost its settings, for example after a disk failure. It gets those of this page.
    const isLost = !isRestoring && !isRemoteControlClient() && !Object.keys(settings).length
    if (isLost)
      await invokeBackend('save_settings', { settings: settingsForSubmit(settingsSchema, state.settings) })
    else others.applyCommittedSettings(settings, { recordHistory: false })
    // Comes after the new data is set, because it is given the ids of the projects that exist now.
    if (isRestoring) others.restorePersistedState({ workspace, explorer }, new Set(projectIds))
    // Saving the settings may have taken time, so the guard is asked a second time before more
    // state is changed.
    if (!isCurrent()) return false
    state.settingsHydrated = true
    state.explorer.panelOrder = [...state.settings.explorerPanelLayout.order]
    followAppData(state, toRaw(state.data))
    void checkProjectFolders()
    // Has to follow the restoring of the tabs, since a lost layout is taken from an open tab.
    const repaired = repairDashboardLayouts(state.data.dashboards, state.tabs)
    if (repaired) {
      // Keeps the loaded array itself. The next line puts another array in its place.
      beforeRepair = toRaw(state.data.dashboards)
      state.data.dashboards = repaired
    }
    if (isRestoring)
      saveShownShells(
        state.explorer,
        [...state.tabs, ...state.data.dashboards].map(({ root }) => root),
      )
    others.syncDashboardTabs()
    return true
  }

  // Adds a folder, or finds the project that already has it. `existed` tells the two apart by the
  // ids from before the command.
  async function register(path: string): Promise<{ projectId: string; existed: boolean }> {
    const before = new Set(state.data.projects.map(({ id }) => id))
    const { moves } = await change(invokeBackend('add_project', { path }))
    const { projects } = state.data
    // The path is compared first, which also finds a project that was there before. If the stored
    // path differs from the chosen one, the id that wasn't there before identifies the project:
    // with 'a' before and 'a' and 'b' after, it is 'b'.
    const added =
      projects.find(project => project.path === path) ?? projects.find(({ id }) => !before.has(id))
    if (!added) throw new Error('The selected folder was not registered as a project.')
    // Not awaited, so adding the project doesn't wait for the notice.
    if (moves) void loadNotices().then(({ tellFolderFound }) => tellFolderFound(added))
    return { projectId: added.id, existed: before.has(added.id) }
  }
  // Errors are passed to the caller, but the mark for a running scan is removed in either case.
  async function scan(projectId: string): Promise<void> {
    state.scanningProjectIds.add(projectId)
    try {
      await change(invokeBackend('scan_project', { projectId }))
    } finally {
      state.scanningProjectIds.delete(projectId)
    }
  }
  function handleScanCompleted({ project }: { project: Project }): void {
    // The project may have been removed while it was scanned. Applying the late result would bring
    // it back.
    if (findProject(project.id)) applyAppDataChange(state, { projects: [project] })
  }
  void subscribeBackendEvent('scan:completed', handleScanCompleted)
  /** Call before a project is removed. The returned function closes the project's tabs and panels after the removal. */
  function noteRemoval(project: Project): () => Promise<void> {
    const projectId = project.id
    // Runs at once, while the returned function runs after the removal, when the state no longer
    // has the project.
    const closeTabs = others.noteProjectTabs(projectId)
    return async () => {
      others.closeProjectPanelsOf(projectId)
      closeTabs()
      dropUnresolvedPanes(projectId)
      others.pruneProjectSpaces()
      await others.followProject({ kind: 'removed', projectId, project })
    }
  }
  /** Applies a change that may also have added, removed or moved projects. */
  async function followChange(change: AppDataChange): Promise<void> {
    // Until startup is complete, changes are skipped, as the stored data is loaded as a whole.
    if (!state.ready) return
    if (change.moves) await followMoves(state, change.moves)
    // A copy, because the list in the state is about to change and the comparisons below need the
    // former one.
    const before = [...state.data.projects]
    // A change without an order of projects adds and removes none. With 'a' and 'b' before and the
    // order 'b', 'c', project 'a' is removed and 'c' is added.
    const ids = change.order?.projects ?? before.map(({ id }) => id)
    // Has to come before the change is applied, as noteRemoval needs the projects to be present.
    const removals = before.filter(({ id }) => !ids.includes(id)).map(noteRemoval)
    applyAppDataChange(state, change)
    for (const finish of removals) await finish()
    // Added projects are announced only now, when their data is in the state and the removed ones
    // have been cleaned up.
    for (const projectId of ids)
      if (!before.some(({ id }) => id === projectId)) await others.followProject({ kind: 'added', projectId })
  }
  void subscribeBackendEvent('app-data:changed', followChange)
  void subscribeBackendEvent('scan:problem', ({ message }) => recordError(state, 'projects', message))

  // Moves a project to another folder and returns the path that is then stored, or the requested
  // one if the project isn't in the list.
  async function relocate(projectId: string, path: string): Promise<string> {
    await followChange(await invokeBackend('relocate_project', { projectId, path }))
    // The folder is known to exist now, so the mark goes at once and not only with the next check.
    state.missingProjectIds = state.missingProjectIds.filter(id => id !== projectId)
    await others.followProject({ kind: 'relocated', projectId })
    return findProject(projectId)?.path ?? path
  }
  // Only passes `relocate` on, so that the notice can move the former project if the user agrees.
  void subscribeBackendEvent('projects:former-found', async found =>
    (await loadNotices()).offerFormer(state, found, relocate),
  )

  /** Removes placeholders for something that the removed project lacked. */
  function dropUnresolvedPanes(projectId: string): void {
    for (const tab of state.tabs)
      for (const { id, binding } of listLayoutPanes(tab.root))
        if (binding?.kind === 'unresolvedBinding' && binding.projectId === projectId)
          others.changeLayout(tab, removeLayoutNode(tab.root, id))
  }

  // Resolves with true if the removal may go on. Running work is looked up first, because it
  // decides between the plain dialog and the one with three answers.
  async function confirmRemoval({ id, name }: Project): Promise<boolean> {
    const work = await others.findProjectWork(id)
    const description = `Remove ${name} from the explorer? You can add it again later by choosing its folder again.`
    const running = `Still running: ${work.map(nameActivity).join(', ')}. Unless stopped, that goes on and is listed in Activity.`
    const answer = await askConfirmation({
      title: 'Remove project',
      confirmColor: 'error',
      ...(work.length
        ? {
            description: `${description} ${running}`,
            confirmLabel: 'Stop and remove',
            secondaryLabel: 'Remove only',
          }
        : { description, confirmLabel: 'Remove' }),
    })
    // 'secondary' removes the project and lets the work go on, while false cancels. Only true goes
    // on to stop the work.
    if (answer !== true) return answer === 'secondary'
    // All items are stopped at the same time. If a single one fails, the project stays, even
    // though the others have ended. Without any work the list is empty, which counts as success.
    const stopped = await Promise.all(work.map(others.stopActivityItem))
    return stopped.every(Boolean)
  }

  return {
    refreshFromBackend,
    async saveRepairedDashboards() {
      const base = beforeRepair
      // Cleared before the request, so that a second call doesn't save the same repair again.
      beforeRepair = null
      if (base) await change(invokeBackend('save_dashboards', { dashboards: state.data.dashboards, base }))
    },
    isProjectFolderMissing: id => state.missingProjectIds.includes(id),

    async addProjectFromDialog(onRegistered) {
      // Separates errors from before and after the project exists, which are shown in different
      // places.
      let registered = false
      try {
        const path = await pickFolder()
        if (!path) return { kind: 'cancelled' }
        const { projectId, existed } = await register(path)
        registered = true
        onRegistered?.(projectId)
        // A known project is neither scanned nor announced, and no setup is suggested for it.
        if (existed) return { kind: 'existing', projectId }
        await scan(projectId)
        await others.followProject({ kind: 'added', projectId })
        if (state.addProject.host !== 'setup') await others.queueProjectSetupPrompt(projectId, 'folder')
        return { kind: 'added', projectId }
      } catch (error) {
        // If the project was added before the error, the dialog is closed by now. The error must then be shown elsewhere.
        if (registered) recordError(state, 'projects', error)
        return { kind: 'failed', message: toErrorMessage(error) }
      }
    },
    async addProjectPaths(paths) {
      const added: string[] = []
      const failed: { path: string; message: string }[] = []
      // The set drops repeated paths and keeps their order. They are added one after another,
      // because `register` compares the list before and after its command and could take a project
      // added in parallel for its own.
      for (const path of new Set(paths)) {
        try {
          const { projectId } = await register(path)
          await scan(projectId)
          await others.followProject({ kind: 'added', projectId })
          added.push(projectId)
        } catch (error) {
          // One failing path doesn't end the loop. A path is also listed here if its project was
          // registered but the scan failed.
          failed.push({ path, message: toErrorMessage(error) })
        }
      }
      return { added, failed }
    },
    async scanProject(projectId) {
      try {
        await scan(projectId)
        await others.followProject({ kind: 'scanned', projectId })
        return true
      } catch (error) {
        recordError(state, 'projects', error)
        return false
      }
    },
    async removeProject(projectId) {
      const project = findProject(projectId)
      try {
        // Without a project in the state there is nothing to confirm or close, but the command is
        // still sent.
        if (project && !(await confirmRemoval(project))) return
        // Must come before the command, whose reply takes the project out of the state.
        const finish = project && noteRemoval(project)
        await change(invokeBackend('remove_project', { projectId }))
        await finish?.()
      } catch (error) {
        recordError(state, 'projects', error)
      }
    },
    async relocateProject(projectId) {
      // A phone can't choose a folder, because the dialog would open on the computer.
      if (isRemoteControlClient()) return { ok: false, cancelled: true }
      try {
        // The project's own folder may be gone, so the dialog starts in the nearest one that still
        // exists.
        const chosen = await pickFolder(await invokeBackend('get_nearest_existing_folder', { projectId }))
        if (!chosen) return { ok: false, cancelled: true }
        return { ok: true, path: await relocate(projectId, chosen) }
      } catch (error) {
        return { ok: false, error: toErrorMessage(error) }
      }
    },
  }
}
