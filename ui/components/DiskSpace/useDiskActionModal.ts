import { useOverlay } from '@nuxt/ui/composables'
import type { DiskCleanupRequest } from '@/store/disk-space/cleanup-selection.ts'
import { useDiskSpace } from '@/store/disk-space/disk-space-area.ts'
import DiskSpaceActionModal from './DiskSpaceActionModal.vue'

export interface DiskActionModal {
  openDiskAction: (request: DiskCleanupRequest, options?: { home?: string; dryRun?: boolean }) => void
  openDiskCleanModal: (ids: readonly string[], dryRun?: boolean) => void
}

export function useDiskActionModal(): DiskActionModal {
  const overlay = useOverlay()
  const { diskSpaceEnabled, diskSpaceOutsideEnabled } = useDiskSpace()
  const openDiskAction: DiskActionModal['openDiskAction'] = (request, { dryRun = false, home = '' } = {}) => {
    const { commands, external, managed } = request
    const isOutside = external.length > 0 || commands.length > 0
    if (managed.length ? !diskSpaceEnabled.value : !isOutside) return
    if (isOutside && !diskSpaceOutsideEnabled.value) return
    const copies = { managed: [...managed], external: [...external], commands: [...commands] }
    void overlay
      .create(DiskSpaceActionModal, { destroyOnClose: true })
      .open({ request: copies, home, initialDryRun: dryRun })
  }
  return {
    openDiskAction,
    openDiskCleanModal: (ids, dryRun = false) =>
      openDiskAction({ managed: [...ids], external: [], commands: [] }, { dryRun }),
  }
}
