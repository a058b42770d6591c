import { type TaskSize, taskSizeLabel, taskSizesFromSettings } from '@shared/task-sizes.ts'
import { createSharedComposable } from '@vueuse/core'
import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Calculated once for all cards of a board. */
const useSharedSizes = createSharedComposable(() => {
  const { state } = useVelmora()
  return computed(() => taskSizesFromSettings(state.settings))
})
export function useTaskSizes(): {
  sizes: ComputedRef<TaskSize[]>
  label: (id: string | null | undefined) => string | null
} {
  const sizes = useSharedSizes()
  return { sizes, label: id => taskSizeLabel(id, sizes.value) }
}
