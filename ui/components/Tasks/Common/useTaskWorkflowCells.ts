import type { TaskWorkflowHandler } from '@shared/contract/task-records.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { describeTaskWorkflowHandlers, type WorkflowCell } from '@/model/tasks/workflow-cells.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useTaskSizes } from './useTaskSizes.ts'

export function useTaskWorkflowCells(projectId: () => string | null): ComputedRef<WorkflowCell[]> {
  const store = useVelmora()
  const { state } = store
  const { sizes } = useTaskSizes()
  const handlers = shallowRef<TaskWorkflowHandler[]>([])
  let generation = 0
  watch(
    [projectId, () => state.data.automations, sizes],
    async ([id]) => {
      const own = ++generation
      const answer = id ? await store.listTaskWorkflowHandlers(id).catch(() => []) : []
      if (own === generation) handlers.value = answer
    },
    { immediate: true },
  )
  return computed(() => describeTaskWorkflowHandlers(handlers.value, state.data.automations, sizes.value))
}
