import { findStackOfPane, listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { SplitDirection } from '@shared/workspace/layout-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { isAiRailThreadFocused } from '../ai-pane-handles.ts'
import { actOn, forwardTo } from '../command-offer.ts'
import { movePaneOutOfStack } from '../pane-actions.ts'
import { isBesidePanes } from '../scope-resolution.ts'
import { isWorkspaceCovered } from '../shortcut-target.ts'
import { usePaneRenameHandles, useTerminalPaneHandles } from '../registries.ts'
import { handledAction, workspaceAction, type ShortcutHandlerGroup } from './types.ts'

export const createPaneLayoutShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const onPane = (act: (tabId: string, paneId: string) => unknown) => () => {
    const pane = target.getWorkspacePane()
    return !!pane && handledAction(store, () => act(pane.tab.id, pane.paneId))()
  }
  const outOfStack = (zone: 'right' | 'bottom') =>
    actOn(
      () => {
        const pane = target.getWorkspacePane()
        const stack = pane && findStackOfPane(pane.tab.root, pane.paneId)
        return stack && stack.panes.length > 1 && pane
      },
      ({ paneId, tab }) => movePaneOutOfStack(store, tab.id, paneId, zone),
    )
  const amongPanes = (move: () => boolean) => () => !isWorkspaceCovered(store) && move()
  const focusPane = (direction: 'left' | 'right' | 'up' | 'down') => () => {
    // If the explorer or the assistant has the focus, each direction returns to the active pane.
    const pane = isBesidePanes(document.activeElement) && target.getVisiblePane()
    if (pane) {
      store.requestPaneFocus(pane.paneId)
      return true
    }
    if (isWorkspaceCovered(store)) return false
    // If there are several panes, the key is used up even if there is no neighbour. Otherwise, the shell in the pane would
    // receive it.
    const root = target.getVisiblePane()?.tab.root ?? null
    return store.focusPaneInDirection(direction) || listPaneRects(root).length > 1
  }

  /**
   * Splits a pane. Beside a terminal, a new shell is opened, because the next command must not go to the program in the old one.
   */
  const split = (direction: SplitDirection) =>
    onPane((tabId, paneId) => {
      const isTerminal = isTerminalBinding(store.getPaneBinding(paneId))
      const place = isTerminal ? store.getPaneEnvLocation(tabId, paneId) : null
      const project = place && store.getProjectById(place.projectId)
      if (!project) return store.splitTabPane(tabId, paneId, direction)
      const binding = store.createFreshProjectShellBinding(project, place.rootPath)
      store.dropScriptOnTab(tabId, paneId, direction === 'horizontal' ? 'right' : 'bottom', binding)
    })

  return {
    splitPaneRight: split('horizontal'),
    splitPaneDown: split('vertical'),
    togglePaneFullscreen: onPane(store.togglePaneFullscreen),
    movePaneToNewWorkspace: onPane((tabId, paneId) => store.movePaneToNewTab(tabId, paneId)),
    moveOutOfStackRight: outOfStack('right'),
    moveOutOfStackDown: outOfStack('bottom'),
    closeCurrentPane() {
      const pane = target.getVisiblePane()
      return !!pane && handledAction(store, () => store.closeTabPane(pane.tab.id, pane.paneId))()
    },
    renameCurrentPane: forwardTo(() => {
      const paneId = target.getVisiblePane()?.paneId
      const [named, terminal] = [usePaneRenameHandles().get(paneId), useTerminalPaneHandles().get(paneId)]
      return (named || terminal) && (() => named?.rename() || !!terminal?.edit())
    }),
    focusPaneLeft: focusPane('left'),
    focusPaneRight: focusPane('right'),
    focusPaneUp: focusPane('up'),
    focusPaneDown: focusPane('down'),
    // The threads in a pane have tabs like a stack of panes, so the same shortcuts switch between them.
    switchStackTabLeft: amongPanes(() => store.switchStackTab('left') || store.cycleAiThreadTab('previous')),
    switchStackTabRight: amongPanes(() => store.switchStackTab('right') || store.cycleAiThreadTab('next')),
    nextAiThreadTab: amongPanes(() => store.cycleAiThreadTab('next')),
    previousAiThreadTab: amongPanes(() => store.cycleAiThreadTab('previous')),
  }
}

export const createExecutionShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  // If the assistant has the focus, the shortcut isn't meant for a script in a pane.
  const onScript = (action: 'run' | 'restart' | 'stop', act: (paneId: string) => Promise<void>) => () =>
    !isAiRailThreadFocused() &&
    target.withPaneScriptAction(action, paneId => handledAction(store, () => act(paneId))())
  return {
    runCurrentPane: onScript('run', store.runScript),
    // If the script has ended, it is run again. If nothing happened, its old output would look like the new one.
    restartCurrentPane: () =>
      onScript('restart', store.restartScript)() || onScript('run', store.runScript)(),
    stopCurrentPane: () =>
      onScript('stop', store.stopScript)() ||
      (!isAiRailThreadFocused() &&
        target.withActivePane(paneId => !!useTerminalPaneHandles().get(paneId)?.stopCommand())),
    runAllInActiveTab: workspaceAction(store, store.runAllInActiveTab),
    restartAllInActiveTab: workspaceAction(store, store.restartAllInActiveTab),
    stopAllInActiveTab: workspaceAction(store, store.stopAllInActiveTab),
  }
}
