import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { inject, type InjectionKey, provide, type Ref } from 'vue'
import type { WorkflowCell } from '@/model/tasks/workflow-cells.ts'
import { useEffectiveTaskSettings } from '../Common/useEffectiveTaskSettings.ts'
import { useTaskWorkflowCells } from '../Common/useTaskWorkflowCells.ts'

export interface TaskBoardContext {
  resolution: Ref<EffectiveTaskSettings | null>
  cells: Ref<WorkflowCell[]>
}
const CONTEXT: InjectionKey<TaskBoardContext> = Symbol('taskBoardWorkflow')

export function useTaskBoardContext(projectId: () => string | null): TaskBoardContext {
  const { resolution } = useEffectiveTaskSettings(() => {
    const id = projectId()
    return id ? { projectId: id } : null
  })
  const context = { resolution, cells: useTaskWorkflowCells(projectId) }
  provide(CONTEXT, context)
  return context
}
export const useProvidedTaskBoardContext = (): TaskBoardContext | null => inject(CONTEXT, null)
