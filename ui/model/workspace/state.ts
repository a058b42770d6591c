import type {
  AppData,
  ClosedWorkspace,
  ProjectSetupCommand,
  ProjectSetupSource,
  WorkspaceTab,
  WorkspaceTemplate,
} from '@shared/contract/workspace.ts'
import type { StoredPaneDraft } from './pane-drafts.ts'

export const DEFAULT_DASHBOARD_ICON = 'lucide:layout-dashboard'

export interface PaneAddress {
  tabId: string
  paneId: string
}
/** A tab and the pane that was focused in it, if it has panes. */
export interface NavigationEntry {
  tabId: string
  paneId: string | null
}
/** A glance, overlay or preview. It contains its own tab, which is never saved. */
export interface TransientTabHolder {
  tab: WorkspaceTab
}
/** A pane for a quick look, shown above the workspace. */
export interface Glance extends TransientTabHolder {
  /** The tab that was active when the glance opened. */
  originTabId: string | null
}
export type OverlayType = 'cover' | 'modal' | 'slideover'
/** A pane shown above another one. Overlays of the same host are stacked. */
export interface PaneOverlay extends TransientTabHolder {
  type: OverlayType
  hostPaneId: string
  /** The current address of the host pane. */
  returnTo: PaneAddress
  returnElement: HTMLElement | null
}
export interface ProjectSpacesState {
  active: string | null
  lastTabBySpace: Record<string, string>
  recent: string[]
  hidden: string[]
}
/** The space of a project that is still being cloned. */
export interface PendingProjectSpace {
  /** Replaces the project's id. */
  key: string
  name: string
  source: 'clone'
  url: string
  /** The space that was active when cloning began. */
  previousSpace: string | null
  previousTabId: string
}
export interface ProjectSetupState {
  open: boolean
  projectId: string | null
  source: ProjectSetupSource | null
  commands: ProjectSetupCommand[]
  selectedCommandIds: Set<string>
  loadingProjectIds: Set<string>
}

export interface WorkspaceAreaState {
  data: AppData
  missingProjectIds: string[]
  scanningProjectIds: Set<string>
  projectSetup: ProjectSetupState

  tabs: WorkspaceTab[]
  activeTabId: string
  /** The most recently active tab comes first. */
  recentTabIds: string[]
  /** The current walk through the recent tabs. After `expiresAt`, the next key press starts a new one. */
  recentTabCycle: { ids: string[]; index: number; expiresAt: number } | null
  focusedPaneByTab: Record<string, string | null>
  /**
   * Displayed names of open terminals and git panes, by runtime key. They are kept so that the numbers of equal names don't
   * change.
   */
  terminalNames: Record<string, string>
  focusedTransientTabId: string | null
  paneFocusRequest: { paneId: string; token: number } | null
  pullRequestRevealRequest: { paneId: string; path: string; line: number | null; token: number } | null
  fullscreenPane: PaneAddress | null
  /** Panes opened for a quick look. The last one is in front. */
  glances: Glance[]
  paneOverlays: PaneOverlay[]
  inboxPreview: TransientTabHolder | null
  navigationHistory: { back: NavigationEntry[]; forward: NavigationEntry[] }
  recentlyClosedWorkspaces: ClosedWorkspace[]
  paneDrafts: StoredPaneDraft[]
  projectSpaces: ProjectSpacesState
  pendingProjects: PendingProjectSpace[]

  builtinTemplates: WorkspaceTemplate[]
  saveDashboardOpen: boolean
  saveDashboardName: string
  saveDashboardIcon: string
  saveDashboardAttachedProjectId: string | null
  renameDashboardOpen: boolean
  renameDashboardId: string | null
  renameDashboardName: string
  renameDashboardIcon: string
  renameDashboardAttachedProjectId: string | null
  renameShellOpen: boolean
  renameShellId: string | null
  renameShellName: string
  saveTemplateOpen: boolean
  saveTemplateName: string
  saveTemplateDescription: string
  saveTemplateIcon: string
  saveTemplateSourceTabId: string | null
  templateEditReturnTabId: string | null
  applyTemplateOpen: boolean
  applyTemplateChoiceId: string | null
  applyTemplateTargetProjectId: string | null
  applyTemplateTargetTabMode: string
}

export function defaultAppData(): AppData {
  return {
    projects: [],
    dashboards: [],
    automations: [],
    libraryItems: [],
    templates: [],
    defaultTemplateId: null,
    projectTemplateDefaults: {},
  }
}

function defaultProjectSetupState(): ProjectSetupState {
  return {
    open: false,
    projectId: null,
    source: null,
    commands: [],
    selectedCommandIds: new Set(),
    loadingProjectIds: new Set(),
  }
}

export function defaultProjectSpacesState(): ProjectSpacesState {
  return { active: null, lastTabBySpace: {}, recent: [], hidden: [] }
}

export function defaultWorkspaceAreaState(firstTab: WorkspaceTab): WorkspaceAreaState {
  return {
    data: defaultAppData(),
    missingProjectIds: [],
    scanningProjectIds: new Set(),
    projectSetup: defaultProjectSetupState(),
    tabs: [firstTab],
    activeTabId: firstTab.id,
    recentTabIds: [firstTab.id],
    recentTabCycle: null,
    focusedPaneByTab: {},
    terminalNames: {},
    focusedTransientTabId: null,
    paneFocusRequest: null,
    pullRequestRevealRequest: null,
    fullscreenPane: null,
    glances: [],
    paneOverlays: [],
    inboxPreview: null,
    navigationHistory: { back: [], forward: [] },
    recentlyClosedWorkspaces: [],
    paneDrafts: [],
    projectSpaces: defaultProjectSpacesState(),
    pendingProjects: [],
    builtinTemplates: [],
    saveDashboardOpen: false,
    saveDashboardName: '',
    saveDashboardIcon: DEFAULT_DASHBOARD_ICON,
    saveDashboardAttachedProjectId: null,
    renameDashboardOpen: false,
    renameDashboardId: null,
    renameDashboardName: '',
    renameDashboardIcon: DEFAULT_DASHBOARD_ICON,
    renameDashboardAttachedProjectId: null,
    renameShellOpen: false,
    renameShellId: null,
    renameShellName: '',
    saveTemplateOpen: false,
    saveTemplateName: '',
    saveTemplateDescription: '',
    saveTemplateIcon: DEFAULT_DASHBOARD_ICON,
    saveTemplateSourceTabId: null,
    templateEditReturnTabId: null,
    applyTemplateOpen: false,
    applyTemplateChoiceId: null,
    applyTemplateTargetProjectId: null,
    applyTemplateTargetTabMode: 'newWorkspace',
  }
}
