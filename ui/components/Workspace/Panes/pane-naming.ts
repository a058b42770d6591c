import { createKeyedRegistry } from '@/commands/shortcuts/registries.ts'

/** How a pane takes a new name, whether that is written in its header or on its tab in a stack. */
export interface PaneNaming {
  isEditable: () => boolean
  ariaLabel: () => string
  /** Null lets the pane keep the name itself, over that of what it shows. */
  commit: () => ((name: string) => unknown) | null
}
export const usePaneNamings = createKeyedRegistry<PaneNaming>()
