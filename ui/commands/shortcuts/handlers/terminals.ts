import { type TerminalPaneHandle, terminalPaneHandles } from '../registries.ts'
import { type TerminalSearchHandle, terminalSearchHandles } from '../terminal-search-handles.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What the terminal in the active pane can do. */
export const createTerminalShortcutHandlers: ShortcutHandlerGroup = (_store, target) => {
  const onTerminal = (verb: keyof TerminalPaneHandle) => () =>
    target.withActivePane(paneId => terminalPaneHandles.get(paneId)?.[verb]() ?? false)
  const onSearch = (verb: keyof TerminalSearchHandle) => () =>
    target.withActivePane(paneId => terminalSearchHandles.get(paneId)?.[verb]() ?? false)

  return {
    openTerminalSearch: onSearch('open'),
    clearTerminal: onTerminal('clear'),
    openTerminalLinks: onTerminal('openLinks'),
    scrollTerminalToTop: onTerminal('scrollToTop'),
    scrollTerminalToBottom: onTerminal('scrollToBottom'),
    selectAllTerminal: onTerminal('selectAll'),
    findNextTerminalMatch: onSearch('findNext'),
    findPreviousTerminalMatch: onSearch('findPrevious'),
    toggleTerminalSearchCase: onSearch('toggleCaseSensitive'),
    toggleTerminalSearchWholeWord: onSearch('toggleWholeWord'),
    copyTerminalSelection: onTerminal('copySelection'),
    pasteIntoTerminal: onTerminal('paste'),
  }
}
