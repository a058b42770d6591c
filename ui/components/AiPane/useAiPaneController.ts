/*
 * Builds the commands that a thread's view answers to and registers them for its pane or for the
 * rail. Most are made by `actOn` from two functions, one that finds what to act on and one that
 * acts on it, often with a text that says why there is nothing to do. The session key, messages
 * and settings come in as getters, so the commands, which are built once, can read the current
 * values. The controller also notes when its pane comes into use.
 */
import { watch } from 'vue'
import {
  AI_RAIL_KEY,
  type AiPaneController,
  useAiPaneRegistry,
} from '@/commands/shortcuts/ai-pane-handles.ts'
import { actOn } from '@/commands/shortcuts/command-offer.ts'
import {
  lastCopyableAssistantMessage,
  lastRevertableChangeMessage,
} from '@/model/ai/transcript/message-pickers.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { noteThreadUse } from '@/store/ai/used-threads.ts'
import { startedThreadTitle } from '@/model/ai/threads/thread-entries.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { copyText } from '@/platform/clipboard.ts'
import { clearConversation } from '@/store/ai/prompts/clear-conversation.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { AiPaneInteractions } from './Context/ai-pane-interactions.ts'
import type { SessionSettingCycles } from './Settings/useSessionSettingCycles.ts'
import { useAiThreadMenuItems } from './Threads/useAiThreadMenuItems.ts'
import type { TurnToc } from './Transcript/useTurnToc.ts'

export function useAiPaneController(options: {
  sessionKey: () => string
  /** Empty in the assistant's rail, which isn't a pane. */
  paneId: string
  /** Closes the thread's tab in this pane. Returns false if it is the only one. */
  closeTab: () => boolean
  messages: () => readonly UiMessage[]
  interactions: AiPaneInteractions
  toc: TurnToc
  /** Returns false if the end of the thread is visible already. */
  jumpToLatest: () => boolean
  focusPrompt: () => boolean
  acceptNextStep: () => boolean
  /** Null in threads that have no composer. */
  settings: () => (SessionSettingCycles & { cycleMode: () => boolean }) | null
  /** Null unless the last turn failed. */
  retry: () => (() => void) | null
  revertTurnFiles: (turnId: string) => void
  runPaneAction: (failureTitle: string, work: Promise<unknown>) => void
}): void {
  const { runPaneAction, interactions, messages, paneId, sessionKey, toc } = options
  const { selection, subagents } = interactions
  const store = useVelmora()
  const menu = useAiThreadMenuItems(() => {})
  // A session key without a thread id gives an empty string, so that the store is always asked
  // with a string.
  const threadId = () => threadIdOfSessionKey(sessionKey()) ?? ''

  // Moves from the active turn without wrapping: with three turns, a step forward from index 1
  // gives `entries[2]`, and one more gives undefined, so there is nothing to jump to. If no entry
  // is active, a step forward takes the first turn and a step back the last.
  const goToTurn = (step: 1 | -1) =>
    actOn(
      () => {
        const entries = toc.entries.value
        const index = entries.findIndex(({ turnId }) => turnId === toc.activeTurnId.value)
        return index < 0 ? entries.at(step > 0 ? 0 : -1) : entries[index + step]
      },
      ({ turnId }) => toc.jumpToTurn(turnId),
      { obstacle: 'There is none' },
    )
  // Unlike the turns, this list wraps around. With three entries, a step forward from index 2
  // gives 3 % 3 = 0, and a step back from index 0 gives -1, which `at` reads as the last entry. In
  // an empty list the index is NaN, which `at` treats as 0, so the result is undefined.
  const goToSubagent = (step: 1 | -1) =>
    actOn(
      () => {
        if (!selection.hasPanelContent.value) return null
        const entries = selection.navigation.value
        // Tasks and subagents share one list, and a selected task takes precedence as the starting
        // point.
        const current = selection.selectedTask.value ?? selection.selected.value
        const from = entries.findIndex(({ id }) => id === current)
        return entries.at((from + step) % entries.length)
      },
      next => {
        // The two kinds are selected by different functions, so the entry has to tell which one it
        // is.
        if (next.task) selection.selectTask(next.id)
        else selection.select(next.id)
        selection.setSidePaneOpen(true)
      },
    )
  // Returns the selected subagent only if it is running and can be cancelled. Otherwise null
  // leaves the stop command without a subject.
  const findRunningSubagent = () => {
    const id = selection.selected.value
    const entry = subagents.entries.value.find(({ sessionId }) => sessionId === id)
    return entry?.canCancel && entry.state?.kind === 'running' ? entry : null
  }

  const handle: AiPaneController = {
    acceptAiNextStep: options.acceptNextStep,
    clearAiConversation: actOn(
      () => store.state.aiSessions[sessionKey()]?.turns.length,
      () => void clearConversation(store, sessionKey()),
      { obstacle: 'Nothing was said yet' },
    ),
    closeAiThreadTab: options.closeTab,
    copyLastAiResponse: actOn(
      () => lastCopyableAssistantMessage(messages())?.metadata.copyText,
      text => void copyText(text),
      { obstacle: 'There is no response yet' },
    ),
    cycleAiMode() {
      // While a list of suggestions is open, this shortcut belongs to that list.
      const isSuggesting = document.activeElement?.closest('[data-ai-prompt-suggestion-open]')
      // False means that the mode wasn't changed here, be it because suggestions are open or
      // because the thread has no composer.
      return !isSuggesting && (options.settings()?.cycleMode() ?? false)
    },
    // The settings are asked for at each call, as they are null in threads without a composer. The
    // command then returns false.
    cycleAiReasoningEffort: () => options.settings()?.cycleReasoningEffort() ?? false,
    cycleAiSpeed: () => options.settings()?.cycleSpeed() ?? false,
    focusAiPendingInput: interactions.focusPendingInput,
    focusAiPrompt: options.focusPrompt,
    jumpToLatestAiOutput: options.jumpToLatest,
    markAiThreadRead: actOn(
      () => store.isAiThreadUnread(threadId()),
      () => store.markAiThreadsRead([threadId()]),
      { obstacle: 'It is read already' },
    ),
    nextAiSubagent: goToSubagent(1),
    nextAiTurn: goToTurn(1),
    previousAiSubagent: goToSubagent(-1),
    previousAiTurn: goToTurn(-1),
    renameAiThread: actOn(
      () => startedThreadTitle(store.getAiThreadSummary(threadId())),
      title => menu.rename(threadId(), title),
      { obstacle: 'It has no name yet' },
    ),
    retryAiTurn: actOn(options.retry, retry => retry(), { obstacle: 'Nothing failed' }),
    revertAiLastTurnFiles: actOn(
      () => lastRevertableChangeMessage(messages())?.metadata.turnId,
      options.revertTurnFiles,
      { obstacle: 'It changed no files' },
    ),
    stopSelectedAiSubagent: actOn(findRunningSubagent, ({ sessionId }) =>
      runPaneAction('Could not stop subagent', subagents.stop(sessionId)),
    ),
    toggleAiExtendedContext: () => options.settings()?.toggleExtendedContext() ?? false,
    toggleAiSubagentPane: actOn(
      () => selection.hasPanelContent.value,
      () => selection.toggleThreadPanel(),
    ),
  }
  // The rail passes an empty id, so `||` is needed here: `??` would register it under the empty
  // string.
  useAiPaneRegistry().register(paneId || AI_RAIL_KEY, handle)
  // Runs when the pane becomes the focused one of the active tab, and also at once if it is that
  // already. The rail is left out, as its empty id makes the condition false.
  watch(
    () => !!paneId && store.state.focusedPaneByTab[store.state.activeTabId ?? ''] === paneId,
    isInUse => isInUse && noteThreadUse(paneId),
    { immediate: true },
  )
}
