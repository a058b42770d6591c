/*
 * Assembles the page's store from slices that all work on the same `state`. `buildStore` first
 * creates the slices that others depend on, then merges the operations of all slices into one
 * object. With that object it wires the backend's events and prepares the start, which loads the
 * data and picks up again after a backend restart. Slices reach each other through the arguments
 * they are given here, so the order of creation follows their dependencies.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { type ActivitySlice, createActivitySlice } from '../explorer/activity-slice.ts'
import { createExplorerPanelsSlice, type ExplorerPanelsSlice } from '../explorer/explorer-panels-slice.ts'
import { createProjectSpacesSlice, type ProjectSpacesSlice } from '../explorer/project-spaces-slice.ts'
import { createScriptsTreeSlice, type ScriptsTreeSlice } from '../explorer/scripts-tree-slice.ts'
import { createSidebarViewsSlice, type SidebarViewsSlice } from '../explorer/sidebar-views-slice.ts'
import { createWorktreeEnvsSlice, type WorktreeEnvsSlice } from '../git/worktree-envs.ts'
import { type AddProjectSlice, createAddProjectSlice } from '../onboarding/add-project-slice.ts'
import { type ChecklistSlice, createChecklistSlice } from '../onboarding/checklist-slice.ts'
import {
  createProjectSettingsPanelsSlice,
  type ProjectSettingsPanelsSlice,
} from '../settings/project-settings-panels-slice.ts'
import { createSettingsDialogSlice, type SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import { createSettingsSlice, type SettingsSlice } from '../settings/settings-slice.ts'
import { createKillPortSlice, type KillPortSlice } from '../terminals/kill-port-slice.ts'
import { createPaneStatusesSlice, type PaneStatusesSlice } from '../terminals/pane-statuses-slice.ts'
import {
  createTerminalSessionsSlice,
  type TerminalSessionsSlice,
} from '../terminals/terminal-sessions-slice.ts'
import { createProjectScriptsSlice, type ProjectScriptsSlice } from '../workspace/project-scripts-slice.ts'
import { createProjectSetupSlice, type ProjectSetupSlice } from '../workspace/project-setup.ts'
import { createProjectsSlice, type ProjectsSlice } from '../workspace/projects-slice.ts'
import { createWorkspaceSlice, type WorkspaceSlice } from '../workspace/workspace-slice.ts'
import { loadBuiltinWorkspaceTemplates } from '../workspace/template-calls.ts'
import { wireBackendEvents } from './backend-events.ts'
import type { BackendLoads } from './backend-loads.ts'
import { onAppStateReset } from './state-reset.ts'
import { state } from './state.ts'
import { createStart, type StartSlice } from './store-startup.ts'
import { createUiStateSlice, type UiStateSlice } from './ui-state-slice.ts'
import { createUpdatesSlice, type UpdatesSlice } from './updates-slice.ts'

/** A slice adds its line here and its piece to `slices`. */
export interface Velmora
  extends
    StartSlice,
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
    KillPortSlice,
    PaneStatusesSlice,
    TerminalSessionsSlice,
    WorkspaceSlice,
    WorktreeEnvsSlice {
  /**
   * The same reactive object that the slices received, so what one of them changes is visible to
   * the others and to the page.
   */
  state: AppState
}

/**
 * Meant to be called once per page. Another call would create new slices on the same state, and
 * would wire the events and add the reset hook again.
 */
export function buildStore(): Velmora {
  // The slices in constants are arguments of later ones, so they can't be moved below their users:
  // `panels` needs `settings`, `workspace` needs `sessions`, and `spaces` needs `workspace`.
  const ui = createUiStateSlice(state)
  const settings = createSettingsSlice(state)
  const panels = createProjectSettingsPanelsSlice(state, settings)
  const setup = createProjectSetupSlice(state)
  const sessions = createTerminalSessionsSlice(state)
  const workspace = createWorkspaceSlice(state, sessions)
  const spaces = createProjectSpacesSlice(state, workspace)
  // Spreading copies the members as they are now, and a later slice replaces a member of the same
  // name. Values that change belong in `state`, because a copied one would stay as it was. The
  // projects slice gets a merged object of its own, since `slices` doesn't exist yet while it is
  // being built.
  const slices = {
    ...ui,
    ...settings,
    ...panels,
    ...setup,
    ...createSettingsDialogSlice(state, settings),
    ...createUpdatesSlice(state),
    ...createSidebarViewsSlice(state),
    ...createProjectsSlice(state, { ...ui, ...settings, ...panels, ...setup, ...workspace }),
    ...createAddProjectSlice(state),
    ...createChecklistSlice(state),
    ...createKillPortSlice(state),
    ...createPaneStatusesSlice(state),
    ...sessions,
    ...workspace,
    ...spaces,
    ...createExplorerPanelsSlice(state, settings, workspace),
    ...createScriptsTreeSlice(state, workspace, spaces),
    ...createActivitySlice(state, workspace, spaces),
    ...createProjectScriptsSlice(state),
    ...createWorktreeEnvsSlice(state, workspace),
  }
  // Needs the merged object, so it comes after all slices are created. The members of `start` are
  // not part of it.
  wireBackendEvents(state, slices)
  // The hook runs after `ready` has become false but before the fields get their defaults, so it
  // still finds the old values. `detached` keeps it even if the store is built in a scope that
  // ends. It is called without its object, so it can't rely on `this`.
  onAppStateReset(state, settings.resetSettingsSession, { detached: true })

  /** What a feature reads from the backend at the start and again from each new backend process. */
  const loads: BackendLoads = [
    [
      slices.loadPaneStatuses,
      slices.loadTerminalHistories,
      slices.loadUsedEnvs,
      () => loadBuiltinWorkspaceTemplates(state),
    ],
  ]
  // Receives its work as functions, so that it doesn't depend on the slices directly. They are
  // passed without their object as well, and must work without `this`.
  const start = createStart(state, {
    loadAppData: slices.refreshFromBackend,
    loads,
    markLiveWorkLost: slices.markBackendRuntimesLost,
    afterLoad() {
      // What was changed while the backend was away.
      slices.flushUiState()
      // Not awaited, so `afterLoad` returns without waiting for the update check.
      void slices.checkForUpdates({ silent: true })
    },
  })
  // `state` is passed on as the same object, not as a copy. `start` is spread last, so its members
  // win over those of the same name in a slice.
  return { state, ...slices, ...start }
}
