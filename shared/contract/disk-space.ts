import type { Command } from './define.ts'

export type DiskTier = 'ok' | 'soft' | 'hard'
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
}

export interface DiskSpaceEvents {}
