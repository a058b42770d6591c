/*
 * Assembles the disk space part of the store from three slices and connects it to the backend's
 * events. The slice from createDiskSpaceSlice holds the backend's values, and the summary and view
 * slices read from it, so it has to be created first. Each event in the returned map goes to
 * applyDiskEvent together with its kind. A watcher then copies the resulting values to
 * state.diskInboxNews.
 */
import type { DiskSpaceEvents } from '@shared/contract/disk-space.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { createNotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { lateArea } from '../late-area.ts'
import type { InboxOperations } from '../inbox/inbox-area.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import { createDiskSpaceSlice, type DiskEventKind, type DiskSpaceSlice } from './disk-space-slice.ts'
import { createDiskSpaceViewSlice, type DiskSpaceViewSlice } from './disk-space-view-slice.ts'
import { createDiskSummarySlice, type DiskSummarySlice } from './disk-summary-slice.ts'

export interface DiskSpaceOperations extends DiskSpaceSlice, DiskSummarySlice, DiskSpaceViewSlice {}

/** The part of the store for disk space. It is created when that is first shown, and only if the person has enabled it. */
function createDiskSpaceArea(
  state: AppState,
  store: Pick<SettingsDialogSlice, 'closeSettings'> & Pick<InboxOperations, 'setInboxOpen'>,
): StoreArea<DiskSpaceOperations> {
  const notifications = createNotificationDispatcher(state)
  notifications.init()
  const disk = createDiskSpaceSlice(state, notifications)
  const summary = createDiskSummarySlice(state, disk)
  // The getter builds a new object on each run, so a change of a single value replaces the whole
  // news object. While disk space is disabled the news is null rather than an object of empty
  // values.
  watch(
    () => ({
      diskStatus: disk.diskStatus.value,
      diskStillFull: disk.diskStillFull.value,
      diskPressureOccurrence: disk.diskPressureOccurrence.value,
      diskLogEntries: summary.diskLogEntries.value,
      diskLogLoaded: summary.diskLogLoaded.value,
    }),
    news => (state.diskInboxNews = disk.diskSpaceEnabled.value ? news : null),
  )
  // Binds the kind to the payload type of the event with the same name, so that a handler
  // registered under the wrong kind fails the type check.
  const on =
    <K extends DiskEventKind>(kind: K) =>
    (payload: DiskSpaceEvents[`disk-space:${K}`]) =>
      disk.applyDiskEvent(kind, payload)
  // The load is skipped for the reason 'start', because the disk slice loads its snapshots itself
  // as soon as it is live.
  return {
    operations: { ...disk, ...summary, ...createDiskSpaceViewSlice(state, store, disk) },
    events: {
      'disk-space:status': on('status'),
      'disk-space:report': on('report'),
      'disk-space:scan-progress': on('scan-progress'),
      'disk-space:in-use': on('in-use'),
      'disk-space:keep': on('keep'),
      'disk-space:sweep-state': on('sweep-state'),
      'disk-space:cleanup-progress': on('cleanup-progress'),
      'disk-space:cleanup-finished': on('cleanup-finished'),
      'disk-space:log': on('log'),
      'disk-space:still-full': on('still-full'),
    },
    markLiveWorkLost: disk.forgetRunningDiskWork,
    loads: { load: [({ reason }) => reason !== 'start' && disk.loadDiskSnapshots()] },
  }
}

export const useDiskSpace = lateArea(createDiskSpaceArea)
