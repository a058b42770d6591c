import type {
  ExtensionInboxOccurrence,
  ExtensionNotificationMode,
  ExtensionNotificationRuleSet,
} from '../extensions/inbox.ts'
import type {
  ExtensionLogEntry,
  ExtensionSchedule,
  ExtensionsState,
  InstalledExtension,
} from '../extensions/installed.ts'
import type { ExtensionPermissions, PendingExtension, PipelineChannel } from '../extensions/permissions.ts'
import type { PipelinesPage, PipelinesQuery, PipelinesSummary } from '../extensions/pipelines.ts'
import type {
  ExtensionConfigAction,
  ExtensionLookupItem,
  ExtensionSettingsDraft,
  ExtensionSetupDraft,
} from '../extensions/settings.ts'
import type { Command } from './define.ts'

interface ById {
  installationId: string
}

/** The result of an import: the package is active, or a person has to review it first. */
export type ExtensionImport =
  | { activated: true; installationId: string }
  | ({ activated: false } & PendingExtension)

export interface ExtensionFrameSession {
  /** Identifies the frame, and is also the host name of its address. It gives access to nothing else. */
  token: string
  entry: string
  title: string
}
export type ExtensionRailPart = 'button' | 'tooltip' | 'panel'

export interface ExtensionDetail {
  extension: InstalledExtension
  permissions: ExtensionPermissions
  schedules: ExtensionSchedule[]
  logs: ExtensionLogEntry[]
  /** Number of failures in the last ten minutes. */
  failureCount: number
}

export interface ExtensionsCommands {
  extensions_state: Command<null, ExtensionsState>
  extensions_list: Command<null, InstalledExtension[]>
  extensions_dev_available: Command<null, boolean>
  extensions_detail: Command<ById, ExtensionDetail>

  extensions_import: Command<{ path: string }, ExtensionImport>
  extensions_link_folder: Command<{ path: string }, ExtensionImport>
  extensions_review: Command<ById, PendingExtension>
  extensions_approve: Command<
    { pendingId: string; reviewDigest: string },
    { installationId: string; setup: boolean; needsSetup: boolean }
  >
  extensions_discard_pending: Command<{ pendingId: string }, null>
  extensions_set_enabled: Command<ById & { enabled: boolean }, null>
  extensions_unlink: Command<ById, null>
  extensions_uninstall: Command<ById, null>

  extensions_frame_open: Command<
    { extensionId: string; paneId: string; instanceId: string; projectId?: string },
    ExtensionFrameSession
  >
  extensions_frame_open_rail: Command<
    { extensionId: string; railItemId: string; part: ExtensionRailPart; instanceId: string },
    ExtensionFrameSession
  >
  extensions_frame_close: Command<{ token: string }, null>
  extensions_frame_asset: Command<{ token: string; path: string }, { bytes: string; mime: string }>
  extensions_frame_request: Command<
    { token: string; id: string; value: unknown; projectId?: string },
    unknown
  >
  /** Writes an error of a frame's scripts into the extension's log. */
  extensions_frame_error: Command<{ token: string; message: string }, null>
  extensions_frame_link: Command<{ token: string; url: string }, string>
  extensions_run_command: Command<ById & { commandId: string; projectId?: string }, { message?: string }>

  extensions_config: Command<ById & { action: ExtensionConfigAction }, ExtensionSettingsDraft | null>
  extensions_lookup: Command<
    ById & { request: string; input: Record<string, unknown> },
    ExtensionLookupItem[]
  >
  extensions_setup_open: Command<ById, ExtensionFrameSession>
  extensions_setup_action: Command<
    { token: string; method: string; args: Record<string, unknown> | null },
    ExtensionSetupDraft | null
  >
  extensions_setup_validate: Command<{ token: string; input: unknown }, unknown>
  extensions_setup_finish: Command<{ token: string }, null>

  extensions_inbox_list: Command<null, ExtensionInboxOccurrence[]>
  extensions_notification_rules_get: Command<{ projectId: string | null }, ExtensionNotificationRuleSet[]>
  extensions_notification_rules_set: Command<
    ById & {
      eventKind: string
      projectId: string | null
      mode: ExtensionNotificationMode
      expectedRevision: number
    },
    null
  >

  pipelines_summary: Command<Record<string, never>, PipelinesSummary>
  pipelines_list: Command<PipelinesQuery, PipelinesPage>
  pipelines_refresh: Command<{ channel: PipelineChannel; projectId?: string }, null>
  pipelines_open: Command<{ rowKey: string; runId: string; action: 'pane' | 'browser' }, null>
}

export interface ExtensionsEvents {
  'extensions:changed': InstalledExtension[]
  'extensions:state': ExtensionsState
  'extensions:open-setup': ById
  /** A linked folder requests more permissions than before. */
  'extensions:linked-review': ById
  'extensions:frames-revoked': ById
  'extensions:frame-closed': { token: string }
  'extensions:open-pane': { extensionId: string; paneId: string; projectId?: string }
  /** The id of the installation with new log entries. */
  'extensions:diagnostics': string
  'extensions:inbox-changed': null
  'pipelines:changed': { revision: number }
}
