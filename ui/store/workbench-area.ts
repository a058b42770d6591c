/*
 * Builds the store area for the window by creating its slices over one shared state and merging
 * their functions into a single operations object. The settings and workspace slices are created
 * once and handed to the slices that depend on them, so these work together instead of on separate
 * instances. Functions from outside the area come in through the second parameter. Committed
 * settings from the backend go to the settings slice, and the load and refresh lists name the work
 * to run at those moments.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { onAppStateReset } from './app/state-reset.ts'
import type { StoreArea } from './app/store-area.ts'
import { createUiStateSlice, type UiStateSlice } from './app/ui-state-slice.ts'
import { createUpdatesSlice, type UpdatesSlice } from './app/updates-slice.ts'
import { type ActivitySlice, createActivitySlice } from './explorer/activity-slice.ts'
import { createExplorerPanelsSlice, type ExplorerPanelsSlice } from './explorer/explorer-panels-slice.ts'
import { createProjectSpacesSlice, type ProjectSpacesSlice } from './explorer/project-spaces-slice.ts'
import { createScriptsTreeSlice, type ScriptsTreeSlice } from './explorer/scripts-tree-slice.ts'
import { createSidebarViewsSlice, type SidebarViewsSlice } from './explorer/sidebar-views-slice.ts'
import { type AddProjectSlice, createAddProjectSlice } from './onboarding/add-project-slice.ts'
import { type ChecklistSlice, createOnboardingChecklistSlice } from './onboarding/checklist-slice.ts'
import {
  createProjectSettingsPanelsSlice,
  type ProjectSettingsPanelsSlice,
} from './settings/project-settings-panels-slice.ts'
import { createSettingsDialogSlice, type SettingsDialogSlice } from './settings/settings-dialog-slice.ts'
import { createSettingsSlice, type SettingsSlice } from './settings/settings-slice.ts'
import {
  createProjectScriptsSlice,
  type ProjectScriptsSlice,
} from './workspace/projects/project-scripts-slice.ts'
import { createProjectSetupSlice, type ProjectSetupSlice } from './workspace/projects/project-setup.ts'
import { createProjectsSlice, type ProjectsSlice } from './workspace/projects/projects-slice.ts'
import { loadBuiltinWorkspaceTemplates } from './workspace/templates/template-calls.ts'
import { createWorkspaceSlice, type WorkspaceSlice } from './workspace/workspace-slice.ts'

/** The functions for the window itself: settings, projects, tabs with their panes, and the explorer. */
export interface WorkbenchOperations
  extends
    UiStateSlice,
    UpdatesSlice,
    SettingsSlice,
    SettingsDialogSlice,
    ProjectSettingsPanelsSlice,
    SidebarViewsSlice,
    ProjectSpacesSlice,
    ExplorerPanelsSlice,
    ScriptsTreeSlice,
    ActivitySlice,
    ProjectScriptsSlice,
    ProjectsSlice,
    ProjectSetupSlice,
    AddProjectSlice,
    ChecklistSlice,
    WorkspaceSlice {}

/**
 * Derived from the second parameters of three slices, so when one of them needs another function,
 * the caller of createWorkbenchArea must supply it too, without a change here.
 */
type Others = Parameters<typeof createWorkspaceSlice>[1] &
  Parameters<typeof createProjectsSlice>[1] &
  Parameters<typeof createProjectScriptsSlice>[1]

export function createWorkbenchArea(state: AppState, store: Others): StoreArea<WorkbenchOperations> {
  const ui = createUiStateSlice(state)
  const updates = createUpdatesSlice(state)
  // The panels, the dialog, the explorer panels, the settings event and the reset below all use
  // this instance. A second one would not share anything that the slice keeps outside the app
  // state.
  const settings = createSettingsSlice(state)
  const panels = createProjectSettingsPanelsSlice(state, settings)
  // Created before the returned object because several explorer slices take it as an argument. Two
  // of them take it twice, once for each of two separate parameters.
  const workspace = createWorkspaceSlice(state, store)
  const projects = createProjectsSlice(state, store)
  onAppStateReset(state, settings.resetSettingsSession, { detached: true })
  // If two slices had a function with the same name, the one spread later would win. The settings
  // event reads settingsHydrated when it arrives, not when the area is built, so changes are
  // recorded in the history only once that flag is set. The update check is started with void: the
  // load neither waits for it nor receives its error.
  return {
    operations: {
      ...ui,
      ...updates,
      ...settings,
      ...panels,
      ...createProjectSetupSlice(state),
      ...createSettingsDialogSlice(state, settings),
      ...createSidebarViewsSlice(state),
      ...projects,
      ...createAddProjectSlice(state),
      ...createOnboardingChecklistSlice(state),
      ...workspace,
      ...createProjectSpacesSlice(state, workspace),
      ...createExplorerPanelsSlice(state, settings, workspace),
      ...createScriptsTreeSlice(state, workspace, workspace),
      ...createActivitySlice(state, workspace, workspace),
      ...createProjectScriptsSlice(state, store),
    },
    events: {
      'settings:changed': next =>
        settings.applyCommittedSettings(next, { recordHistory: state.settingsHydrated }),
    },
    loads: {
      load: [
        () => loadBuiltinWorkspaceTemplates(state),
        // Saves the arrangement of tabs and panes if it was changed while there was no backend.
        ui.flushUiState,
        () => void updates.checkForUpdates({ silent: true }),
      ],
      refresh: [projects.saveRepairedDashboards],
    },
  }
}
