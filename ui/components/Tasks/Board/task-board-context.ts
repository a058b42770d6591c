import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { inject, type InjectionKey, provide, type Ref } from 'vue'
import { useEffectiveTaskSettings } from '../Common/useEffectiveTaskSettings.ts'

/** What the cards and columns of a board have in common. */
export interface TaskBoardContext {
  /** What holds for the project. */
  resolution: Ref<EffectiveTaskSettings | null>
}
const CONTEXT: InjectionKey<TaskBoardContext> = Symbol('taskBoardWorkflow')

export function useTaskBoardContext(projectId: () => string | null): TaskBoardContext {
  const context = useEffectiveTaskSettings(() => {
    const id = projectId()
    return id ? { projectId: id } : null
  })
  provide(CONTEXT, context)
  return context
}
export const useProvidedTaskBoardContext = (): TaskBoardContext | null => inject(CONTEXT, null)
