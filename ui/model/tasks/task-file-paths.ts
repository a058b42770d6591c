import type { Task } from '@shared/contract/task-records.ts'
import { isLocalEnvId, type ProjectEnv, resolvePaneEnv } from '@shared/project-envs.ts'
import { resolveLinkPath } from '../terminals/link-paths.ts'
import { placedTaskOf, type TasksById } from './task-relations.ts'

/** The folder with the files of a task; null if it isn't known. */
export function resolveTaskFileRoot(
  task: Task,
  tasks: TasksById,
  envs: readonly ProjectEnv[],
  listed: boolean,
): string | null {
  const placed = placedTaskOf(task, tasks)
  if (!placed) return null
  if (placed.envId) return resolvePaneEnv(placed.envId, envs, listed)?.env?.rootPath ?? null
  return envs.find(({ id }) => isLocalEnvId(id))?.rootPath ?? null
}
/** The absolute path of a file that a reviewer named. */
export function resolveFindingPath(file: string, root: string | null): string | null {
  const text = file.trim()
  return text ? resolveLinkPath(text, root) : null
}
