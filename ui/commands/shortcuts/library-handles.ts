import { createKeyedRegistry } from './registries.ts'

/** The pictures in a pane of the library. Each answers whether there was anything to do. */
export interface LibraryPaneHandle {
  copyImage: () => boolean
  saveAs: () => boolean
}
export const useLibraryPaneHandles = createKeyedRegistry<LibraryPaneHandle>()
