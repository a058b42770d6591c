import { watch } from 'vue'
import {
  AI_RAIL_KEY,
  type AiPaneController,
  useAiPaneRegistry,
} from '@/commands/shortcuts/ai-pane-handles.ts'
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

/** Lets commands act on a thread, in a pane or beside them. */
export function useAiPaneController(options: {
  sessionKey: () => string
  /** Empty for the thread beside the panes. */
  paneId: string
  /** Closes the thread's tab, unless it is the only one. */
  closeTab: () => boolean
  messages: () => readonly UiMessage[]
  interactions: AiPaneInteractions
  toc: TurnToc
  /** False when the end is in sight already. */
  jumpToLatest: () => boolean
  focusPrompt: () => boolean
  acceptNextStep: () => boolean
  /** None while no prompt is there. */
  settings: () => (SessionSettingCycles & { cycleMode: () => boolean }) | null
  /** Null while nothing failed. */
  retry: () => (() => void) | null
  revertTurnFiles: (turnId: string) => void
  runPaneAction: (failureTitle: string, work: Promise<unknown>) => void
}): void {
  const { runPaneAction, interactions, messages, paneId, sessionKey, toc } = options
  const { selection, subagents } = interactions
  const store = useVelmora()
  const menu = useAiThreadMenuItems(() => {})
  const threadId = () => threadIdOfSessionKey(sessionKey()) ?? ''

  function goToTurn(step: 1 | -1): boolean {
    const entries = toc.entries.value
    const index = entries.findIndex(({ turnId }) => turnId === toc.activeTurnId.value)
    const next = index < 0 ? entries.at(step > 0 ? 0 : -1) : entries[index + step]
    if (next) toc.jumpToTurn(next.turnId)
    return !!next
  }
  function goToSubagent(step: 1 | -1): boolean {
    if (!selection.hasPanelContent.value) return false
    const entries = selection.navigation.value
    const current = selection.selectedTask.value ?? selection.selected.value
    const from = entries.findIndex(({ id }) => id === current)
    const next = entries.at((from + step) % entries.length)
    if (!next) return false
    if (next.task) selection.selectTask(next.id)
    else selection.select(next.id)
    selection.setSidePaneOpen(true)
    return true
  }

  const handle: AiPaneController = {
    acceptAiNextStep: options.acceptNextStep,
    clearAiConversation() {
      if (!store.state.aiSessions[sessionKey()]?.turns.length) return false
      void clearConversation(store, sessionKey())
      return true
    },
    closeAiThreadTab: options.closeTab,
    copyLastAiResponse() {
      const text = lastCopyableAssistantMessage(messages())?.metadata.copyText
      if (text) void copyText(text)
      return !!text
    },
    cycleAiMode() {
      // There the key belongs to the list.
      const isSuggesting = document.activeElement?.closest('[data-ai-prompt-suggestion-open]')
      return !isSuggesting && (options.settings()?.cycleMode() ?? false)
    },
    cycleAiReasoningEffort: () => options.settings()?.cycleReasoningEffort() ?? false,
    cycleAiSpeed: () => options.settings()?.cycleSpeed() ?? false,
    focusAiPendingInput: interactions.focusPendingInput,
    focusAiPrompt: options.focusPrompt,
    jumpToLatestAiOutput: options.jumpToLatest,
    markAiThreadRead() {
      const isUnread = store.isAiThreadUnread(threadId())
      if (isUnread) store.markAiThreadsRead([threadId()])
      return isUnread
    },
    nextAiSubagent: () => goToSubagent(1),
    nextAiTurn: () => goToTurn(1),
    previousAiSubagent: () => goToSubagent(-1),
    previousAiTurn: () => goToTurn(-1),
    renameAiThread() {
      const title = startedThreadTitle(store.getAiThreadSummary(threadId()))
      if (title) menu.rename(threadId(), title)
      return title !== undefined
    },
    retryAiTurn() {
      const retry = options.retry()
      retry?.()
      return !!retry
    },
    revertAiLastTurnFiles() {
      const turnId = lastRevertableChangeMessage(messages())?.metadata.turnId
      if (turnId) options.revertTurnFiles(turnId)
      return !!turnId
    },
    stopSelectedAiSubagent() {
      const id = selection.selected.value
      const entry = subagents.entries.value.find(({ sessionId }) => sessionId === id)
      if (!entry?.canCancel || entry.state?.kind !== 'running') return false
      runPaneAction('Could not stop subagent', subagents.stop(entry.sessionId))
      return true
    },
    toggleAiExtendedContext: () => options.settings()?.toggleExtendedContext() ?? false,
    toggleAiSubagentPane() {
      if (!selection.hasPanelContent.value) return false
      selection.toggleThreadPanel()
      return true
    },
  }
  useAiPaneRegistry().register(paneId || AI_RAIL_KEY, handle)
  watch(
    () => !!paneId && store.state.focusedPaneByTab[store.state.activeTabId ?? ''] === paneId,
    isInUse => isInUse && noteThreadUse(paneId),
    { immediate: true },
  )
}
