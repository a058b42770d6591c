import { useOverlay } from '@nuxt/ui/composables'
import type { Task } from '@shared/contract/task-records.ts'
import TaskDeleteModal from './TaskDeleteModal.vue'

/** Null when the person thought better of it. */
export type TaskDeleteDecision = { deleteChildren: boolean } | null

export function useTaskDeleteConfirm(): (task: Task) => Promise<TaskDeleteDecision> {
  const dialog = useOverlay().create(TaskDeleteModal, { destroyOnClose: true })
  return async ({ number, facts }) => {
    const decision = await dialog.open({ number, childTotal: facts.childTotal }).result
    return decision ?? null
  }
}
