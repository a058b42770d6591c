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

/** The reason why something can't be deleted now. */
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
  /** Path in the worktree; empty for the whole worktree. */
  relativePath: string
  ecosystem: DiskEcosystem
  /** The space that is freed by deleting it. */
  uniqueBytes: number
  apparentBytes: number
  newestMtimeMs: number
  unsavedWork: boolean
  mergedDirty: boolean
  approximate: boolean
  /** Says why the item may hold something that no build makes again. It is only deleted if the person has selected it. */
  sensitivity?: DiskSensitivity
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
  lifecycle: { kind: 'finished' | 'active'; sinceMs?: number; reason?: 'taskDone' | 'merged' }
  items: DiskItem[]
}
export interface DiskSensitivity {
  reason: string
  consequence: string
}
/** A build folder outside the known worktrees. */
export interface DiskUnattributedEntry {
  id: string
  path: string
  /** The project whose own folder contains it. */
  projectId?: string
  projectName?: string
  /** The build tool that created it. Without this it can't be deleted here. */
  externalKind?: string
  label?: string
  command?: string
  /** If false, the person can only copy the command and the path. */
  deletable?: boolean
  blocked?: { reason: string }
  sensitivity?: DiskSensitivity
  /** A suggestion for the folders that may always be cleaned. */
  suggestedPattern?: string
  uniqueBytes?: number
  apparentBytes?: number
  newestMtimeMs: number
}
export type DiskOutsideKind = 'containers' | 'pnpm' | 'cargo' | 'docker' | 'podman' | 'userCache' | 'mbx'
/** A cache or container storage that many projects share. */
export interface DiskOutsideEntry {
  kind: DiskOutsideKind
  label?: string
  path: string
  /** The command that cleans it. */
  command: string
  /** Missing if unknown. */
  bytes?: number
  apparentBytes?: number
  reclaimableBytes?: number
  run?: {
    mode: 'removal' | 'command'
    /** Why it can't run here. */
    unavailable?: string
    /** The text that the person has to confirm. */
    sensitive?: string
  }
}
export interface DiskReport {
  scannedAtMs: number
  complete: boolean
  cancelled: boolean
  worktrees: DiskWorktree[]
  unattributed: DiskUnattributedEntry[]
  outside: DiskOutsideEntry[]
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
  /** The method that was tried after the first one failed. */
  fallback?: 'chmod' | 'podmanUnshare' | 'clearReadOnly'
}
export interface DiskCleanupResult {
  /** The plan's id. */
  id: string
  dryRun: boolean
  freedBytes: number
  removed: number
  skipped: number
  failed: number
  outcomes: DiskCleanupOutcome[]
}
export type DiskCleanupTriggerKind =
  | 'manual'
  | 'worktreeFinished'
  | 'pressureSoft'
  | 'pressureHard'
  | 'worktreeCap'
export interface DiskCleanupLogEntry extends DiskCleanupResult {
  trigger: { kind: DiskCleanupTriggerKind }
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

export interface DiskCleanupProgress {
  planId: string
  removedBytes: number
  totalBytes: number
  currentPath: string
}

/** The person's confirmation for a folder outside the known worktrees. */
export interface DiskExternalAck {
  path: string
  inUseReasons: DiskHolder[]
  sensitive: boolean
  needsToken: boolean
}
export interface DiskExternalDeleteItem {
  path: string
  kind: string
  label?: string
  bytes: number
  /** The path without symbolic links. */
  resolvedPath?: string
  /** The first files and folders in it. */
  entries: { name: string; isDir: boolean }[]
  refusal?: { message: string }
  /** Whether the person has to confirm it. */
  needsToken: boolean
  needs: { inUse: DiskHolder[]; sensitive?: DiskSensitivity }
  ready: boolean
}
export interface DiskExternalDeletePlan {
  items: DiskExternalDeleteItem[]
  /** Null until everything is confirmed. */
  plan: DiskCleanupPlan | null
}
export interface DiskOutsideCommandResult {
  success: boolean
  cancelled: boolean
  exitCode?: number
  command: string
  output?: string
}
export interface DiskNextSweep {
  /** Null if none is planned. */
  atMs: number | null
  tier: DiskTier
}
/** The work that exists only in this worktree. */
export interface DiskWorktreeReview {
  verdict: 'safe' | 'mergedDirty' | 'unmerged'
  reasons: string[]
  targetBranch?: string
  ahead?: number
  behind?: number
  /** Newest commits. */
  unmergedCommits: { sha: string; subject: string }[]
  unmergedTotal: number
  /** First files. */
  uncommittedFiles: string[]
  uncommittedTotal: number
}

/** The state of the disk before a worktree is created, to warn the person if there is too little space. */
export interface DiskPreflight {
  tier: DiskTier
  belowWarn: boolean
  freeBytes: number
  reclaimableBytes: number
  typicalWorktreeBytes?: number
  runningTasks: number
  cargoProject: boolean
  /** Whether a new worktree gets a copy of Cargo's build output. Missing if it doesn't build in a folder of its own. */
  targetMode?: 'seed' | 'empty'
  itemIds: string[]
}

export interface DiskSpaceCommands {
  get_disk_preflight: Command<{ projectId: string }, DiskPreflight>
  get_disk_status: Command<null, DiskStatus>
  get_disk_report: Command<null, DiskReport | null>
  get_disk_keep: Command<null, DiskKeepList>
  get_disk_in_use: Command<null, [itemId: string, DiskHolder][]>
  /** Measures some worktrees, or all for null. Returns the complete report. */
  scan_disk: Command<{ worktreePaths: string[] | null }, DiskReport>
  cancel_disk_scan: Command<null, null>
  set_disk_keep: Command<{ worktreePath: string; keep: boolean }, DiskKeepList>
  plan_disk_cleanup: Command<{ itemIds: string[]; logAsDryRun: boolean }, DiskCleanupPlan>
  run_disk_cleanup: Command<{ planId: string }, DiskCleanupResult>
  /** Stops the cleanup before its next folder. */
  cancel_disk_cleanup: Command<null, null>
  /** Checks folders outside the known worktrees, and plans the deletion of those that were confirmed. */
  plan_disk_external_delete: Command<{ paths: string[]; acks: DiskExternalAck[] }, DiskExternalDeletePlan>
  measure_disk_outside: Command<null, DiskOutsideEntry[]>
  run_disk_outside_command: Command<{ command: string; acknowledged: boolean }, DiskOutsideCommandResult>
  cancel_disk_outside_command: Command<null, null>
  get_disk_next_sweep: Command<null, DiskNextSweep>
  postpone_disk_sweep: Command<{ minutes: number }, null>
  /** While a view is open, the backend checks more often what is in use. */
  set_disk_view_open: Command<{ open: boolean }, null>
  get_disk_worktree_review: Command<{ path: string }, DiskWorktreeReview>
  get_disk_cleanup_log: Command<{ fromMs: number | null; limit: number | null }, DiskCleanupLog>
}

export interface DiskSpaceEvents {
  'disk-space:status': DiskStatus
  'disk-space:report': DiskReport
  'disk-space:scan-progress': DiskScanProgress
  'disk-space:in-use': [itemId: string, DiskHolder][]
  'disk-space:keep': DiskKeepList
  'disk-space:sweep-state': { kind: 'running' | 'idle' }
  'disk-space:cleanup-progress': DiskCleanupProgress
  'disk-space:cleanup-finished': DiskCleanupResult
  'disk-space:log': DiskCleanupLogEntry
  /** Cleaning up didn't free enough space. */
  'disk-space:still-full': DiskStatus
}
