import type { Command } from './define.ts'
import type { TaskStatusRole } from './task-records.ts'

export type DiskTier = 'ok' | 'soft' | 'hard'
export type DiskEcosystem = 'cargo' | 'worktree' | 'node' | 'web' | 'python' | 'jvm' | 'custom'
export type DiskItemKind = 'wholeWorktree' | 'sharedTarget' | 'taskTarget' | 'externalTarget' | 'buildOutput'

export interface DiskStatus {
  tier: DiskTier
  freeBytes: number
  totalBytes: number
  softBytes: number
  hardBytes: number
  mountPoint: string
  checkedAtMs: number
  /** Sizes are estimates, because files may share their storage. */
  mayShareExtents: boolean
}

/** What keeps something from being deleted. */
export type DiskHolder =
  | { kind: 'taskLease'; taskId: string; number: number }
  | { kind: 'terminal'; title: string; command?: string }
  | { kind: 'aiSession'; title?: string; threadId: string }
  | { kind: 'process' | 'openFile'; name: string; pid: number }
  | { kind: 'unreadableProcesses'; count: number; names: string[] }
  | { kind: 'recentlyModified'; minutesAgo: number }
  | { kind: 'guard'; error: string }
  | {
      kind:
        | 'kept'
        | 'dirty'
        | 'changedSinceScan'
        | 'unknownItem'
        | 'overlap'
        | 'cancelled'
        | 'partialActivity'
    }

export interface DiskItem {
  id: string
  kind: DiskItemKind
  /** Within the worktree; empty for the whole of it. */
  relativePath: string
  ecosystem: DiskEcosystem
  /** What deleting it frees. */
  uniqueBytes: number
  apparentBytes: number
  newestMtimeMs: number
  unsavedWork: boolean
  mergedDirty: boolean
  approximate: boolean
}
export type DiskWorktreeOwner =
  | {
      kind: 'task'
      taskId: string
      projectId: string
      number: number
      title: string
      statusRole: TaskStatusRole
      closedAtMs?: number
    }
  | { kind: 'thread'; title?: string; archived: boolean }
  | { kind: 'pullRequest'; number: number; state: string }
  | { kind: 'agentRun'; runId: string }
  | { kind: 'none' }
export interface DiskWorktree {
  path: string
  projectId?: string
  projectName: string
  branch: string
  worktreeBytes?: number
  owner: DiskWorktreeOwner
  lifecycle: { kind: 'finished' | 'active'; sinceMs?: number; reason?: 'taskDone' }
  items: DiskItem[]
}
/** Build output in a project's own folder. */
export interface DiskUnattributedEntry {
  id: string
  path: string
  projectId?: string
  projectName?: string
  label?: string
  deletable?: boolean
  uniqueBytes?: number
  apparentBytes?: number
  newestMtimeMs: number
}
export interface DiskReport {
  scannedAtMs: number
  complete: boolean
  cancelled: boolean
  worktrees: DiskWorktree[]
  unattributed: DiskUnattributedEntry[]
  /** Caches outside of any project. */
  outside: never[]
  byEcosystem: [DiskEcosystem, number][]
}
export interface DiskKeepList {
  version: 1
  paths: Record<string, true>
}
export interface DiskScanProgress {
  scanned: number
  total: number
  currentPath: string
}

export interface DiskCleanupAction {
  kind: 'skip' | 'removeWorktree' | 'removeOutput'
  path: string
  bytes: number
  reason?: DiskHolder
  branchKept?: string
}
export interface DiskCleanupPlan {
  id: string
  createdAtMs: number
  totalBytes: number
  fileCount: number
  actions: DiskCleanupAction[]
}
export interface DiskCleanupOutcome {
  path: string
  bytes: number
  result: { kind: 'removed' } | { kind: 'skipped'; reason: DiskHolder } | { kind: 'failed'; message: string }
}
export interface DiskCleanupResult {
  /** The plan's. */
  id: string
  dryRun: boolean
  freedBytes: number
  removed: number
  skipped: number
  failed: number
  outcomes: DiskCleanupOutcome[]
}
export interface DiskCleanupLogEntry extends DiskCleanupResult {
  trigger: { kind: 'manual' }
  scope: string
  startedAtMs: number
  finishedAtMs: number
  estimatedBytes: number
}
export interface DiskCleanupLog {
  /** Newest first. */
  entries: DiskCleanupLogEntry[]
  totals: { freed: number; automatic: number; manual: number; skippedInUse: number }
}

/** Asked before a worktree is made. */
export interface DiskPreflight {
  tier: DiskTier
  /** Free space is below the level at which the person is warned. */
  belowWarn: boolean
  freeBytes: number
  reclaimableBytes: number
  typicalWorktreeBytes?: number
  runningTasks: number
  cargoProject: boolean
  targetMode?: string
  itemIds: string[]
}

/** Commands and events of this area. */
export interface DiskSpaceCommands {
  get_disk_preflight: Command<{ projectId: string }, DiskPreflight>
  get_disk_status: Command<null, DiskStatus>
  get_disk_report: Command<null, DiskReport | null>
  get_disk_keep: Command<null, DiskKeepList>
  get_disk_in_use: Command<null, [itemId: string, DiskHolder][]>
  /** Measures some worktrees anew, or all; answers the whole report. */
  scan_disk: Command<{ worktreePaths: string[] | null }, DiskReport>
  cancel_disk_scan: Command<null, null>
  set_disk_keep: Command<{ worktreePath: string; keep: boolean }, DiskKeepList>
  plan_disk_cleanup: Command<{ itemIds: string[]; logAsDryRun: boolean }, DiskCleanupPlan>
  run_disk_cleanup: Command<{ planId: string }, DiskCleanupResult>
  /** Stops between two folders. */
  cancel_disk_cleanup: Command<null, null>
  get_disk_cleanup_log: Command<{ fromMs: number | null; limit: number | null }, DiskCleanupLog>
}

export interface DiskSpaceEvents {
  'disk-space:status': DiskStatus
  'disk-space:report': DiskReport
  'disk-space:scan-progress': DiskScanProgress
  'disk-space:in-use': [itemId: string, DiskHolder][]
  'disk-space:keep': DiskKeepList
  'disk-space:cleanup-progress': {
    planId: string
    removedBytes: number
    totalBytes: number
    currentPath: string
  }
  'disk-space:cleanup-finished': DiskCleanupResult
  'disk-space:log': DiskCleanupLogEntry
}
