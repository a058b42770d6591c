import type { AutomationMenuAction } from '@/model/automations/automation-menu.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useAutomationDebugRunsModal } from './Runs/useAutomationDebugRunsModal.ts'

export function useAutomationActions(): { runAction: (action: AutomationMenuAction) => unknown } {
  const store = useVelmora()
  const { showAutomationDebugRuns } = useAutomationDebugRunsModal()
  return {
    runAction(action) {
      const { automationId } = action
      switch (action.type) {
        case 'open':
          return store.openAutomationPaneInDedicatedTab(automationId)
        case 'openInActiveTab':
          return store.openAutomationPaneInActiveTab(automationId)
        case 'runTrigger':
          return store.fireAutomationTrigger(automationId, action.triggerNodeId)
        case 'debugRuns': {
          const known = store.state.data.automations.find(({ id }) => id === automationId)
          return showAutomationDebugRuns({ automationId, automationName: known?.name ?? 'Automation' })
        }
        case 'setEnabled':
          return store.setAutomationEnabled(automationId, action.enabled)
        case 'duplicate':
          return store.duplicateAutomation(automationId)
        case 'delete':
          return store.deleteAutomation(automationId)
        case 'rename':
      }
    },
  }
}
