import { computed, type ComputedRef } from 'vue'
import { describeTaskSizes } from '@/model/tasks/size-texts.ts'
import { type TaskSettingsSource, useEffectiveTaskSettings } from './useEffectiveTaskSettings.ts'
import { useTaskSizes } from './useTaskSizes.ts'

/** What each size means here, and which one a task without a size runs as. */
export function useTaskSizeDescriptions(source: () => TaskSettingsSource | null): {
  descriptions: ComputedRef<Record<string, string>>
  defaultSize: ComputedRef<string | null>
} {
  const { resolution } = useEffectiveTaskSettings(source)
  const { sizes } = useTaskSizes()
  return {
    descriptions: computed(() => describeTaskSizes({ sizes: sizes.value, resolution: resolution.value })),
    defaultSize: computed(() => resolution.value?.effective.defaultSize.value ?? null),
  }
}
