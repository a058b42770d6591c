import { createKeyedRegistry } from './registries.ts'

/** What a library pane does with screenshots for each shortcut. The functions return false if there is nothing to do. */
export interface LibraryPaneHandle {
  copyImage: () => boolean
  saveAs: () => boolean
}
export const useLibraryPaneHandles = createKeyedRegistry<LibraryPaneHandle>()
