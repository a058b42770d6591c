import { useOverlay } from '@nuxt/ui/composables'
import AutomationDebugModal from './AutomationDebugModal.vue'

/** Shows the runs of an automation, from wherever that is asked for. */
export function useAutomationDebugRunsModal(): {
  showAutomationDebugRuns: (options: {
    automationId: string
    automationName: string
    executionId?: string
  }) => Promise<void>
} {
  const dialog = useOverlay().create(AutomationDebugModal, { destroyOnClose: true })
  return {
    async showAutomationDebugRuns(options) {
      await dialog.open(options)
    },
  }
}
