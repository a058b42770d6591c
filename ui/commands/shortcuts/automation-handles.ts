import { createKeyedRegistry } from './registries.ts'

/** What an automation's pane does for each shortcut. The functions return false if there is nothing to do. */
export interface AutomationPaneHandle {
  fireTrigger: () => boolean
  addNode: () => boolean
  duplicateNode: () => boolean
  copyNode: () => boolean
  pasteNode: () => boolean
  disconnectNode: () => boolean
  tidyGraph: () => boolean
  fitView: () => boolean
  zoomIn: () => boolean
  zoomOut: () => boolean
  toggleEnabled: () => boolean
  openDebugRuns: () => boolean
  rename: () => boolean
  openDiagnostics: () => boolean
}
export const useAutomationPaneHandles = createKeyedRegistry<AutomationPaneHandle>()
