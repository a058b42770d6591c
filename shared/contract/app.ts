import type { AppSettings } from '../settings/app-settings.ts'
import type { PackedProject } from '../workspace/packed-projects.ts'
import type { PaneBinding } from '../workspace/pane-binding-types.ts'
import type { Command } from './define.ts'
import type { DisplayStatus } from './terminals.ts'
import type { AppData } from './workspace.ts'

/** The page's own data, stored as it was sent. The page checks it when reading it. */
export interface StoredUiState {
  workspace: Record<string, unknown>
  explorer: Record<string, unknown>
}

/** The data that a page saves: everything, or with `since` only the changes after that save. */
export interface UiStateSave {
  /** With `since`, an unchanged tab contains only its id. */
  workspace: Record<string, unknown>
  /** With `since`, missing if unchanged. */
  explorer?: Record<string, unknown>
  /** The id of this save. */
  stamp?: string
  since?: string
}

export interface StorageNotice {
  title: string
  message: string
  /** The person has to do something about it. */
  failed?: true
  /** Path of a copy of the unreadable file. */
  keptCopy?: string
}

/** A program or thread that is running, or ran since the backend was started. */
export interface ActivityItem {
  /** The runtime key, which identifies the program or thread. */
  key: string
  kind: 'script' | 'shell' | 'customScript' | 'aiThread' | 'automation'
  label: string
  /** The terminal's name on the desktop, which tells it apart from others. */
  ownName?: string
  /** The command that runs in a shell, if known. */
  command?: string
  /**
   * The commands that end when Orvo is closed. Missing if all of `command` ends, and empty if everything continues, as with
   * `nohup`.
   */
  ending?: string
  /** The binding for a pane that shows it; missing if no pane can. */
  binding?: PaneBinding
  cwd?: string
  displayStatus: DisplayStatus
  /** Whether stopping it would interrupt work. */
  live: boolean
  /** Its latest changes couldn't be stored, for example on a full disk. They are lost when Orvo is closed. */
  isUnsaved?: true
  /** How to stop it; missing if it isn't running. */
  stop?: 'terminalSession' | 'aiTurn' | 'aiAgentProcess' | 'automationExecution'
  sessionId?: string
  threadId?: string
  executionId?: string
  automationId?: string
  task?: { projectId: string; taskId: string; number: number }
  exitCode?: number | null
  /** The last line of a program that was asked to end and still runs. It may be a question, such as "Shut down (y/n)?". */
  lastLine?: string
}

export interface FeedAnswer {
  /** Status code of HTTP. */
  status: number
  /** The JSON that was sent. Null if it can't be read. */
  body: unknown
}

export interface AppCommands {
  health_check: Command<null, { ok: true; appVersion: string }>
  get_backend_capabilities: Command<null, string[]>
  get_app_state: Command<
    null,
    {
      data: Omit<AppData, 'projects'> & { projects: PackedProject[] }
      settings: Partial<AppSettings>
    } & StoredUiState
  >
  save_ui_state: Command<
    UiStateSave,
    | { workspace: { gitCommitMessageDrafts: Record<string, string> } }
    /** The previous save isn't the one named in `since`, so nothing was stored. */
    | { needsAll: true }
    | null
  >
  get_settings: Command<null, Partial<AppSettings>>
  /** With `base`, only the differences from it are changed. Without it, all settings are replaced. */
  save_settings: Command<{ settings: Partial<AppSettings>; base?: Partial<AppSettings> }, AppSettings>
  export_settings_file: Command<{ path: string; contents: string }, null>
  read_settings_file: Command<{ path: string }, string>
  get_home_directory: Command<null, string>
  /** Opens the file in the editor that the person has chosen. */
  open_in_editor: Command<{ request: { path: string; line: number | null; column: number | null } }, null>
  /** Opens the path with the system's default program. */
  open_path: Command<{ path: string }, null>
  open_url: Command<{ url: string }, null>
  /** Returns those of `paths` that exist, spelled as they were sent. */
  check_paths_exist: Command<{ cwd: string; paths: string[] }, string[]>
  get_system_color_scheme: Command<null, 'dark' | 'light' | null>
  get_system_accent_color: Command<null, string | null>
  take_storage_notices: Command<null, StorageNotice[]>
  list_activity: Command<null, ActivityItem[]>
  get_remote_web_url: Command<null, string | null>
  /** Downloads the file that names the newest version. */
  read_update_feed: Command<{ address: string }, FeedAnswer>
}

export interface AppEvents {
  'settings:changed': AppSettings
  'storage-notices:added': null
}
