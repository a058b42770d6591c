import type { Task } from '@shared/contract/task-records.ts'
import { envShortLabel } from '@shared/project-envs.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import type { Velmora } from '../store-slices.ts'

const labelOf = (store: Velmora, projectId: string, envId: string) =>
  store.getProjectEnvs(projectId).find(({ id }) => id === envId)?.label ?? envShortLabel(envId)

/** The task's work stays in the former one, where completing the task wouldn't find it. */
async function change(store: Velmora, { envId, id, number, projectId }: Task, to: () => Promise<unknown>) {
  await to()
  if (!envId) return
  createUndoToastManager(
    store.state,
    useToastQueue,
  )({
    title: `#${number} no longer works in ${labelOf(store, projectId, envId)}`,
    description: 'Its work stays there.',
    undo: () => store.setTaskEnv(id, envId),
  })
}
export const assignTaskEnv = (store: Velmora, task: Task, envId: string | null): Promise<void> =>
  change(store, task, () => store.setTaskEnv(task.id, envId))

/** Null when the person thought better of it. */
export async function createTaskEnv(store: Velmora, task: Task): Promise<void | null> {
  const { envId, id, number, projectId } = task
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
