import type { Automation } from '../automations/records.ts'
import type { FolderMoves } from '../moved-folders.ts'
import type { LayoutNode } from '../workspace/layout-types.ts'
import type { PaneBinding } from '../workspace/pane-binding-types.ts'
import type { Command } from './define.ts'

export interface ProjectScript {
  id: string
  label: string
  /** Command line for the terminal, such as `npm run dev`. */
  command: string
  cwd: string
  sourceType: string
  /** The name of the script's package, or else of its file. */
  sourceName?: string
  /** The file that defines the script. */
  sourcePath?: string
  /** Text of the script in that file. */
  scriptContent?: string
}
export interface ScriptGroup {
  id: string
  label: string
  path: string
  /** The origin of the scripts, such as "node", "cargo" or "make"; "custom" for the person's own. */
  sourceType: string
  packageManager?: string
  scripts: ProjectScript[]
}
export interface Project {
  id: string
  name: string
  path: string
  scriptGroups: ScriptGroup[]
}

export interface SavedDashboard {
  id: string
  name: string
  icon: string
  attachedProjectId: string | null
  activeEnvByProject?: Record<string, string> | null
  root: LayoutNode | null
}

/** A layout that can be used for any project. */
export interface WorkspaceTemplate {
  /** Begins with "builtin:" for built-in templates; empty until it is saved. */
  id: string
  name: string
  icon: string | null
  description: string | null
  root: LayoutNode | null
  createdAt: string
  updatedAt: string
  source?: { kind: 'builtin' }
}
export type ProjectTemplateDefault = { kind: 'none' } | { kind: 'template'; templateId: string }

export interface LibraryItem {
  id: string
  type?: string
  projectId?: string | null
  name?: string
  path?: string
  createdAtMs?: number
  [field: string]: unknown
}

/** The data that most of the application uses. */
export interface AppData {
  projects: Project[]
  dashboards: SavedDashboard[]
  automations: Automation[]
  libraryItems: LibraryItem[]
  templates: WorkspaceTemplate[]
  defaultTemplateId: string | null
  projectTemplateDefaults: Record<string, ProjectTemplateDefault>
}

export type AppDataList = 'projects' | 'dashboards' | 'automations' | 'libraryItems' | 'templates'
/** The records that a command changed. The lists contain only new and changed ones. */
export interface AppDataChange extends Pick<AppData, AppDataList>, Partial<Omit<AppData, AppDataList>> {
  /** All ids of a list in order, if records were added, removed or moved. */
  order?: { [L in AppDataList]?: string[] }
  /** Folders that have moved with a project. The page replaces their paths in its own state. */
  moves?: FolderMoves
}

export type WorkspaceTabKind = 'workspace' | 'dashboard'
export interface WorkspaceTab {
  id: string
  kind: WorkspaceTabKind
  name: string
  icon?: string
  root: LayoutNode | null
  dirty: boolean
  readOnly: boolean
  dashboardId?: string
  activeEnvByProject?: Record<string, string> | null
  spaceProjectId?: string | null
  templateEdit?: { templateId: string; projectId: string } | null
}

export interface ClosedWorkspace {
  id: string
  name: string
  icon?: string
  root: LayoutNode | null
  activeEnvByProject: Record<string, string> | null
  spaceProjectId: string | null
  dashboardId?: string
  closedAt: number
}

/** A command that a new project may need once, such as installing its packages. */
export interface ProjectSetupCommand {
  id: string
  label: string
  reason: string
  command: string
  cwd: string
}
export type ProjectSetupSource = 'folder' | 'clone'

export type ProjectLogoTileBackground = 'auto' | 'light' | 'dark' | 'none'
export type ProjectLogoChoice =
  | { kind: 'auto' | 'forgeAvatar' | 'monogram' }
  /** "candidate" is a file in the project, "file" any picture on this computer. */
  | { kind: 'candidate' | 'file'; path: string }
export type ProjectLogoSource =
  | { kind: 'repo'; path: string }
  | { kind: 'file'; name: string }
  | { kind: 'forgeAvatar' }
export interface ProjectLogoCandidate {
  path: string
  source: { kind: 'repo' | 'forgeAvatar' }
  mimeType: string
  dataBase64: string
}
export interface ProjectLogoView {
  projectId: string
  choice: ProjectLogoChoice
  /** The current logo. Its revision changes with every new image. */
  current: { revision: string; source: ProjectLogoSource } | null
  tileBackground?: ProjectLogoTileBackground
}

export interface ProjectCandidateTooling {
  /** The origin of the scripts, such as "cargo". */
  kind: string
  count: number
}
/** A repository on this computer that can be added as a project. Fields that take longer to determine follow as events. */
export interface OnboardingCandidate {
  path: string
  name: string
  alreadyAdded: boolean
  branch?: string
  lastCommitAtMs?: number
  tooling?: ProjectCandidateTooling[]
  logo?: { mime: string; dataBase64: string } | null
}

type Root = LayoutNode | null

export interface WorkspaceCommands {
  /** Finds files by a part of their path. Exact matches come first. */
  search_project_files: Command<
    { cwd: string; query: string; limit: number },
    { path: string; basename: string; dirname: string }[]
  >
  add_project: Command<{ path: string }, AppDataChange>
  /** Searches these folders for repositories, or else the usual ones. */
  discover_project_candidates: Command<
    { roots?: string[] },
    /** `refused` are folders that the person doesn't let Orvo read. */
    { scanId: string; roots: string[]; candidates: OnboardingCandidate[]; refused: string[] }
  >
  scan_project: Command<{ projectId: string }, AppDataChange>
  remove_project: Command<{ projectId: string }, AppDataChange>
  relocate_project: Command<{ projectId: string; path: string }, AppDataChange>
  check_project_folders: Command<null, string[]>
  get_nearest_existing_folder: Command<{ projectId: string }, string | null>
  analyze_project_setup: Command<{ projectId: string; source: ProjectSetupSource }, ProjectSetupCommand[]>
  upsert_project_script: Command<
    { projectId: string; script: { id?: string; label: string; command: string; cwd?: string } },
    AppDataChange
  >
  delete_project_script: Command<{ projectId: string; scriptId: string }, AppDataChange>

  list_project_logos: Command<null, ProjectLogoView[]>
  read_project_logo: Command<
    { projectId: string },
    { revision: string; mimeType: string; dataBase64: string } | null
  >
  list_project_logo_candidates: Command<{ projectId: string }, ProjectLogoCandidate[]>
  set_project_logo_choice: Command<{ projectId: string; choice: ProjectLogoChoice }, null>
  set_project_tile_background: Command<{ projectId: string; tileBackground: ProjectLogoTileBackground }, null>
  redetect_project_logo: Command<{ projectId: string }, null>

  /** With `base`, the page's version before the edit, only the differences from it are changed. */
  upsert_dashboard: Command<
    Omit<SavedDashboard, 'id' | 'icon'> & {
      dashboardId: string | null
      icon: string | null
      base?: SavedDashboard
    },
    { change: AppDataChange; dashboard: SavedDashboard }
  >
  delete_dashboard: Command<{ dashboardId: string }, AppDataChange>
  save_dashboards: Command<{ dashboards: SavedDashboard[]; base?: SavedDashboard[] }, AppDataChange>

  list_builtin_workspace_templates: Command<null, WorkspaceTemplate[]>
  fill_workspace_template_placeholder: Command<
    { root: Root; binding: PaneBinding },
    { root: LayoutNode; paneId: string } | null
  >
  get_default_workspace_template_candidate: Command<
    { tabHasRoot: boolean; binding: PaneBinding },
    { template: WorkspaceTemplate; projectId: string } | null
  >
  upsert_workspace_template: Command<
    { templateId: string | null; name: string; icon: string | null; description: string | null; root: Root },
    { change: AppDataChange; template: WorkspaceTemplate }
  >
  delete_workspace_template: Command<{ templateId: string }, AppDataChange>
  set_default_workspace_template: Command<{ templateId: string | null }, AppDataChange>
  set_project_default_workspace_template: Command<
    { projectId: string; value: ProjectTemplateDefault | null },
    AppDataChange
  >
  build_workspace_template_root: Command<{ root: Root }, Root>
  apply_workspace_template: Command<
    { templateId: string; projectId: string; tabKind: WorkspaceTab['kind']; tabName: string },
    { root: Root; workspaceName?: string } | null
  >
  apply_workspace_template_to_pane: Command<
    {
      templateId: string
      projectId: string
      droppedBinding: PaneBinding
      paneId: string
      tabKind: WorkspaceTab['kind']
      tabName: string
    },
    { root: LayoutNode; paneId: string; workspaceName?: string }
  >
  replace_dashboard_pane_binding: Command<{ root: Root; paneId: string; binding: PaneBinding }, Root>
  infer_workspace_template_project_id: Command<{ root: Root }, string | null>
  get_apply_workspace_template_prompt_defaults: Command<
    { requestedTemplateId: string | null; activeTabId: string; tabs: WorkspaceTab[] },
    { choiceTemplateId: string | null; targetTabMode: string; targetProjectId: string | null }
  >
}

export interface WorkspaceEvents {
  /** Changes that were made in another page. */
  'app-data:changed': AppDataChange
  /** The ids of projects whose folders are missing. */
  'projects:folders': string[]
  /** A new project's repository is that of a removed or missing project, which has tasks or scripts of the person. */
  'projects:former-found': { former: Project; path: string }
  'scan:completed': { project: Project }
  /** Files that a scan couldn't read. Only reported for scans that the person started. */
  'scan:problem': { message: string }
  'project-logo:changed': null
  'onboarding:candidate-tooling': { scanId: string; path: string; tooling: ProjectCandidateTooling[] }
  'onboarding:candidate-logo': {
    scanId: string
    path: string
    logo: NonNullable<OnboardingCandidate['logo']> | null
  }
}
