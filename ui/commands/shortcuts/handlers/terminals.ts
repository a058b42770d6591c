import { type TerminalPaneHandle, terminalPaneHandles } from '../registries.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What the terminal in the active pane can do. */
export const terminalHandlers: ShortcutHandlerGroup = (_store, target) => {
  const onTerminal = (verb: keyof TerminalPaneHandle) => () =>
    target.withActivePane(paneId => terminalPaneHandles.get(paneId)?.[verb]() ?? false)

  return {
    openTerminalSearch: onTerminal('openSearch'),
    clearTerminal: onTerminal('clear'),
    openTerminalLinks: onTerminal('openLinks'),
    scrollTerminalToTop: onTerminal('scrollToTop'),
    scrollTerminalToBottom: onTerminal('scrollToBottom'),
    selectAllTerminal: onTerminal('selectAll'),
    findNextTerminalMatch: onTerminal('findNext'),
    findPreviousTerminalMatch: onTerminal('findPrevious'),
    toggleTerminalSearchCase: onTerminal('toggleCaseSensitive'),
    toggleTerminalSearchWholeWord: onTerminal('toggleWholeWord'),
    copyTerminalSelection: onTerminal('copySelection'),
    pasteIntoTerminal: onTerminal('paste'),
  }
}
