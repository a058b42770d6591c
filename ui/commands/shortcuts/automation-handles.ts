import { createKeyedRegistry } from './registries.ts'

/** Shortcut handlers of an automation's pane. They return false if there is nothing to do. */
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
