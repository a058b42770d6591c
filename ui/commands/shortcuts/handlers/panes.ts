import { findStackOfPane } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { paneRenameHandles, type TerminalPaneHandle, terminalPaneHandles } from '../registries.ts'
import { type TerminalSearchHandle, terminalSearchHandles } from '../terminal-search-handles.ts'
import { handled, type ShortcutHandlerGroup } from './types.ts'

/** What acts on the pane in which the person is. */
export const paneHandlers: ShortcutHandlerGroup = store => {
  const onPane = (act: (tabId: string, paneId: string) => unknown) => () => {
    const paneId = store.activePaneId.value
    const tab = store.activeTab.value
    return !!tab && !!paneId && handled(store, () => act(tab.id, paneId))()
  }
  const onScript = (when: 'running' | 'idle', act: (paneId: string) => Promise<void>) => () => {
    const paneId = store.activePaneId.value
    const binding = paneId && store.getPaneBinding(paneId)
    if (!binding || (binding.kind !== 'script' && binding.kind !== 'customScript')) return false
    const isRunning = store.getScriptDisplayStatus(getBindingRuntimeKey(binding, paneId)) === 'running'
    return isRunning === (when === 'running') && handled(store, () => act(paneId))()
  }
  const onTerminal = (verb: keyof TerminalPaneHandle) => () =>
    terminalPaneHandles.get(store.activePaneId.value)?.[verb]() ?? false
  const onSearch = (verb: keyof TerminalSearchHandle) => () =>
    terminalSearchHandles.get(store.activePaneId.value)?.[verb]() ?? false
  const outOfStack = (zone: 'right' | 'bottom') => () => {
    const tab = store.activeTab.value
    const paneId = store.activePaneId.value
    const other = tab && paneId && findStackOfPane(tab.root, paneId)?.panes.find(({ id }) => id !== paneId)
    if (!other) return false
    store.movePaneOnTab(tab.id, paneId, other.id, zone)
    return true
  }

  return {
    runCurrentPane: onScript('idle', store.runScript),
    restartCurrentPane: onScript('running', store.restartScript),
    stopCurrentPane: onScript('running', store.stopScript),
    runAllInActiveTab: handled(store, store.runAllInActiveTab),
    restartAllInActiveTab: handled(store, store.restartAllInActiveTab),
    stopAllInActiveTab: handled(store, store.stopAllInActiveTab),

    splitPaneRight: onPane((tabId, paneId) => store.splitTabPane(tabId, paneId, 'horizontal')),
    splitPaneDown: onPane((tabId, paneId) => store.splitTabPane(tabId, paneId, 'vertical')),
    togglePaneFullscreen: onPane(store.togglePaneFullscreen),
    movePaneToNewWorkspace: onPane((tabId, paneId) => store.movePaneToNewTab(tabId, paneId)),
    moveOutOfStackRight: outOfStack('right'),
    moveOutOfStackDown: outOfStack('bottom'),
    closeCurrentPane: onPane((tabId, paneId) => store.closeTabPane(tabId, paneId)),
    renameCurrentPane: () =>
      paneRenameHandles.get(store.activePaneId.value)?.rename() || onTerminal('edit')(),
    focusPaneLeft: () => store.focusPaneInDirection('left'),
    focusPaneRight: () => store.focusPaneInDirection('right'),
    focusPaneUp: () => store.focusPaneInDirection('up'),
    focusPaneDown: () => store.focusPaneInDirection('down'),
    switchStackTabLeft: () => store.switchStackTab('left'),
    switchStackTabRight: () => store.switchStackTab('right'),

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
