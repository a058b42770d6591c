import { computed, type ComputedRef, ref, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Whether there is anything to say of saving: not before something was changed here, since it was last opened. */
export function useSaveNews(isOpen: () => boolean = () => true): ComputedRef<boolean> {
  const { settingsSaveStatus } = useVelmora()
  const wasChanged = ref(false)
  watch(settingsSaveStatus, () => (wasChanged.value = isOpen()), { flush: 'sync' })
  watch(isOpen, () => (wasChanged.value = false))
  return computed(() => wasChanged.value || settingsSaveStatus.value !== 'saved')
}
