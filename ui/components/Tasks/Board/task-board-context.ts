import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { inject, type InjectionKey, provide, type Ref } from 'vue'
import type { WorkflowCell } from '@/model/tasks/workflow-cells.ts'
import { useEffectiveTaskSettings } from '../Common/useEffectiveTaskSettings.ts'
import { useTaskWorkflowCells } from '../Common/useTaskWorkflowCells.ts'

/** Data shared by the cards and columns of a board. */
export interface TaskBoardContext {
  /** Effective task settings of the project. */
  resolution: Ref<EffectiveTaskSettings | null>
  /** The agent or person for each workflow step. */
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
