import { useOverlay } from '@nuxt/ui/composables'
import TaskCompleteModal from '@/components/Tasks/Common/TaskCompleteModal.vue'
import { setTaskCompletionPresenter } from '@/store/tasks/task-move-flow.ts'

/** Gives the store its way to ask before a task is completed. */
export function useTaskCompletionDialog(): void {
  const overlay = useOverlay()
  setTaskCompletionPresenter(
    async question =>
      (await overlay.create(TaskCompleteModal, { destroyOnClose: true }).open(question).result) ?? null,
  )
}
