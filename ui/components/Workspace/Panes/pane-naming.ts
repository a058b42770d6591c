import { createKeyedRegistry } from '@/commands/shortcuts/registries.ts'

export interface PaneNaming {
  isEditable: () => boolean
  ariaLabel: () => string
  /** Returns the function that stores a new name, or null if the name is stored with the pane. */
  commit: () => ((name: string) => unknown) | null
}
export const usePaneNamings = createKeyedRegistry<PaneNaming>()
