import type { Task } from '@shared/contract/task-records.ts'
import { envShortLabel } from '@shared/project-envs.ts'
import { isBegun } from '@shared/tasks/workflow-rules.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { placedTaskOf } from '@/model/tasks/task-relations.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import type { Velmora } from '../store-slices.ts'

const labelOf = (store: Velmora, projectId: string, envId: string) =>
  store.getProjectEnvs(projectId).find(({ id }) => id === envId)?.label ?? envShortLabel(envId)

/**
 * Returns the worktree or folder that may contain work for the task. A sub-task may use that of its parent. Null if nothing was
 * done yet.
 */
function placeOf({ state }: Velmora, task: Task): string | null {
  const tasks = state.tasks.byProject[task.projectId]?.byId ?? {}
  return isBegun(task) ? (placedTaskOf(task, tasks)?.envId ?? null) : null
}

/**
 * Moves the task to another worktree. Its work stays in the old one, where completing the task won't find it, so a toast says
 * that.
 */
async function change(store: Velmora, task: Task, to: () => Promise<unknown>) {
  const { id, number, projectId } = task
  const envId = placeOf(store, task)
  await to()
  const now = findTaskById(store.state.tasks, id)
  if (!envId || (now && placeOf(store, now) === envId)) return
  createUndoToastManager(
    store.state,
    useToastQueue,
  )({
    title: `#${number} no longer works in ${labelOf(store, projectId, envId)}`,
    description: 'Its work stays there.',
    undo: () => store.setTaskEnv(id, task.envId),
  })
}
export const assignTaskEnv = (store: Velmora, task: Task, envId: string | null): Promise<void> =>
  change(store, task, () => store.setTaskEnv(task.id, envId))

/** Creates a new worktree for the task. Resolves with null if the user cancels. */
export async function createTaskEnv(store: Velmora, task: Task): Promise<void | null> {
  const { id, number, projectId } = task
  const envId = placeOf(store, task)
  const worktree = store.getProjectEnvs(projectId).find(env => env.id === envId)?.worktree
  if (envId && worktree && !worktree.prunable) {
    const answer = await askConfirmation({
      title: `Move #${number} to a new, empty environment?`,
      description: `What was done for it stays in ${labelOf(store, projectId, envId)}, and completing it won't bring that along.`,
      confirmLabel: 'Create another',
    })
    if (answer !== true) return null
  }
  return change(store, task, () => store.createTaskEnv(id))
}
