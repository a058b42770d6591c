import type { TaskWorkflowHandler } from '@shared/contract/task-records.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { describeTaskWorkflowHandlers, type TaskWorkflowCell } from '@/model/automations/workflow-handlers.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useTaskSizes } from './useTaskSizes.ts'

/** Who handles each step of a project's tasks, by their size; nothing until it is known. */
export function useTaskWorkflowCells(projectId: () => string | null): {
  cells: ComputedRef<TaskWorkflowCell[]>
} {
  const store = useVelmora()
  const { state } = store
  const { sizes } = useTaskSizes()
  const handlers = shallowRef<TaskWorkflowHandler[]>([])
  let generation = 0
  watch(
    [projectId, () => state.data.automations, () => state.settings.tasks?.sizes],
    async ([id]) => {
      const own = ++generation
      const answer = id ? await store.listTaskWorkflowHandlers(id).catch(() => []) : []
      if (own === generation) handlers.value = answer
    },
    { immediate: true },
  )
  const cells = computed(() =>
    describeTaskWorkflowHandlers(handlers.value, state.data.automations, sizes.value),
  )
  return { cells }
}
