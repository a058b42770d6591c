import { computed, type ComputedRef, ref, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** Whether there is anything to say of saving: not before something was changed here. */
export function useSaveNews(): ComputedRef<boolean> {
  const { settingsSaveStatus } = useVelmora()
  const wasChanged = ref(false)
  watch(settingsSaveStatus, () => (wasChanged.value = true), { flush: 'sync' })
  return computed(() => wasChanged.value || settingsSaveStatus.value !== 'saved')
}
