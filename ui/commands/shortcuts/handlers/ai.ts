import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { nextTick } from 'vue'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { startedThreadTitle } from '@/model/ai/threads/thread-entries.ts'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { isWriting } from '@/platform/hand.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { openThreadInSurface } from '@/store/ai/open-thread.ts'
import { usedThreadPanes } from '@/store/ai/used-threads.ts'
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
import {
  dropNextAnswer,
  ignoreAnswersOnTheWay,
  ignoreAnswersUntilRead,
  mayDoubtAnswer,
  takeRefusal,
} from '../answer-too-soon.ts'
import { forwardTo } from '../command-offer.ts'
import { areWordsStray } from '../stray-words.ts'
import {
  beginRound,
  findThreadAnswered,
  findThreadInUse,
  focusComingRequest,
  focusOpenedRequest,
  isOnRound,
  isPassedRequest,
  noteWayBack,
  staysAtRequest,
  takeWayBack,
} from '../way-to-request.ts'
import { areShortcutsBlockedByModal } from '../modal-tracker.ts'
import { isEditableElement } from '../scope-resolution.ts'
import { formatShortcutLabel, useShortcutBindings } from '../shortcut-labels.ts'
import { handledActionOutsideModal, openingAction, type ShortcutHandlerGroup } from './types.ts'

const NO_REQUEST = 'no-request'
const OFFER = 'request-elsewhere'
const THREAD = '[data-thread-id]'
/** By then an agent has asked for its first step, or its person has turned to something else. */
const SENDING_MS = 5000
/** A key that is pressed sooner after an agent has asked isn't pressed for that. */
const NOTICING_MS = 400
const focusRequestOf = async (store: Parameters<ShortcutHandlerGroup>[0], threadId: string) =>
  focusOpenedRequest(store, threadId, await openThreadInSurface(store, threadId, 'rail'))

/** What the thread that has the keyboard can do, or else that of the active pane, and what is selected in any pane. */
export const createAiPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const findController = () =>
    useAiPaneRegistry().get(isAiRailThreadFocused() ? AI_RAIL_KEY : target.getVisiblePane()?.paneId)
  const withSelection = (act: (context: PaneContext) => unknown) => () =>
    target.withActivePane(paneId => {
      const context = useContextProviders().getActive(paneId)?.capture()
      if (context) act(context)
      return !!context
    })
  function noteOrigin(): void {
    const from = target.getVisiblePane()
    if (from) noteWayBack(store, { tabId: from.tab.id, paneId: from.paneId })
  }
  const lead = (threadId: string) => {
    noteOrigin()
    return focusRequestOf(store, threadId)
  }
  /** Of all agents that ask, the one first that has waited longest. */
  const listWaiting = () =>
    Object.values(store.state.aiThreadSummaries)
      .filter(threadNeedsInput)
      .flatMap(({ pending, threadId: id }) =>
        pending.filter(({ kind }) => kind !== 'nextStep').map(({ createdAtMs: at }) => ({ at, id })),
      )
      .toSorted((a, b) => a.at - b.at)
  /** The next one in sight, or else back to where the person was. Out of sight it leads only who wants that. */
  function goToWaitingThread(): boolean {
    if (areShortcutsBlockedByModal()) return false
    const here = findThreadInUse()
    const waiting = listWaiting().filter(({ id }) => id !== here)
    const next = waiting.find(({ at, id }) => isSeenAsking(id) && !isPassedRequest(id, at))
    if (next) return openingAction(store, () => ignoreAnswersOnTheWay(() => lead(next.id)))()
    const hidden = waiting.find(({ at, id }) => !isSeenAsking(id) && !isPassedRequest(id, at))
    if (hidden && isOnRound()) return goOutOfSight(hidden.id)()
    const isBack = takeWayBack(store)
    // Who is back where they were would believe that nobody waits.
    if (hidden) offer(hidden.id)
    else if (!isBack && !findThreadAnswered()) void tellNone(here)
    return true
  }
  /** Unless the agent to whom they talk is just about to ask. */
  async function tellNone(here = ''): Promise<void> {
    const coming = focusComingRequest()
    dropNextAnswer(coming)
    const session = store.state.aiSessions[aiThreadSessionKey(here)]
    if (session && isSessionBusy(session) && ((await coming) || isWriting())) return
    useToastQueue().add({ id: NO_REQUEST, title: 'No agent asks you anything' })
  }
  const goOutOfSight = (threadId: string) =>
    openingAction(store, () =>
      ignoreAnswersOnTheWay(() => {
        const way = lead(threadId)
        beginRound()
        return way
      }),
    )
  function goToSeen(request: HTMLElement): void {
    noteOrigin()
    request.focus({ preventScroll: true })
  }
  /** They may have gone there themselves since they were told of it. */
  function goWhereItAsks(threadId: string): void {
    const request = findRequestInSight(threadId)
    if (request) goToSeen(request)
    else goOutOfSight(threadId)()
  }
  /** Says which agent waits. While that stands there, the key goes to it. */
  function offer(threadId: string, title = 'An agent waits elsewhere'): true {
    const coming = focusComingRequest()
    dropNextAnswer(coming)
    void coming.then(isHere => isHere && endOffer())
    const go = () => goWhereItAsks(threadId)
    offered = go
    const thread = startedThreadTitle(store.state.aiThreadSummaries[threadId])
    const keys = formatShortcutLabel(useShortcutBindings().value.focusAiPendingInput)
    useToastQueue().add({
      id: OFFER,
      title,
      description: [thread && `In “${thread}”.`, keys && `Press ${keys} again to go there.`]
        .filter(Boolean)
        .join(' '),
      icon: 'i-lucide-message-circle-question-mark',
      actions: [{ label: 'Open', color: 'neutral', variant: 'outline', onClick: go }],
    })
    return true
  }
  let offered = () => {}
  function endOffer(): boolean {
    const { remove, toasts } = useToastQueue()
    const isShown = toasts.value.some(({ id, open }) => id === OFFER && open)
    if (isShown) remove(OFFER)
    return isShown
  }
  /** Whether they have just sent something, later than that was asked, and write on there: they mean what comes of it. */
  function isOlderThanSent(threadId: string): boolean {
    const here = isEditableElement(document.activeElement) ? findThreadInUse() : null
    const session = here && store.state.aiSessions[aiThreadSessionKey(here)]
    if (!session || !isSessionBusy(session)) return false
    const { queueKind, submittedAtMs: sentAt = 0 } =
      session.turns.findLast(({ role }) => role === 'user') ?? {}
    const pending = store.state.aiThreadSummaries[threadId]?.pending ?? []
    const isFresh = !queueKind && Date.now() - sentAt < SENDING_MS
    return isFresh && pending.some(({ createdAtMs }) => createdAtMs < sentAt)
  }
  function tellCovered(): boolean {
    dropNextAnswer()
    const keys = formatShortcutLabel(useShortcutBindings().value.focusAiPendingInput)
    useToastQueue().add({
      id: NO_REQUEST,
      title: 'Agents wait until this is closed',
      description: `${keys} leads to none of them from here.`,
    })
    return true
  }
  /** To the thread that was in use last: in the tab that is shown, or else in another one. */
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
      // What is typed next would be an order to nobody.
      useToastQueue().add({ id: NO_REQUEST, title: 'No agent is open' })
      return true
    }
    // What its agent asks would have the keyboard otherwise.
    store.focusPane(tab.id, paneId, { keepKeyboard: true })
    for (const over of paneOverlays.filter(({ hostPaneId }) => hostPaneId === paneId))
      store.dismissPaneOverlay(over.tab.id, true)
    // A tab that was hidden stands a moment later; one that was never shown has no prompt yet.
    void nextTick(() => useAiPaneRegistry().get(paneId)?.focusAiPrompt() || store.requestPaneFocus(paneId))
    return true
  }
  return {
    ...Object.fromEntries(
      aiPaneShortcutActions.map(command => [command, forwardTo(() => findController()?.[command])]),
    ),
    focusAiPrompt: () => findController()?.focusAiPrompt() || goToPrompt(),
    focusAiPendingInput() {
      if (areWordsStray() && takeWayBack(store)) return true
      const isStillMeant = takeRefusal() && findThreadAnswered()
      if (staysAtRequest() || isStillMeant) return true
      const isInThread = !!document.activeElement?.closest('[data-ai-thread-surface]')
      if (areShortcutsBlockedByModal() && !isInThread) return tellCovered()
      const isOffered = endOffer()
      // Pressed once more it leads on.
      if (findThreadAnswered() && !isOffered) return goToWaitingThread()
      // They may mean another one than that to which the key leads now.
      if (isOffered || mayDoubtAnswer()) ignoreAnswersUntilRead()
      if (!findThreadAnswered() && findController()?.focusAiPendingInput()) return true
      if (isOffered) {
        offered()
        return true
      }
      const first = listWaiting().find(({ id }) => isSeenAsking(id))
      const request = findRequestInSight(first?.id)
      if (!request) return goToWaitingThread()
      const threadId = request.closest<HTMLElement>(THREAD)?.dataset.threadId ?? ''
      if (isOlderThanSent(threadId)) return offer(threadId, 'Another agent waits')
      if (first && Date.now() - first.at < NOTICING_MS) ignoreAnswersUntilRead()
      goToSeen(request)
      return true
    },
    newAiThreadInActivePane() {
      const pane = target.getVisiblePane()
      if (!pane || target.getActiveBinding()?.kind !== 'ai')
        return store.state.data.projects.length > 0 && openingAction(store, store.newAiPaneInActiveTab)()
      const { paneId, tab } = pane
      return openingAction(store, () => store.addAiThreadTab(tab.id, paneId))()
    },
    newAiThreadInPlace() {
      const pane = target.getVisiblePane()
      const binding = target.getActiveBinding()
      if (!pane || binding?.kind !== 'ai' || isAiRailThreadFocused()) return false
      const session = store.state.aiSessions[aiThreadSessionKey(binding.threadId ?? pane.paneId)]
      if (session && isSessionBusy(session)) return false
      const { paneId, tab } = pane
      return openingAction(store, () => store.newAiThreadInPane(tab.id, paneId))()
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

/** The assistant beside the explorer. */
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
    return openingAction(store, () => store.openRailThreadInPane(threadId))()
  },
})
