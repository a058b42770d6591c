import { createKeyedRegistry } from './registries.ts'

/** Shortcut actions for screenshots in a library pane. Each returns false if there is nothing to do. */
export interface LibraryPaneHandle {
  copyImage: () => boolean
  saveAs: () => boolean
}
export const useLibraryPaneHandles = createKeyedRegistry<LibraryPaneHandle>()
