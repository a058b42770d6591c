import { createKeyedRegistry } from './registries.ts'

/** Shortcut handlers of the search in a terminal or in changes. They return false if there is nothing to do. */
export interface TerminalSearchHandle {
  /** Whether the searched content is hidden behind something else, such as a full-screen program. */
  isCovered: () => boolean
  open: () => boolean
  findNext?: () => boolean
  findPrevious?: () => boolean
  toggleCaseSensitive?: () => boolean
  toggleWholeWord?: () => boolean
}
/** The search of each pane. If a pane has several, the newest one counts whose content is visible. */
export const useTerminalSearchPanes = createKeyedRegistry<TerminalSearchHandle>(search => !search.isCovered())
