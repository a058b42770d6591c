import { useOverlay } from '@nuxt/ui/composables'
import { defineAsyncComponent } from 'vue'
import { setTaskCompletionPresenter } from '@/store/tasks/completion-question.ts'

const TaskCompleteModal = defineAsyncComponent(
  () => import('@/components/Tasks/Common/TaskCompleteModal.vue'),
)

export function useTaskCompletionDialog(): void {
  const overlay = useOverlay()
  setTaskCompletionPresenter(
    async question =>
      (await overlay.create(TaskCompleteModal, { destroyOnClose: true }).open(question).result) ?? null,
  )
}
