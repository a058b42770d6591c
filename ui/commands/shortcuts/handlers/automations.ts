import { useAutomationPaneHandles } from '../automation-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

const automationPaneShortcutActions = {
  fireTrigger: 'fireSelectedAutomationTrigger',
  addNode: 'openAutomationAddNodePalette',
  duplicateNode: 'duplicateAutomationNode',
  copyNode: 'copyAutomationNode',
  pasteNode: 'pasteAutomationNode',
  fitView: 'fitAutomationView',
  tidyGraph: 'tidyAutomationGraph',
  toggleEnabled: 'toggleAutomationEnabled',
  openDebugRuns: 'openAutomationDebugRuns',
  zoomIn: 'zoomInAutomationCanvas',
  zoomOut: 'zoomOutAutomationCanvas',
  disconnectNode: 'disconnectAutomationNode',
  rename: 'renameAutomation',
  openDiagnostics: 'openAutomationDiagnostics',
} as const

export const createAutomationPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => ({
  newAutomation() {
    if (!store.state.data.projects.length) return false
    void store.createAutomationForActiveProject()
    return true
  },
  ...forwardVerbs(target, useAutomationPaneHandles(), automationPaneShortcutActions),
})
