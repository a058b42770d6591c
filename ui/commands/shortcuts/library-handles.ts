import { createKeyedRegistry } from './registries.ts'

/** Shortcut handlers for screenshots in a library pane. They return false if there is nothing to do. */
export interface LibraryPaneHandle {
  copyImage: () => boolean
  saveAs: () => boolean
}
export const useLibraryPaneHandles = createKeyedRegistry<LibraryPaneHandle>()
