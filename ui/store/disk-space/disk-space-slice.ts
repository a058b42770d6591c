/** Disk space. */
export interface DiskSpaceSlice {
  loadDiskSnapshots(): Promise<void>
}

export function createDiskSpaceSlice(): DiskSpaceSlice {
  return {
    async loadDiskSnapshots() {},
  }
}
