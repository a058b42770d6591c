import { createKeyedRegistry } from './registries.ts'

/** Shortcut handlers of the search in a terminal. They return false if there is nothing to do. */
export interface TerminalSearchHandle {
  /** Whether something else is shown instead of what this searches. */
  isCovered: () => boolean
  open: () => boolean
  findNext?: () => boolean
  findPrevious?: () => boolean
  toggleCaseSensitive?: () => boolean
  toggleWholeWord?: () => boolean
}
/** Searches by pane. If a pane has several, it is the newest one of what is visible. */
export const useTerminalSearchPanes = createKeyedRegistry<TerminalSearchHandle>(search => !search.isCovered())
