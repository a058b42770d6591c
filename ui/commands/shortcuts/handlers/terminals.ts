import { useTerminalPaneHandles } from '../registries.ts'
import { useTerminalSearchPanes } from '../terminal-search-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

const terminalPaneShortcutActions = {
  clear: 'clearTerminal',
  openLinks: 'openTerminalLinks',
  scrollToTop: 'scrollTerminalToTop',
  scrollToBottom: 'scrollTerminalToBottom',
  selectAll: 'selectAllTerminal',
  completeCommand: 'openTerminalAutocomplete',
  suggestCommand: 'openTerminalCommandSuggestion',
  copySelection: 'copyTerminalSelection',
  paste: 'pasteIntoTerminal',
  peekBlocks: 'peekTerminalBlocks',
  toggleRawMode: 'toggleTerminalRawMode',
} as const
const TERMINAL_SEARCH_ACTIONS = {
  open: 'openTerminalSearch',
  findNext: 'findNextTerminalMatch',
  findPrevious: 'findPreviousTerminalMatch',
  toggleCaseSensitive: 'toggleTerminalSearchCase',
  toggleWholeWord: 'toggleTerminalSearchWholeWord',
} as const

export const createTerminalShortcutHandlers: ShortcutHandlerGroup = (_store, target) => ({
  ...forwardVerbs(target, useTerminalPaneHandles(), terminalPaneShortcutActions),
  ...forwardVerbs(target, useTerminalSearchPanes(), TERMINAL_SEARCH_ACTIONS),
})
