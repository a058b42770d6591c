import { createKeyedRegistry } from './registries.ts'

/** Shortcut actions of a terminal's search. Each returns false if there is nothing to do. */
export interface TerminalSearchHandle {
  open: () => boolean
  findNext: () => boolean
  findPrevious: () => boolean
  toggleCaseSensitive: () => boolean
  toggleWholeWord: () => boolean
}
/** Registered by pane. A newer search in the same pane, such as that of the command blocks, is used first. */
export const useTerminalSearchPanes = createKeyedRegistry<TerminalSearchHandle>()
