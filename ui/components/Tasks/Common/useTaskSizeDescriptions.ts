import { computed, type ComputedRef } from 'vue'
import { describeTaskSizes } from '@/model/tasks/size-texts.ts'
import { type TaskSettingsSource, useEffectiveTaskSettings } from './useEffectiveTaskSettings.ts'
import { useTaskSizes } from './useTaskSizes.ts'
import { useTaskWorkflowCells } from './useTaskWorkflowCells.ts'

export function useTaskSizeDescriptions(source: () => TaskSettingsSource | null): {
  descriptions: ComputedRef<Record<string, string>>
  defaultSize: ComputedRef<string | null>
} {
  const { resolution } = useEffectiveTaskSettings(source)
  const { sizes } = useTaskSizes()
  const cells = useTaskWorkflowCells(() => {
    const of = source()
    return of && ('task' in of ? of.task.projectId : of.projectId)
  })
  return {
    descriptions: computed(() =>
      describeTaskSizes({ sizes: sizes.value, resolution: resolution.value, cells: cells.value }),
    ),
    defaultSize: computed(() => resolution.value?.effective.defaultSize.value ?? null),
  }
}
