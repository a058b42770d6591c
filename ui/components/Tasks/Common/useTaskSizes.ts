import { type TaskSize, taskSizeLabel, taskSizesFromSettings } from '@shared/task-sizes.ts'
import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

export function useTaskSizes(): {
  sizes: ComputedRef<TaskSize[]>
  label: (id: string | null | undefined) => string | null
} {
  const { state } = useVelmora()
  const sizes = computed(() => taskSizesFromSettings(state.settings))
  return { sizes, label: id => taskSizeLabel(id, sizes.value) }
}
