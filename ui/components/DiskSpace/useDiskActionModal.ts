/*
 * Opens the modal for a cleanup request, provided that the settings for its parts are on. Cleaning
 * by IDs is a request without outside parts and passes the same checks.
 */
import { useOverlay } from '@nuxt/ui/composables'
import type { DiskCleanupRequest } from '@/store/disk-space/cleanup-selection.ts'
import { useDiskSpace } from '@/store/disk-space/disk-space-area.ts'
import DiskSpaceActionModal from './DiskSpaceActionModal.vue'

export interface DiskActionModal {
  openDiskAction: (request: DiskCleanupRequest, home?: string) => void
  openDiskCleanModal: (ids: readonly string[]) => void
}

export function useDiskActionModal(): DiskActionModal {
  const overlay = useOverlay()
  const { diskSpaceEnabled, diskSpaceOutsideEnabled } = useDiskSpace()
  const openDiskAction: DiskActionModal['openDiskAction'] = (request, home = '') => {
    const { commands, external, managed } = request
    const isOutside = external.length > 0 || commands.length > 0
    // Managed IDs need the disk space setting. Without them there must be something outside, so an
    // empty request opens nothing. A mixed request has to pass this check and the next one.
    if (managed.length ? !diskSpaceEnabled.value : !isOutside) return
    if (isOutside && !diskSpaceOutsideEnabled.value) return
    // With its own arrays, the modal isn't affected when the caller changes its selection.
    const copies = { managed: [...managed], external: [...external], commands: [...commands] }
    void overlay.create(DiskSpaceActionModal, { destroyOnClose: true }).open({ request: copies, home })
  }
  return {
    openDiskAction,
    openDiskCleanModal: ids => openDiskAction({ managed: [...ids], external: [], commands: [] }),
  }
}
