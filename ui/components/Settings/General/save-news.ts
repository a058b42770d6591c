import { computed, type ComputedRef, ref, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Whether to show the saving status. It appears after the first change, or if something isn't saved. */
export function useSaveNews(isOpen: () => boolean = () => true): ComputedRef<boolean> {
  const { settingsSaveStatus } = useVelmora()
  const wasChanged = ref(false)
  watch(settingsSaveStatus, () => (wasChanged.value = isOpen()), { flush: 'sync' })
  watch(isOpen, () => (wasChanged.value = false))
  return computed(() => wasChanged.value || settingsSaveStatus.value !== 'saved')
}
