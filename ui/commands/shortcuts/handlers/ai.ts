import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { nextTick } from 'vue'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { usedThreadPanes } from '@/store/ai/used-threads.ts'
import { attempt } from '@/store/app/attempt.ts'
import { useExplorerPaneLayout } from '@/store/explorer/explorer-pane-layout.ts'
import { openTaskDraftFromContext } from '@/store/tasks/task-from-selection.ts'
import { useContextProviders } from '@/store/workspace/routing/context-providers.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import {
  AI_RAIL_KEY,
  aiPaneShortcutActions,
  findRequestInSight,
  isAiRailThreadFocused,
  isSeenAsking,
  useAiPaneRegistry,
} from '../ai-pane-handles.ts'
import { forwardTo } from '../command-offer.ts'
import { forgetOrigin, goBack, isOnRequest, noteOrigin, openRequest } from '../way-to-request.ts'
import { areShortcutsBlockedByModal } from '../modal-tracker.ts'
import { handledActionOutsideModal, handledAction, type ShortcutHandlerGroup } from './types.ts'

const NO_REQUEST = 'no-request'

/** Creates the handlers for AI threads. They act on the thread with the focus, or on that of the active pane. */
export const createAiPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const findController = () =>
    useAiPaneRegistry().get(isAiRailThreadFocused() ? AI_RAIL_KEY : target.getVisiblePane()?.paneId)
  const withSelection = (act: (context: PaneContext) => unknown) => () =>
    target.withActivePane(paneId => {
      const context = useContextProviders().getActive(paneId)?.capture()
      if (context) act(context)
      return !!context
    })
  /** Lists the requests of all agents that wait for an answer. Visible ones come first, then the oldest. */
  const listWaiting = () =>
    Object.values(store.state.aiThreadSummaries)
      .filter(threadNeedsInput)
      .flatMap(({ pending, threadId: id }) =>
        pending.filter(({ kind }) => kind !== 'nextStep').map(({ createdAtMs: at }) => ({ at, id })),
      )
      .toSorted((a, b) => Number(isSeenAsking(b.id)) - Number(isSeenAsking(a.id)) || a.at - b.at)
  /**
   * Moves the focus to a request that waits for an answer, first to one of this thread. If a request has the focus already,
   * returns to where the focus was before.
   */
  function goToRequest(): boolean {
    if (isOnRequest(document.activeElement))
      return goBack(store) || (findController()?.focusAiPrompt() ?? false)
    noteOrigin(target.getVisiblePane()?.paneId)
    if (findController()?.focusAiPendingInput()) return true
    const [first] = listWaiting()
    const request = first && findRequestInSight(first.id)
    if (request) request.focus({ preventScroll: true })
    else if (first) void attempt(store.state, openRequest(store, first.id, 'rail'))
    else {
      forgetOrigin()
      useToastQueue().add({ id: NO_REQUEST, title: 'No agent asks you anything' })
    }
    return true
  }
  /** Moves the focus to the prompt of the thread that was used last. A thread in the active tab is preferred. */
  function goToPrompt(): boolean {
    const { activeTabId, paneOverlays, tabs } = store.state
    const threadsOf = ({ root }: WorkspaceTab) =>
      listLayoutPanes(root).flatMap(({ binding, id }) => (binding?.kind === 'ai' ? [id] : []))
    const threadsHere = tabs.filter(({ id }) => id === activeTabId).flatMap(threadsOf)
    const threads = threadsHere.length ? threadsHere : tabs.flatMap(threadsOf)
    const paneId = usedThreadPanes.find(id => threads.includes(id)) ?? threads[0]
    const tab = tabs.find(({ root }) => paneId && findLeaf(root, paneId))
    if (!tab || !paneId) {
      useAiPaneRegistry().get(AI_RAIL_KEY)?.focusAiPrompt()
      if (isAiRailThreadFocused()) return true
      // Without this message, the person might type a prompt that no agent gets.
      useToastQueue().add({ id: NO_REQUEST, title: 'No agent is open' })
      return true
    }
    // `keepKeyboard`, because the pane would otherwise focus a question that waits for an answer, and not the prompt.
    store.focusPane(tab.id, paneId, { keepKeyboard: true })
    for (const over of paneOverlays.filter(({ hostPaneId }) => hostPaneId === paneId))
      store.dismissPaneOverlay(over.tab.id, true)
    // The prompt of a hidden tab can only be focused after the tab is rendered. A pane that was never shown focuses its prompt
    // itself.
    void nextTick(() => useAiPaneRegistry().get(paneId)?.focusAiPrompt() || store.requestPaneFocus(paneId))
    return true
  }
  return {
    ...Object.fromEntries(
      aiPaneShortcutActions.map(command => [command, forwardTo(() => findController()?.[command])]),
    ),
    focusAiPrompt: () => findController()?.focusAiPrompt() || goToPrompt(),
    focusAiPendingInput: () => !areShortcutsBlockedByModal() && goToRequest(),
    newAiThreadInActivePane() {
      const pane = target.getVisiblePane()
      if (!pane || target.getActiveBinding()?.kind !== 'ai')
        return store.state.data.projects.length > 0 && handledAction(store, store.newAiPaneInActiveTab)()
      const { paneId, tab } = pane
      return handledAction(store, () => store.addAiThreadTab(tab.id, paneId))()
    },
    newAiThreadInPlace() {
      const pane = target.getVisiblePane()
      const binding = target.getActiveBinding()
      if (!pane || binding?.kind !== 'ai' || isAiRailThreadFocused()) return false
      const session = store.state.aiSessions[aiThreadSessionKey(binding.threadId ?? pane.paneId)]
      if (session && isSessionBusy(session)) return false
      const { paneId, tab } = pane
      return handledAction(store, () => store.newAiThreadInPane(tab.id, paneId))()
    },
    createTaskFromSelection: () =>
      target.withActivePane(paneId => {
        const context = useContextProviders().getActive(paneId)?.capture()
        return !!context && openTaskDraftFromContext(store, context)
      }),
    sendSelectionToAiPrompt: withSelection(context => useContextRouting().routeContext(context)),
    openSelectionSinkPicker: withSelection(context => useContextRouting().openSinkPicker(context)),
  }
}

export const createAiRailShortcutHandlers: ShortcutHandlerGroup = store => ({
  openAppAiPrompt: handledActionOutsideModal(() => {
    store.toggleRailView('ai')
    store.railComposerFocusPending.value = store.isRailViewShown('ai')
  }),
  aiRailNewThread: handledActionOutsideModal(() => store.startRailThread()),
  aiRailThreadList() {
    const isListShown = store.isRailViewShown('ai') && store.state.aiRail.view === 'list'
    const isInSight = !!store.pinnedRailShown.value || !useExplorerPaneLayout().explorerCollapsed.value
    if (areShortcutsBlockedByModal() || (isListShown && isInSight)) return false
    store.showRailList()
    return true
  },
  aiRailOpenInPane() {
    if (areShortcutsBlockedByModal()) return false
    const { threadId, view } = store.state.aiRail
    if (view !== 'thread' || !threadId || !store.getAiThreadSummary(threadId)) return false
    return handledAction(store, () => store.openRailThreadInPane(threadId))()
  },
})
