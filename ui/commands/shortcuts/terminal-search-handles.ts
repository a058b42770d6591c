import { createKeyedRegistry } from './registries.ts'

/** Shortcut handlers of the search in a terminal. They return false if there is nothing to do. */
export interface TerminalSearchHandle {
  open: () => boolean
  findNext: () => boolean
  findPrevious: () => boolean
  toggleCaseSensitive: () => boolean
  toggleWholeWord: () => boolean
}
/** Searches by pane. If a pane has several, the one that was mounted last is used. */
export const useTerminalSearchPanes = createKeyedRegistry<TerminalSearchHandle>()
