import { type AutomationPaneHandle, automationPaneHandles } from '../automation-handles.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** A new automation, and what can be done in that of the active pane. */
export const createAutomationPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const inPane = (verb: keyof AutomationPaneHandle) => () =>
    target.withActivePane(paneId => automationPaneHandles.get(paneId)?.[verb]() ?? false)
  return {
    newAutomation() {
      if (!store.state.data.projects.length) return false
      void store.createAutomationForActiveProject()
      return true
    },
    fireSelectedAutomationTrigger: inPane('fireTrigger'),
    duplicateAutomationNode: inPane('duplicateNode'),
    copyAutomationNode: inPane('copyNode'),
    pasteAutomationNode: inPane('pasteNode'),
    disconnectAutomationNode: inPane('disconnectNode'),
    tidyAutomationGraph: inPane('tidyGraph'),
    fitAutomationView: inPane('fitView'),
    zoomInAutomationCanvas: inPane('zoomIn'),
    zoomOutAutomationCanvas: inPane('zoomOut'),
    toggleAutomationEnabled: inPane('toggleEnabled'),
    openAutomationDebugRuns: inPane('openDebugRuns'),
    renameAutomation: inPane('rename'),
    openAutomationDiagnostics: inPane('openDiagnostics'),
  }
}
