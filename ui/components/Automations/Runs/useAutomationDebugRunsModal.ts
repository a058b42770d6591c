import { useOverlay } from '@nuxt/ui/composables'
import AutomationDebugModal from './AutomationDebugModal.vue'

export function useAutomationDebugRunsModal(): {
  showAutomationDebugRuns: (options: {
    automationId: string
    automationName: string
    executionId?: string
  }) => Promise<void>
} {
  const overlay = useOverlay()
  return {
    async showAutomationDebugRuns(options) {
      await overlay.create(AutomationDebugModal, { destroyOnClose: true }).open(options)
    },
  }
}
