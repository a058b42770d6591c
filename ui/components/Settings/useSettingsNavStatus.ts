import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

export function useSettingsNavStatus(): {
  updateReady: ComputedRef<boolean>
  logErrorCount: ComputedRef<number>
} {
  const { state } = useVelmora()
  return {
    updateReady: computed(() => ['available', 'restartRequired'].includes(state.update.status)),
    logErrorCount: computed(() => state.logs.filter(({ level }) => level === 'error').length),
  }
}
