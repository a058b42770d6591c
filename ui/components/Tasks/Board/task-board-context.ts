import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { inject, type InjectionKey, provide, type Ref } from 'vue'
import type { TaskWorkflowCell } from '@/model/automations/workflow-handlers.ts'
import { useEffectiveTaskSettings } from '../Common/useEffectiveTaskSettings.ts'
import { useTaskWorkflowCells } from '../Common/useTaskWorkflowCells.ts'

/** What the cards and columns of a board have in common. */
export interface TaskBoardContext {
  /** What holds for the project. */
  resolution: Ref<EffectiveTaskSettings | null>
  /** Who handles which step. */
  cells: Ref<TaskWorkflowCell[]>
}
const CONTEXT: InjectionKey<TaskBoardContext> = Symbol('taskBoardWorkflow')

export function useTaskBoardContext(projectId: () => string | null): TaskBoardContext {
  const settings = useEffectiveTaskSettings(() => {
    const id = projectId()
    return id ? { projectId: id } : null
  })
  const context = { ...settings, ...useTaskWorkflowCells(projectId) }
  provide(CONTEXT, context)
  return context
}
export const useProvidedTaskBoardContext = (): TaskBoardContext | null => inject(CONTEXT, null)
