import { useOverlay } from '@nuxt/ui/composables'
import type { Task } from '@shared/contract/task-records.ts'
import TaskDeleteModal from './TaskDeleteModal.vue'

/** Null when the person thought better of it. */
export type TaskDeleteDecision = { deleteChildren: boolean } | null

export function useTaskDeleteConfirm(): (task: Task) => Promise<TaskDeleteDecision> {
  const overlay = useOverlay()
  return async ({ number, facts }) => {
    const decision = await overlay
      .create(TaskDeleteModal, { destroyOnClose: true })
      .open({ number, childTotal: facts.childTotal }).result
    return decision ?? null
  }
}
