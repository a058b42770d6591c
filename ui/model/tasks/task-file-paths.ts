import type { Task } from '@shared/contract/task-records.ts'
import { isLocalEnvId, type ProjectEnv, resolvePaneEnv } from '@shared/project-envs.ts'
import { resolveLinkPath } from '../terminals/link-paths.ts'
import type { TasksById } from './task-relations.ts'

/** The folder in which a task is worked on, where its files lie; null when that isn't known. */
export function resolveTaskFileRoot(
  task: Task,
  tasks: TasksById,
  envs: readonly ProjectEnv[],
  listed: boolean,
): string | null {
  const seen = new Set<string>()
  let current = task
  while (!current.envId && current.parentId && !seen.has(current.id)) {
    seen.add(current.id)
    const parent = tasks[current.parentId]
    if (!parent) return null
    current = parent
  }
  if (current.envId) return resolvePaneEnv(current.envId, envs, listed)?.env?.rootPath ?? null
  return envs.find(({ id }) => isLocalEnvId(id))?.rootPath ?? null
}
/** The full path of a file that a reviewer named. */
export function resolveFindingPath(file: string, root: string | null): string | null {
  const text = file.trim()
  return text ? resolveLinkPath(text, root) : null
}
