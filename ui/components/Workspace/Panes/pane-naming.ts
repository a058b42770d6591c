import { createKeyedRegistry } from '@/commands/shortcuts/registries.ts'

export interface PaneNaming {
  isEditable: () => boolean
  ariaLabel: () => string
  /** Returns null if the pane stores the name itself. */
  commit: () => ((name: string) => unknown) | null
}
export const usePaneNamings = createKeyedRegistry<PaneNaming>()
