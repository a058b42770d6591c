import { useOverlay } from '@nuxt/ui/composables'
import type { Task } from '@shared/contract/task-records.ts'
import { findEnv, isLocalEnvId } from '@shared/project-envs.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import { describeReleasedTasks, findReleasedTasks } from '@/store/tasks/released-tasks.ts'
import { listUnsavedWords } from '@/store/tasks/unsaved-words.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import TaskDeleteModal, { type TaskDeleteDecision } from './TaskDeleteModal.vue'

export function useTaskDeleteConfirm(): (task: Task) => Promise<TaskDeleteDecision> {
  const overlay = useOverlay()
  const store = useVelmora()
  const { state } = store
  return async task => {
    const { number, title, facts } = task
    const words = listUnsavedWords(state, task)
    const released = await findReleasedTasks(state, store, task)
    const worktree =
      task.envId && !isLocalEnvId(task.envId) && findEnv(store.getProjectEnvs(task.projectId), task.envId)
    const warnings = [
      ...(isTaskAtWork(task) ? ['Its agent is at work and stops.'] : []),
      ...(released.length ? [`${describeReleasedTasks(released)}, without its changes.`] : []),
      ...(worktree ? [`Its worktree “${worktree.label}” stays, with whatever isn't merged yet.`] : []),
      ...(words ? [`Not saved or sent yet: your ${words}.`] : []),
    ]
    const decision = await overlay
      .create(TaskDeleteModal, { destroyOnClose: true })
      .open({ number, title, childTotal: facts.childTotal, warnings }).result
    return decision ?? null
  }
}
