/** The disk space view. */
export interface DiskSpaceAreaState {
  diskSpaceOpen: boolean
}

export function defaultDiskSpaceAreaState(): DiskSpaceAreaState {
  return {
    diskSpaceOpen: false,
  }
}
