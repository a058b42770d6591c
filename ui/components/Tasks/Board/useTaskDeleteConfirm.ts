import { useOverlay } from '@nuxt/ui/composables'
import type { Task } from '@shared/contract/task-records.ts'
import TaskDeleteModal, { type TaskDeleteDecision } from './TaskDeleteModal.vue'

export function useTaskDeleteConfirm(): (task: Task) => Promise<TaskDeleteDecision> {
  const overlay = useOverlay()
  return async ({ number, title, facts }) => {
    const decision = await overlay
      .create(TaskDeleteModal, { destroyOnClose: true })
      .open({ number, title, childTotal: facts.childTotal }).result
    return decision ?? null
  }
}
