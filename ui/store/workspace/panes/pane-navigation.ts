import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import { listOverlayReturnChain } from '@/model/workspace/panes/pane-foreground.ts'
import { findTab, isGlanceTabId, isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { recordError } from '../../app/app-log.ts'
import type { ThreadOpener } from '../../ai/open-thread.ts'
import type { WorkspaceSlice } from '../workspace-slice.ts'
import { takePendingGlanceIntent, wasSidebarActivation } from './glance-intent.ts'
import {
  type createNewPaneCommands,
  type NewPaneCommands,
  newPaneBindings,
  type NewPaneKind,
} from './new-pane-commands.ts'
import type { OpenPane } from './open-pane-request.ts'
import { getCurrentPaneActivation } from './pane-activation.ts'
import { createPaneKindHooks, hooksOf } from './pane-kind-hooks.ts'
import { createPaneOpeners } from './pane-openers.ts'

type Operations = WorkspaceSlice & ThreadOpener
type Others = Parameters<typeof createPaneKindHooks>[0] &
  Parameters<typeof createPaneOpeners>[2] &
  Parameters<typeof createNewPaneCommands>[2]

/**
 * Wraps all functions that open panes. If the click asks for a glance, which is a pane for a quick look above the workspace, that
 * is opened instead.
 */
export function createPaneNavigation(inner: Operations & Others, state: AppState): Partial<Operations> {
  const kinds = createPaneKindHooks(inner, error => recordError(state, 'workspace', error))
  /** After a click in the sidebar, closes the panes for a quick look, because they would cover what the click opens. */
  function leaveGlances(): void {
    if (state.glances.length && wasSidebarActivation()) inner.dismissAllGlances()
  }
  const openPane: OpenPane = async request => {
    const activation = request.activation ?? getCurrentPaneActivation()
    const intent = takePendingGlanceIntent()
    const { mode } = request.placement
    if (activation) {
      const opened = await inner.openPane({ ...request, activation })
      if (opened && activation.focus) inner.dismissAllGlances()
      return opened
    }
    // A pane that is opened in the background doesn't close the glances above the workspace.
    const isBehind = request.focus === false
    const isOrdinary = intent === 'default' && (mode === 'newTab' || isBehind)
    if (!intent || mode === 'paneTarget' || isOrdinary) {
      if (!isBehind) leaveGlances()
      return inner.openPane(request)
    }
    const { binding, callerThreadId, effects } = request
    const address = inner.openGlance(binding, { callerThreadId })
    const hooks = hooksOf(kinds, binding)
    const opening = { address, binding, request, via: 'glance' } as const
    hooks.afterOpen?.(opening)
    if (effects?.autoRunCommand !== 'never') hooks.afterCreateCommitted?.(opening)
    return { ...address, created: true, via: 'glance' }
  }

  /**
   * With `onlyByModifier`, only Alt opens a pane for a quick look. The setting for that doesn't apply, because the command
   * explicitly opens a new tab.
   */
  const newPane =
    (command: keyof NewPaneCommands & `new${string}Tab`, kind: NewPaneKind, onlyByModifier = false) =>
    async () => {
      const activation = getCurrentPaneActivation()
      const intent = takePendingGlanceIntent()
      if (!activation && (!intent || (onlyByModifier && intent === 'default'))) {
        leaveGlances()
        return inner[command]()
      }
      const place = inner.resolveWorkspaceOpenContext(inner.activeTab.value)
      if (!place.project && !activation) return inner[command]()
      const binding = newPaneBindings[kind](place, inner)
      if (!binding) return null
      if (activation) return openPane({ binding, activation, placement: { mode: 'newTab' } })
      return { ...inner.openGlance(binding), created: true, via: 'glance' as const }
    }
  const toWorkspace =
    <A extends unknown[], R>(go: (...args: A) => R) =>
    (...args: A): R => {
      leaveGlances()
      return go(...args)
    }
  const inLayout =
    <A extends unknown[]>(change: (tabId: string, ...rest: A) => void) =>
    (tabId: string, ...rest: A) => {
      if (!isTransientTabId(tabId)) change(tabId, ...rest)
    }

  const { addBindingToPaneTarget: _, ...openers } = createPaneOpeners(openPane, state, inner)
  return {
    ...openers,
    newTerminalInActiveTab: newPane('newTerminalInActiveTab', 'terminal'),
    newAiPaneInActiveTab: newPane('newAiPaneInActiveTab', 'ai'),
    newAiWorktreePaneInActiveTab: newPane('newAiWorktreePaneInActiveTab', 'aiWorktree'),
    newGitCommitPaneInActiveTab: newPane('newGitCommitPaneInActiveTab', 'gitCommit'),
    newGitCommitGraphPaneInActiveTab: newPane('newGitCommitGraphPaneInActiveTab', 'gitCommitGraph'),
    newAiPaneInDedicatedTab: newPane('newAiPaneInDedicatedTab', 'ai', true),
    newAiWorktreePaneInDedicatedTab: newPane('newAiWorktreePaneInDedicatedTab', 'aiWorktree', true),
    async openAiThreadFromHistory(entry) {
      const activation = getCurrentPaneActivation()
      const intent = takePendingGlanceIntent()
      if (activation || !intent || findAiPaneForThread(state.tabs, entry.id)) {
        // If a middle click opens the thread in a background tab, the glances above the workspace stay.
        if (!activation) leaveGlances()
        return inner.openAiThreadFromHistory(entry)
      }
      const { id, provider, cwd, label, projectRootPath } = entry
      const binding = createAiBinding(provider, cwd, label, id, { projectRootPath })
      return inner.openGlance(binding, { callerThreadId: id })
    },
    activateTab(tabId, options) {
      // If a pane above another one is activated, such as a task above its board, the tab below becomes active.
      const { tabId: below } = listOverlayReturnChain(state, { tabId, paneId: '' }).at(-1)!
      if (isGlanceTabId(below)) inner.returnToGlance(below)
      else if (!isTransientTabId(below)) leaveGlances()
      inner.activateTab(tabId, options)
    },
    focusPane(tabId, paneId, options) {
      if (!isTransientTabId(tabId)) leaveGlances()
      inner.focusPane(tabId, paneId, options)
    },
    openDashboard: toWorkspace(inner.openDashboard),
    newWorkspace: toWorkspace(inner.newWorkspace),
    reopenLastClosedWorkspace() {
      const before = inner.activePaneId.value
      inner.reopenLastClosedWorkspace()
      // If there was nothing to reopen, the glances above the workspace stay.
      if (inner.activePaneId.value !== before) leaveGlances()
    },
    cycleRecentTabs: toWorkspace(inner.cycleRecentTabs),
    navigateBack: toWorkspace(inner.navigateBack),
    navigateForward: toWorkspace(inner.navigateForward),
    closeTabPane(tabId, paneId, options) {
      if (isGlanceTabId(tabId)) return inner.dismissGlance(tabId)
      // Closing the last pane of a tab closes the tab, too, unless it is the only one.
      const root = findTab(state, tabId)?.root
      const isAlone = root?.kind === 'terminal' && root.id === paneId
      const others = inner.visibleTabs.value.filter(({ id }) => id !== tabId)
      if (isAlone && !options && others.length) return inner.closeTab(tabId)
      return inner.closeTabPane(tabId, paneId, options)
    },
    splitTabPane: inLayout(inner.splitTabPane),
    togglePaneFullscreen: inLayout(inner.togglePaneFullscreen),
    clearPaneScript: inLayout(inner.clearPaneScript),
    movePaneOnTab: inLayout(inner.movePaneOnTab),
    dropScriptOnTab: inLayout(inner.dropScriptOnTab),
  }
}
