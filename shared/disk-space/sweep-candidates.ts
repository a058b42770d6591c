import type { DiskKeepList, DiskReport, DiskTier } from '../contract/disk-space.ts'
import type { AppSettings } from '../settings/app-settings.ts'
import { canGoUnasked, type DiskInUse, worktreeReclaimableBytes } from './items.ts'

const MINUTE = 60_000

interface SweepInput {
  report: DiskReport | null
  tier: DiskTier
  inUse: DiskInUse
  keep: DiskKeepList
  settings: Pick<AppSettings, 'diskSpaceHardIdleMinutes' | 'diskSpaceSoftIdleHours' | 'diskSpaceEcosystems'>
  nowMs: number
}
/** Ids of the unused build output that a sweep would remove now. */
export function listIdleSweepCandidates({
  report,
  tier,
  inUse,
  keep,
  settings,
  nowMs,
}: SweepInput): string[] {
  if (!report || tier === 'ok') return []
  const isHard = tier === 'hard'
  const idleMs = MINUTE * (isHard ? settings.diskSpaceHardIdleMinutes : settings.diskSpaceSoftIdleHours * 60)
  const ids = report.worktrees
    .filter(({ lifecycle }) => isHard || lifecycle.kind === 'finished')
    .flatMap(worktree =>
      worktree.items.filter(
        item =>
          item.kind === 'buildOutput' &&
          (item.ecosystem === 'custom' || settings.diskSpaceEcosystems[item.ecosystem] === true) &&
          nowMs - item.newestMtimeMs >= idleMs &&
          canGoUnasked(item, worktree, inUse, keep),
      ),
    )
    .map(({ id }) => id)
  return [...new Set(ids)]
}

export interface TaskHolder {
  taskId: string
  number: number
  bytes: number
}
/** The running task that keeps the most space from being cleaned. */
export function findLargestTaskHolder(report: DiskReport | null, inUse: DiskInUse): TaskHolder | undefined {
  const tasks = new Map<string, TaskHolder>()
  for (const { items } of report?.worktrees ?? []) {
    const held = new Map<TaskHolder, typeof items>()
    for (const item of items) {
      const holder = inUse.get(item.id)
      if (holder?.kind !== 'taskLease') continue
      const { number, taskId } = holder
      const task = tasks.get(taskId) ?? { taskId, number, bytes: 0 }
      tasks.set(taskId, task)
      held.set(task, [...(held.get(task) ?? []), item])
    }
    for (const [task, own] of held) task.bytes += worktreeReclaimableBytes(own)
  }
  return [...tasks.values()].reduce<TaskHolder | undefined>(
    (most, task) => (most && most.bytes >= task.bytes ? most : task),
    undefined,
  )
}
