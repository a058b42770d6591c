import type { AppSettings } from '../settings/app-settings.ts'
import type { PackedProject } from '../workspace/packed-projects.ts'
import type { PaneBinding } from '../workspace/pane-binding-types.ts'
import type { Command } from './define.ts'
import type { DisplayStatus } from './terminals.ts'
import type { AppData } from './workspace.ts'

/** The page's own records, stored whole as sent; the page checks them when it reads them back. */
export interface StoredUiState {
  workspace: Record<string, unknown>
  explorer: Record<string, unknown>
}

/** What a page saves: all of it or, if it says since which save, only what has changed. */
export interface UiStateSave {
  /** With `since`, a tab that is as it was is named by its id alone. */
  workspace: Record<string, unknown>
  /** With `since`, absent when nothing in it has changed. */
  explorer?: Record<string, unknown>
  /** Names this save. */
  stamp?: string
  since?: string
}

export interface StorageNotice {
  title: string
  message: string
  /** The person has to do something about it. */
  failed?: true
  /** Where the unreadable original was kept. */
  keptCopy?: string
}

/** Something that runs, or ran since the backend started. */
export interface ActivityItem {
  /** Its runtime key. */
  key: string
  kind: 'script' | 'shell' | 'customScript' | 'aiThread' | 'automation'
  label: string
  /** Of a terminal that the computer's own window calls so, to tell it from others. */
  ownName?: string
  /** What runs in a shell, where that tells. */
  command?: string
  /** What a pane must show to show it; absent where no pane can. */
  binding?: PaneBinding
  cwd?: string
  displayStatus: DisplayStatus
  /** Stopping it would interrupt work. */
  live: boolean
  /** How it is stopped; absent when there is nothing to stop. */
  stop?: 'terminalSession' | 'aiTurn' | 'aiAgentProcess' | 'automationExecution'
  sessionId?: string
  threadId?: string
  executionId?: string
  automationId?: string
  /** What a thread works on. */
  task?: { projectId: string; taskId: string; number: number }
  exitCode?: number | null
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
    /** The save that it builds on isn't the last one, so nothing was stored. */
    | { needsAll: true }
    | null
  >
  get_settings: Command<null, Partial<AppSettings>>
  /** With `base`, what differs from it is changed in the settings that stand by now; without, they are replaced. */
  save_settings: Command<{ settings: Partial<AppSettings>; base?: Partial<AppSettings> }, AppSettings>
  export_settings_file: Command<{ path: string; contents: string }, null>
  read_settings_file: Command<{ path: string }, string>
  get_home_directory: Command<null, string>
  /** Answers those of `paths` that exist, in the text they were asked in. */
  /** In the editor that the person has chosen. */
  open_in_editor: Command<{ request: { path: string; line: number | null; column: number | null } }, null>
  /** In the program that the system has for it. */
  open_path: Command<{ path: string }, null>
  open_url: Command<{ url: string }, null>
  check_paths_exist: Command<{ cwd: string; paths: string[] }, string[]>
  get_system_color_scheme: Command<null, 'dark' | 'light' | null>
  get_system_accent_color: Command<null, string | null>
  take_storage_notices: Command<null, StorageNotice[]>
  list_activity: Command<null, ActivityItem[]>
  get_remote_web_url: Command<null, string | null>
}

export interface AppEvents {
  'settings:changed': AppSettings
  'storage-notices:added': null
}
