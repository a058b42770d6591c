import type { Project } from '@shared/contract/workspace.ts'
import type { MenuGroups } from '@/model/app/menu-entry.ts'
import { useLayoutMode } from '../../app/layout-mode.ts'
import { isLocalDesktopHost } from '../../app/open-local.ts'
import { canInitGitRepository } from '../../git/repository-init.ts'
import { useGitActions } from '../../git/useGitActions.ts'
import { canManageScripts } from '../../mobile/remote-permissions.ts'
import { useTaskAccess } from '../../tasks/task-access.ts'
import { useVelmora } from '../../useVelmora.ts'
import { useLocateProjectFolder } from './locate-project-folder.ts'
import {
  buildProjectActionMenu,
  buildProjectTileMenu,
  findProjectAction,
  type ProjectActionState,
  type ProjectActionType,
} from './project-actions.ts'

export interface ProjectMenuOptions {
  /** Whether the list also shows the project's threads. The menu then offers to archive all of them. */
  withThreads?: boolean
  /** Whether the short menu contains the actions for stashes. */
  withStashes?: boolean
  /** Whether the project is a row of the explorer, where the shortcuts for rows work. */
  isRow?: boolean
  /** The action that the list's shortcut for a new item runs. */
  newItem?: ProjectActionType
}
export interface ProjectActions {
  menuOf: (project: Project, options?: ProjectMenuOptions) => MenuGroups<ProjectActionType>
  /** Returns the short menu, for rows that have buttons for the other actions. */
  tileMenuOf: (project: Project, options?: ProjectMenuOptions) => MenuGroups<ProjectActionType>
  /**
   * Runs an action of the menu. Call this before any `await` in the click handler, because the click decides whether a new tab is
   * opened.
   */
  runAction: (type: ProjectActionType, projectId: string) => unknown
}

export function useProjectActions(): ProjectActions {
  const store = useVelmora()
  const { locate } = useLocateProjectFolder()
  const tasks = useTaskAccess(store)
  const { isMobile } = useLayoutMode()
  const context = { store, git: useGitActions(), locate }
  const stateOf = (
    { id }: Project,
    { withThreads = false }: ProjectMenuOptions = {},
  ): ProjectActionState => ({
    folderMissing: store.isProjectFolderMissing(id),
    scanning: store.state.scanningProjectIds.has(id),
    canOpenLocalPaths: isLocalDesktopHost(),
    canManageScripts: canManageScripts(store.state.settings),
    // Phones have no task board.
    canViewTasks: tasks.canRead.value && !isMobile.value,
    canCreateTask: tasks.canWrite.value && !isMobile.value,
    canConfigureTasks: tasks.allows('projectSettings', { statuses: [] }),
    // Notifications appear on the computer, and not on phones.
    canConfigureNotifications: !isMobile.value,
    // Only the computer itself may change this setting.
    canConfigureScanning: isLocalDesktopHost(),
    canApplyDefaultTemplate: store.canApplyDefaultTemplateToProject(id),
    hasGitSnapshot: !!store.getGitRepoSnapshot(id),
    canInitGitRepository: canInitGitRepository(store.state, id),
    syncing: store.state.git.loadingRemoteProjectIds.has(id),
    archivableThreads: withThreads ? store.getActiveAiSessionEntriesForProject(id).length : 0,
  })
  return {
    menuOf: (project, options) => buildProjectActionMenu(stateOf(project, options), options),
    tileMenuOf: (project, options) => buildProjectTileMenu(stateOf(project, options), options?.withStashes),
    runAction(type, projectId) {
      const project = store.getProjectById(projectId)
      return project && findProjectAction(type).run(project, context)
    },
  }
}
