/*
 * Keeps what the backend reports about disk space in value cells and sends the disk commands.
 * Events enter through applyDiskEvent and snapshots through a cell's read, and both end in the
 * same cells, whose refs are returned. Methods such as runDiskCleanup send through ask, which
 * checks permission and rejects when the session has ended meanwhile. The desktop may use
 * everything, while a paired device with allowDiskCleanup gets the commands in OUTSIDE_COMMANDS
 * and no events. The cells are emptied when access ends, and the snapshots are loaded again when
 * it returns.
 */
import type {
  DiskCleanupLog,
  DiskCleanupLogEntry,
  DiskCleanupPlan,
  DiskCleanupProgress,
  DiskCleanupResult,
  DiskExternalAck,
  DiskExternalDeletePlan,
  DiskHolder,
  DiskKeepList,
  DiskOutsideCommandResult,
  DiskOutsideEntry,
  DiskReport,
  DiskScanProgress,
  DiskSpaceEvents,
  DiskStatus,
  DiskWorktreeReview,
} from '@shared/contract/disk-space.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { createDiskSpaceNotices, type DiskSpaceNotices } from './disk-notices.ts'
import { createBackendValueCell } from './value-cell.ts'
import { registerWorktreePreflight } from './worktree-space-check.ts'

/**
 * Pairs in the form that the Map constructor takes. If an item id occurs twice, the later holder
 * wins in diskInUse.
 */
type InUseList = readonly [itemId: string, DiskHolder][]
/**
 * Strips the common prefix from the event names, so 'disk-space:log' gives 'log'. A new event in
 * the contract therefore also requires an entry in `applies`.
 */
export type DiskEventKind = {
  [N in keyof DiskSpaceEvents]: N extends `disk-space:${infer K}` ? K : never
}[keyof DiskSpaceEvents]

/** The commands that a paired device may send. It can only clean up outside the worktrees. */
const OUTSIDE_COMMANDS: readonly CommandName[] = [
  'get_disk_report',
  'get_disk_in_use',
  'measure_disk_outside',
  'run_disk_outside_command',
  'cancel_disk_outside_command',
  'cancel_disk_scan',
  'plan_disk_external_delete',
  'run_disk_cleanup',
  'cancel_disk_cleanup',
]
/**
 * This one object is put back each time the keep cell is cleared, so it must not be changed in
 * place.
 */
const NOTHING_KEPT: DiskKeepList = { version: 1, paths: {} }

export interface DiskSpaceSlice extends DiskSpaceNotices {
  /**
   * Null until the first reply or event arrives, and again after access has ended.
   */
  diskStatus: Readonly<Ref<DiskStatus | null>>
  diskReport: Readonly<Ref<DiskReport | null>>
  diskScanProgress: Readonly<Ref<DiskScanProgress | null>>
  /** By item id, the process or thread that uses the item, which can't be deleted meanwhile. */
  diskInUse: ComputedRef<ReadonlyMap<string, DiskHolder>>
  diskKeep: Readonly<Ref<DiskKeepList>>
  diskSweepState: Readonly<Ref<DiskSpaceEvents['disk-space:sweep-state'] | null>>
  diskCleanupProgress: Readonly<Ref<DiskCleanupProgress | null>>
  diskCleanupFinished: Readonly<Ref<DiskCleanupResult | null>>
  /** The latest entry of the cleanup log. Two entries may arrive in the same tick, so watch this with `flush: 'sync'`. */
  diskLogEntry: Readonly<Ref<DiskCleanupLogEntry | null>>
  diskStillFull: Readonly<Ref<DiskStatus | null>>
  /**
   * On a paired device these come from measureDiskOutside and stay empty until it has been called.
   * On the desktop they come from the report, with an empty list while there is none.
   */
  diskOutsideEntries: ComputedRef<readonly DiskOutsideEntry[]>
  diskSpaceEnabled: ComputedRef<boolean>
  /** Whether this is a paired device, which may only clean up outside the worktrees. */
  diskSpaceRemoteOutsideOnly: ComputedRef<boolean>
  diskSpaceOutsideEnabled: ComputedRef<boolean>

  applyDiskEvent: <K extends DiskEventKind>(kind: K, payload: DiskSpaceEvents[`disk-space:${K}`]) => void
  /**
   * Resolves even if some of the reads fail; the cells of the failed reads keep their value.
   */
  loadDiskSnapshots: () => Promise<void>
  /** Call after a crash of the backend. The progress is cleared, because the final event never comes. */
  forgetRunningDiskWork: () => void
  /** Scans the given worktrees, or everything if null is passed. */
  scanDisk: (worktreePaths: string[] | null) => Promise<DiskReport | null>
  cancelDiskScan: () => Promise<void>
  measureDiskOutside: () => Promise<DiskOutsideEntry[]>
  runDiskOutsideCommand: (command: string, acknowledged: boolean) => Promise<DiskOutsideCommandResult>
  cancelDiskOutsideCommand: () => Promise<void>
  planDiskCleanup: (itemIds: string[], options: { logAsDryRun: boolean }) => Promise<DiskCleanupPlan>
  planDiskExternalDelete: (paths: string[], acks?: DiskExternalAck[]) => Promise<DiskExternalDeletePlan>
  runDiskCleanup: (planId: string) => Promise<DiskCleanupResult>
  cancelDiskCleanup: () => Promise<void>
  setDiskKeep: (worktreePath: string, keep: boolean) => Promise<unknown>
  postponeDiskSweep: (minutes: number) => Promise<void>
  setDiskViewOpen: (open: boolean) => Promise<void>
  fetchDiskLog: (options?: { fromMs?: number | null; limit?: number | null }) => Promise<DiskCleanupLog>
  getDiskWorktreeReview: (path: string) => Promise<DiskWorktreeReview>
}

/** Whether disk space is shown here. The person must have enabled it, and it isn't shown on a paired device. */
const isDiskSpaceOffered = ({ settings }: AppState): boolean =>
  settings.diskSpaceUi && !isRemoteControlClient()

export function createDiskSpaceSlice(
  state: AppState,
  notifications: Pick<NotificationDispatcher, 'sendNotification'>,
): DiskSpaceSlice {
  const diskSpaceEnabled = computed(() => isDiskSpaceOffered(state))
  // The permission is compared with true, so a missing value counts as not allowed.
  const diskSpaceRemoteOutsideOnly = computed(
    () =>
      state.settings.diskSpaceUi &&
      isRemoteControlClient() &&
      state.settings.remoteControlPermissions.allowDiskCleanup === true,
  )
  const diskSpaceOutsideEnabled = computed(() => diskSpaceEnabled.value || diskSpaceRemoteOutsideOnly.value)
  // Events, scans and the view state require the desktop. The cells and `ask` use the wider
  // isLive, which also holds for a permitted paired device.
  const isDesktopLive = () => diskSpaceEnabled.value && state.ready
  const isLive = () => diskSpaceOutsideEnabled.value && state.ready

  // Each time these functions become available, a new session begins. Replies to requests from an earlier session are ignored.
  let session = 0
  let isDisposed = false
  // Remembers that the backend was told the view is open, so that endSession knows whether it has
  // to be told the opposite.
  let isViewReportedOpen = false
  // Calls invokeBackend directly, because ask would reject here: access has already ended. A
  // failure is ignored, since nobody waits for the result.
  function endSession(): void {
    session++
    if (isViewReportedOpen && !isRemoteControlClient())
      void invokeBackend('set_disk_view_open', { open: false }).catch(() => {})
    isViewReportedOpen = false
  }
  // Runs synchronously, so the number has changed before any pending reply can be handled. If
  // access is lost and regained while a request from session 0 is pending, the session is 2 when
  // the reply arrives, and the reply is refused although access is back.
  watch(isLive, open => (open ? session++ : endSession()), { flush: 'sync' })
  onScopeDispose(() => {
    isDisposed = true
    endSession()
  })
  const isUsable = () => isLive() && !isDisposed

  // All cells share isLive, so they are emptied together, and an event or reply that arrives
  // without access changes none of them.
  const cell = <T>(empty: T) => createBackendValueCell<T>(isLive, empty)
  const status = cell<DiskStatus | null>(null)
  const report = cell<DiskReport | null>(null)
  const scanProgress = cell<DiskScanProgress | null>(null)
  const inUse = cell<InUseList>([])
  const keep = cell(NOTHING_KEPT)
  const sweepState = cell<DiskSpaceEvents['disk-space:sweep-state'] | null>(null)
  const cleanupProgress = cell<DiskCleanupProgress | null>(null)
  const cleanupFinished = cell<DiskCleanupResult | null>(null)
  const logEntry = cell<DiskCleanupLogEntry | null>(null)
  const stillFull = cell<DiskStatus | null>(null)
  const measuredOutside = shallowRef<readonly DiskOutsideEntry[]>([])
  // This list isn't a cell, so it has to be cleared separately. That happens when access begins as
  // well as when it ends.
  watch(isLive, () => (measuredOutside.value = []), { flush: 'sync' })

  /** Sends a command about disk space. Rejects if this page may not send it. */
  async function ask<N extends CommandName>(
    command: N,
    ...payload: null extends CommandPayload<N> ? [payload?: CommandPayload<N>] : [payload: CommandPayload<N>]
  ): Promise<CommandResult<N>> {
    // The list restricts paired devices alone; on the desktop every command passes this check.
    const isAllowed = !diskSpaceRemoteOutsideOnly.value || OUTSIDE_COMMANDS.includes(command)
    if (!isUsable() || !isAllowed) throw new Error('Disk space is unavailable')
    // The number is taken before waiting and compared afterwards. The command may still have run
    // in the backend when the comparison fails; the caller just gets an error instead of the
    // reply.
    const own = session
    const reply = await invokeBackend(command, ...(payload as [never]))
    if (own !== session || !isUsable()) throw new Error('Disk space session ended')
    return reply
  }

  // Has one entry for each event kind. Most pass the payload straight to a cell, but a report and
  // a finished cleanup also end the progress that was shown for them.
  const applies: { [K in DiskEventKind]: (payload: DiskSpaceEvents[`disk-space:${K}`]) => void } = {
    status: status.apply,
    // A report means that the scan is over, so its progress is cleared, too. Otherwise the last
    // progress would stay visible.
    report(next) {
      report.apply(next)
      scanProgress.apply(null)
    },
    'scan-progress': scanProgress.apply,
    'in-use': inUse.apply,
    keep: keep.apply,
    'sweep-state': sweepState.apply,
    'cleanup-progress': cleanupProgress.apply,
    'cleanup-finished'(result) {
      cleanupFinished.apply(result)
      cleanupProgress.apply(null)
    },
    log: logEntry.apply,
    'still-full': stillFull.apply,
  }

  async function loadDiskSnapshots(): Promise<void> {
    // These reads go through the cells and not through ask, so the limits of a paired device have
    // to be respected here by leaving out the other two commands. If an event arrives during a
    // read, the cell keeps the event's value and drops the older reply.
    const outside = [report.read('get_disk_report'), inUse.read('get_disk_in_use')]
    const others = diskSpaceRemoteOutsideOnly.value
      ? []
      : [status.read('get_disk_status'), keep.read('get_disk_keep')]
    await Promise.allSettled<unknown>([...outside, ...others])
  }
  // Must come after the cells are created. Their own watchers raise a revision when access
  // changes, and a read that had begun before that would have its reply dropped.
  watch(isLive, open => open && void loadDiskSnapshots(), { immediate: true, flush: 'sync' })

  // The worktree check uses ask through this function. On a paired device it rejects, because
  // 'get_disk_preflight' isn't in OUTSIDE_COMMANDS.
  registerWorktreePreflight(state, projectId => ask('get_disk_preflight', { projectId }))

  return {
    ...createDiskSpaceNotices(state, notifications, {
      isLive: isDesktopLive,
      // The first `value` is the cell's ref, the second its content. Passing a function lets the
      // notices read the content at the time of their call.
      status: () => status.value.value,
      logEntry: () => logEntry.value.value,
    }),
    diskStatus: status.value,
    diskReport: report.value,
    diskScanProgress: scanProgress.value,
    diskInUse: computed(() => new Map(inUse.value.value)),
    diskKeep: keep.value,
    diskSweepState: sweepState.value,
    diskCleanupProgress: cleanupProgress.value,
    diskCleanupFinished: cleanupFinished.value,
    diskLogEntry: logEntry.value,
    diskStillFull: stillFull.value,
    diskOutsideEntries: computed(() =>
      diskSpaceRemoteOutsideOnly.value ? measuredOutside.value : (report.value.value?.outside ?? []),
    ),
    diskSpaceEnabled,
    diskSpaceRemoteOutsideOnly,
    diskSpaceOutsideEnabled,

    // Requires the desktop, so a paired device ignores events even though its cells are live.
    applyDiskEvent(kind, payload) {
      if (isDesktopLive()) applies[kind](payload)
    },
    loadDiskSnapshots,
    forgetRunningDiskWork() {
      for (const { apply } of [scanProgress, cleanupProgress, sweepState]) apply(null)
    },
    // Reads into the report cell. If a report event arrives before the reply, this resolves with
    // null while the cell holds the event's report, so null doesn't mean that the scan failed. A
    // failing command rejects.
    scanDisk: async worktreePaths =>
      isDesktopLive() ? await report.read('scan_disk', { worktreePaths }) : null,
    // Without access there is nothing to cancel, so this returns quietly where ask would reject.
    async cancelDiskScan() {
      if (isUsable()) await ask('cancel_disk_scan')
    },
    // If the session ends during the measurement, ask rejects before the assignment, so old
    // entries can't reappear after the list was cleared.
    async measureDiskOutside() {
      const entries = await ask('measure_disk_outside')
      measuredOutside.value = entries
      return entries
    },
    runDiskOutsideCommand: (command, acknowledged) =>
      ask('run_disk_outside_command', { command, acknowledged }),
    async cancelDiskOutsideCommand() {
      await ask('cancel_disk_outside_command')
    },
    planDiskCleanup: (itemIds, { logAsDryRun }) => ask('plan_disk_cleanup', { itemIds, logAsDryRun }),
    planDiskExternalDelete: (paths, acks = []) => ask('plan_disk_external_delete', { paths, acks }),
    runDiskCleanup: planId => ask('run_disk_cleanup', { planId }),
    async cancelDiskCleanup() {
      if (isUsable()) await ask('cancel_disk_cleanup')
    },
    setDiskKeep: (worktreePath, isKept) => ask('set_disk_keep', { worktreePath, keep: isKept }),
    async postponeDiskSweep(minutes) {
      await ask('postpone_disk_sweep', { minutes })
    },
    // The flag is set before the command is sent. If access ends while the command is pending,
    // endSession still tells the backend that the view is closed.
    async setDiskViewOpen(open) {
      if (!isDesktopLive()) return
      isViewReportedOpen = open
      await ask('set_disk_view_open', { open })
    },
    // Omitted options are sent as null, so the payload has both fields in each case.
    fetchDiskLog: ({ fromMs = null, limit = null } = {}) => ask('get_disk_cleanup_log', { fromMs, limit }),
    getDiskWorktreeReview: path => ask('get_disk_worktree_review', { path }),
  }
}
