import { type AutomationPaneHandle, automationPaneHandles } from '../automation-handles.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What can be done in the automation of the active pane. */
export const automationHandlers: ShortcutHandlerGroup = (_, target) => {
  const inPane = (verb: keyof AutomationPaneHandle) => () =>
    target.withActivePane(paneId => automationPaneHandles.get(paneId)?.[verb]() ?? false)
  return {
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
