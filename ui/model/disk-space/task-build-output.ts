/*
 * Finds the worktree holding a task's build output and words the time left until that output is
 * cleaned up. The current time is passed in, so the text depends on the arguments alone.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { DiskReport, DiskWorktree } from '@shared/contract/disk-space.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'

const HOUR = 3_600_000

/** The worktree of a task; null if it holds no build output. */
export function findTaskBuildOutputWorktree(
  report: DiskReport | null,
  { envId, projectId }: Pick<Task, 'envId' | 'projectId'>,
): DiskWorktree | null {
  const path = worktreePathOfEnvId(envId)
  const found = report?.worktrees.find(worktree => worktree.path === path && worktree.projectId === projectId)
  // Without a report or a matching worktree, `found` is undefined and the result is still null.
  return found?.items.some(({ kind }) => kind === 'buildOutput') ? found : null
}

/** When the build output is cleaned up automatically. */
export function describeCleanupCountdown(
  closedAtMs: number | null | undefined,
  keepHours: number,
  nowMs: number,
): string {
  if (!closedAtMs) return 'cleanup pending'
  const hoursLeft = (closedAtMs + keepHours * HOUR - nowMs) / HOUR
  if (hoursLeft <= 0) return 'cleanup due'
  // Rounds up before choosing the unit: 22.5 hours left show as 23 hours, but 23.5 become 24 and
  // show as 1 day.
  const hours = Math.ceil(hoursLeft)
  if (hours < 24) return `cleans in ${pluralizeCount(hours, 'hour')}`
  const days = Math.ceil(hoursLeft / 24)
  return `cleans in ${pluralizeCount(days, 'day')}`
}
