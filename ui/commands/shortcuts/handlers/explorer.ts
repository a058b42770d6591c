import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import { nextTick } from 'vue'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { explorerTrees, type ExplorerRowVerb } from '../registries.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** What acts on the explorer, and on the row in which the person is. */
export const explorerHandlers: ShortcutHandlerGroup = store => {
  const explorer = useExplorerPaneLayout()
  const goToTree = (panel: ExplorerTreeId, how: 'focus' | 'revealActive') => () => {
    if (!store.explorerPanels.value.includes(panel)) return false
    store.setExplorerActivePanel(panel)
    if (explorer.explorerCollapsed.value) explorer.revealFloatingExplorer()
    void nextTick(() => explorerTrees.get(panel)?.[how]())
    return true
  }
  const onRow = (verb: ExplorerRowVerb) => () =>
    explorerTrees.get(store.activeExplorerPanel.value)?.actOnRow(verb) ?? false
  return {
    toggleExplorer() {
      explorer.toggleExplorerCollapsed()
      return true
    },
    focusExplorerScriptsTree: goToTree('scripts', 'focus'),
    cycleExplorerTrees: goToTree('scripts', 'focus'),
    revealActiveInExplorer: goToTree('scripts', 'revealActive'),
    focusExplorerActivityTree: goToTree('activity', 'focus'),
    stopExplorerRow: onRow('stop'),
    renameExplorerRow: onRow('rename'),
    openExplorerRowInNewTab: onRow('openInNewTab'),
    openExplorerRowTerminal: onRow('openTerminal'),
    toggleExplorerRowPinned: onRow('togglePinned'),
    moveExplorerProjectUp: onRow('moveProjectUp'),
    moveExplorerProjectDown: onRow('moveProjectDown'),
    deleteExplorerRow: onRow('delete'),
  }
}
