/*
 * Opens and closes the disk space view and leads to single log entries in it. Whether the view is
 * open is kept in state.diskSpaceOpen, which other code can also change, so watchers on the state
 * close the view when access ends and report its visibility to the backend. A request for a log
 * entry first opens the view and then sets the navigation.
 */
import { type Ref, shallowReadonly, shallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { closeInbox } from '../inbox/triage.ts'
import type { InboxOperations } from '../inbox/inbox-area.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import type { DiskSpaceSlice } from './disk-space-slice.ts'

export interface DiskLogNavigation {
  tab: 'log'
  entryId: string
  /** Increases with each request to show an entry, so that a second request for the same entry is noticed, too. */
  revision: number
}
export interface DiskSpaceViewSlice {
  diskLogNavigation: Readonly<Ref<DiskLogNavigation | null>>
  openDiskSpace: () => void
  closeDiskSpace: () => void
  toggleDiskSpace: () => void
  openDiskSpaceLog: (entryId: string) => void
}

export function createDiskSpaceViewSlice(
  state: AppState,
  store: Pick<SettingsDialogSlice, 'closeSettings'> & Pick<InboxOperations, 'setInboxOpen'>,
  disk: Pick<DiskSpaceSlice, 'diskSpaceOutsideEnabled' | 'setDiskViewOpen'>,
): DiskSpaceViewSlice {
  const navigation = shallowRef<DiskLogNavigation | null>(null)
  const isEnabled = () => disk.diskSpaceOutsideEnabled.value

  // Closes the settings, the inbox and the usage details first, so that the view doesn't open
  // beside them. Closing the settings isn't awaited.
  function openDiskSpace(): void {
    if (!isEnabled()) return
    if (state.settingsOpen) void store.closeSettings()
    store.setInboxOpen(false)
    closeInbox(state)
    state.usageDetailsOpen = false
    state.diskSpaceOpen = true
  }
  function closeDiskSpace(): void {
    state.diskSpaceOpen = false
  }
  // Runs at once, so a view left open in the state is closed if access is missing from the
  // beginning.
  watch(isEnabled, enabled => enabled || closeDiskSpace(), { immediate: true, flush: 'sync' })
  // Errors are dropped, because setDiskViewOpen also rejects when the session ends before the
  // reply.
  watch(
    () => state.diskSpaceOpen && isEnabled() && state.ready,
    open => void disk.setDiskViewOpen(open).catch(() => {}),
  )

  return {
    diskLogNavigation: shallowReadonly(navigation),
    openDiskSpace,
    closeDiskSpace,
    toggleDiskSpace: () => (state.diskSpaceOpen ? closeDiskSpace() : openDiskSpace()),
    openDiskSpaceLog(entryId) {
      if (!isEnabled()) return
      openDiskSpace()
      // A new object is assigned because a shallowRef doesn't notice changes inside it. Two
      // requests for the same entry give revisions 1 and 2.
      navigation.value = { tab: 'log', entryId, revision: (navigation.value?.revision ?? 0) + 1 }
    },
  }
}
