import type { Project } from '@shared/contract/workspace.ts'
import { createAiBinding, createProjectShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { MenuEntry, MenuGroups } from '@/model/app/menu-entry.ts'
import type { GitActions } from '../../git/useGitActions.ts'
import { openProjectCommitPane } from '../../git/open-project-commit-pane.ts'
import { openPathInEditor, openPathInFileManager } from '../../app/open-local.ts'
import type { Velmora } from '../../useVelmora.ts'

export type ProjectActionType =
  | 'locateFolder'
  | 'openInEditor'
  | 'openFolder'
  | 'openTerminal'
  | 'newAiSession'
  | 'addProjectScript'
  | 'newAutomation'
  | 'viewTasks'
  | 'newTask'
  | 'openTaskSettings'
  | 'applyDefaultTemplate'
  | 'initGitRepository'
  | 'createCommit'
  | 'syncRepository'
  | 'openBranchPicker'
  | 'openStashDialog'
  | 'openStashPalette'
  | 'scanProject'
  | 'archiveAllAiSessions'
  | 'openProjectNotifications'
  | 'openProjectScriptScanning'
  | 'removeProject'

export interface ProjectActionState {
  folderMissing: boolean
  scanning: boolean
  canOpenLocalPaths: boolean
  canManageScripts: boolean
  canViewTasks: boolean
  canCreateTask: boolean
  canConfigureTasks: boolean
  canConfigureNotifications: boolean
  canConfigureScanning: boolean
  canApplyDefaultTemplate: boolean
  hasGitSnapshot: boolean
  canInitGitRepository: boolean
  syncing: boolean
  /** How many threads "archive all" would archive. 0 in lists that show no threads. */
  archivableThreads: number
}

export interface ProjectActionContext {
  store: Velmora
  git: Pick<GitActions, 'initRepository' | 'sync'>
  locate: (projectId: string) => Promise<unknown>
}

interface ProjectActionRow extends Pick<
  MenuEntry<ProjectActionType>,
  'label' | 'icon' | 'command' | 'color' | 'needs' | 'opensPane'
> {
  type: ProjectActionType
  isOffered: (state: ProjectActionState) => boolean
  isRunning?: (state: ProjectActionState) => boolean
  run: (project: Project, context: ProjectActionContext) => unknown
}

const hasFolder = ({ folderMissing }: ProjectActionState) => !folderMissing
const hasRepository = (state: ProjectActionState) => hasFolder(state) && state.hasGitSnapshot
const hasFolderHere = (state: ProjectActionState) => hasFolder(state) && state.canOpenLocalPaths

const PROJECT_ACTIONS: readonly (readonly ProjectActionRow[])[] = [
  [
    {
      type: 'locateFolder',
      label: 'Locate folder…',
      icon: 'i-lucide-folder-search',
      isOffered: state => state.folderMissing && state.canOpenLocalPaths,
      run: ({ id }, { locate }) => locate(id),
    },
  ],
  [
    {
      type: 'openInEditor',
      label: 'Open in editor',
      icon: 'i-lucide-code',
      isOffered: hasFolderHere,
      run: ({ path }) => openPathInEditor(path),
    },
    {
      type: 'openFolder',
      label: 'Open folder',
      icon: 'i-lucide-folder-open',
      isOffered: hasFolderHere,
      run: ({ path }) => openPathInFileManager(path),
    },
  ],
  [
    {
      type: 'openTerminal',
      label: 'Open terminal',
      icon: 'i-lucide-square-terminal',
      command: 'openExplorerRowTerminal',
      opensPane: true,
      needs: 'allowTerminals',
      isOffered: hasFolder,
      run: (project, { store }) => store.openShellInNewDedicatedTab(createProjectShellBinding(project)),
    },
    {
      type: 'newAiSession',
      label: 'New AI session',
      icon: 'i-lucide-bot',
      opensPane: true,
      needs: 'allowAiSessions',
      isOffered: hasFolder,
      run: ({ name, path }, { store }) =>
        store.openPane({
          binding: createAiBinding(store.getPreferredAiPaneAgent(), path, `AI · ${name}`),
          placement: { mode: 'dedicated' },
          reuse: { ai: true },
          aiProjectCwd: path,
        }),
    },
    {
      type: 'addProjectScript',
      label: 'Add script…',
      icon: 'i-lucide-plus',
      isOffered: state => hasFolder(state) && state.canManageScripts,
      run: ({ id }, { store }) => store.createProjectScript(id),
    },
    {
      type: 'newAutomation',
      label: 'New automation',
      icon: 'i-lucide-workflow',
      opensPane: true,
      needs: 'allowAutomationManagement',
      isOffered: hasFolder,
      run: ({ id }, { store }) => store.createAutomation(id),
    },
    {
      type: 'viewTasks',
      label: 'View all tasks',
      icon: 'i-lucide-square-kanban',
      command: 'openTaskBoard',
      opensPane: true,
      isOffered: ({ canViewTasks }) => canViewTasks,
      run: ({ id }, { store }) => store.openTaskBoardPane(id),
    },
    {
      type: 'newTask',
      label: 'New task',
      icon: 'i-lucide-circle-dot',
      opensPane: true,
      isOffered: ({ canCreateTask }) => canCreateTask,
      run: ({ id }, { store }) => store.openNewTaskPane(id),
    },
    {
      type: 'openTaskSettings',
      label: 'Task settings…',
      icon: 'i-lucide-settings-2',
      isOffered: ({ canConfigureTasks }) => canConfigureTasks,
      run: ({ id }, { store }) => store.openProjectTaskSettings(id),
    },
    {
      type: 'applyDefaultTemplate',
      label: 'Apply default template',
      icon: 'i-lucide-layout-grid',
      isOffered: ({ canApplyDefaultTemplate }) => canApplyDefaultTemplate,
      run: ({ id }, { store }) => store.applyDefaultTemplateToProject(id),
    },
  ],
  [
    {
      type: 'initGitRepository',
      label: 'Initialize git repository',
      icon: 'i-lucide-git-branch',
      isOffered: state => hasFolder(state) && state.canInitGitRepository,
      run: ({ id }, { git }) => git.initRepository(id),
    },
  ],
  [
    {
      type: 'createCommit',
      label: 'Create commit',
      icon: 'i-lucide-plus',
      command: 'openGitCommitPane',
      opensPane: true,
      needs: 'allowGitMutations',
      isOffered: hasRepository,
      run: (project, { store }) => openProjectCommitPane(store, project),
    },
    {
      type: 'syncRepository',
      label: 'Sync repository',
      icon: 'i-lucide-arrow-down-up',
      needs: 'allowGitMutations',
      isOffered: hasRepository,
      isRunning: ({ syncing }) => syncing,
      run: ({ id }, { git }) => git.sync(id),
    },
    {
      type: 'openBranchPicker',
      label: 'Open branch picker',
      icon: 'i-lucide-split',
      command: 'openGitBranchPicker',
      needs: 'allowGitMutations',
      isOffered: hasRepository,
      run: ({ id }, { store }) => store.openGitBranchPicker(id),
    },
    {
      type: 'openStashDialog',
      label: 'Stash changes…',
      icon: 'i-lucide-archive',
      needs: 'allowGitMutations',
      isOffered: hasRepository,
      run: ({ id }, { store }) => store.openGitStashDialog(id),
    },
    {
      type: 'openStashPalette',
      label: 'Manage stashes…',
      icon: 'i-lucide-archive-restore',
      needs: 'allowGitMutations',
      isOffered: hasRepository,
      run: ({ id }, { store }) => store.openGitStashPalette(id),
    },
  ],
  [
    {
      type: 'scanProject',
      label: 'Rescan project',
      icon: 'i-lucide-refresh-cw',
      needs: 'allowProjectManagement',
      isOffered: hasFolder,
      isRunning: ({ scanning }) => scanning,
      run: ({ id }, { store }) => store.scanProject(id),
    },
    {
      type: 'archiveAllAiSessions',
      label: 'Archive all',
      icon: 'i-lucide-archive',
      needs: 'allowAiSessions',
      isOffered: ({ archivableThreads }) => archivableThreads > 0,
      run: ({ id }, { store }) => store.archiveAllAiSessionsForProject(id),
    },
    {
      type: 'openProjectNotifications',
      label: 'Project notification settings',
      icon: 'i-lucide-settings-2',
      isOffered: ({ canConfigureNotifications }) => canConfigureNotifications,
      run: ({ id }, { store }) => store.openProjectNotifications(id),
    },
    {
      type: 'openProjectScriptScanning',
      label: 'Script scanning settings',
      icon: 'i-lucide-scan-search',
      isOffered: ({ canConfigureScanning }) => canConfigureScanning,
      run: ({ id }, { store }) => store.openProjectScriptScanning(id),
    },
    {
      type: 'removeProject',
      label: 'Remove project',
      icon: 'i-lucide-trash-2',
      color: 'error',
      command: 'deleteExplorerRow',
      needs: 'allowProjectManagement',
      isOffered: () => true,
      run: ({ id }, { store }) => store.removeProject(id),
    },
  ],
]

/**
 * Builds the menu of a project. `newItem` is the action that the list's shortcut for a new item runs. Shortcuts are only shown if
 * the project is a row of the explorer (`isRow`).
 */
export function buildProjectActionMenu(
  state: ProjectActionState,
  { isRow = true, newItem }: { isRow?: boolean; newItem?: ProjectActionType } = {},
): MenuGroups<ProjectActionType> {
  return PROJECT_ACTIONS.map(group =>
    group
      .filter(({ isOffered }) => isOffered(state))
      .map(({ type, isOffered: _, isRunning, run: _run, command, ...entry }) => ({
        ...entry,
        ...((isRow || !command?.includes('ExplorerRow')) && { command }),
        ...(type === newItem && { command: 'newExplorerProjectItem' }),
        action: type,
        loading: isRunning?.(state),
      })),
  )
}
/** Actions of the short menu, for rows that have buttons for the other actions. */
const TILE_ACTIONS: readonly (readonly ProjectActionType[])[] = [
  ['openStashDialog', 'openStashPalette'],
  [
    'applyDefaultTemplate',
    'archiveAllAiSessions',
    'openProjectNotifications',
    'openProjectScriptScanning',
    'removeProject',
  ],
]
/** Builds the short menu of a project. Only lists of repositories include the actions for stashes. */
export function buildProjectTileMenu(
  state: ProjectActionState,
  withStashes = false,
): MenuGroups<ProjectActionType> {
  const offered = buildProjectActionMenu(state).flat()
  return TILE_ACTIONS.slice(withStashes ? 0 : 1).map(types =>
    types.flatMap(type => offered.filter(({ action }) => action === type)),
  )
}
export function findProjectAction(type: ProjectActionType): ProjectActionRow {
  return PROJECT_ACTIONS.flat().find(row => row.type === type)!
}
