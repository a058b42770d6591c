import { createKeyedRegistry } from './registries.ts'

/** What keys do in an open automation; each answers whether there was anything to do. */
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
