/*
 * Registers handlers under the pane's id, with which commands move between turns and subagents,
 * copy, retry, revert or stop. Messages, settings and the retry are read through getters at each
 * call, so one registration keeps up with them. The handlers written out here report by a boolean
 * whether there was something to act on; copying and stopping go to attempt() and are not awaited.
 */
import { aiPaneHandles } from '@/commands/shortcuts/ai-pane-handles.ts'
import { lastCopyableAssistantMessage, lastRevertableChangeMessage } from '@/model/ai/message-pickers.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { writeClipboardText } from '@/platform/clipboard.ts'
import type { AiPaneInteractions } from './ai-pane-interactions.ts'
import type { SessionSettingCycles } from './Settings/useSessionSettingCycles.ts'
import type { TurnToc } from './useTurnToc.ts'

/** Lets commands act on the thread of a pane. */
export function useThreadCommands(options: {
  paneId: string
  messages: () => readonly UiMessage[]
  interactions: AiPaneInteractions
  toc: TurnToc
  jumpToLatest: () => void
  focusPrompt: () => boolean
  acceptNextStep: () => boolean
  /** None while no prompt is there. */
  settings: () => SessionSettingCycles | null
  /** Null while nothing failed. */
  retry: () => (() => void) | null
  revertTurnFiles: (turnId: string) => void
  attempt: (failureTitle: string, work: Promise<unknown>) => void
}): void {
  const { attempt, interactions, messages, paneId, toc } = options
  const { selection, subagents } = interactions
  if (!paneId) return

  function goToTurn(step: 1 | -1): boolean {
    const entries = toc.entries.value
    const index = entries.findIndex(({ turnId }) => turnId === toc.activeTurnId.value)
    // There is no wrapping: past either end no entry is found. Without an active turn the index is
    // -1, so step 1 reaches the first entry, while step -1 reads entries[-2] and does nothing.
    const next = entries[index + step]
    if (next) toc.jumpToTurn(next.turnId)
    return !!next
  }
  function goToSubagent(step: 1 | -1): boolean {
    if (!selection.hasPanelContent.value) return false
    const entries = selection.navigation.value
    // Tasks and subagents share one list, so one of them has to be the starting point: a selected
    // task goes before a selected subagent.
    const current = selection.selectedTask.value ?? selection.selected.value
    const next = entries[entries.findIndex(({ id }) => id === current) + step]
    if (!next) return false
    if (next.task) selection.selectTask(next.id)
    else selection.select(next.id)
    selection.setSidePaneOpen(true)
    return true
  }

  aiPaneHandles.register(paneId, {
    acceptAiNextStep: options.acceptNextStep,
    copyLastAiResponse() {
      const text = lastCopyableAssistantMessage(messages())?.metadata.copyText
      if (text) attempt('Could not copy', writeClipboardText(text))
      // True means that there was text, not that the clipboard took it.
      return !!text
    },
    // Null settings give false rather than undefined, so the answer stays a boolean.
    cycleAiReasoningEffort: () => options.settings()?.cycleReasoningEffort() ?? false,
    cycleAiSpeed: () => options.settings()?.cycleSpeed() ?? false,
    focusAiPendingInput: interactions.focusPendingInput,
    focusAiPrompt: options.focusPrompt,
    jumpToLatestAiOutput() {
      options.jumpToLatest()
      return true
    },
    nextAiSubagent: () => goToSubagent(1),
    nextAiTurn: () => goToTurn(1),
    previousAiSubagent: () => goToSubagent(-1),
    previousAiTurn: () => goToTurn(-1),
    retryAiTurn() {
      // Asked for once, so that what is called and what is reported are the same.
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
      // An entry that is not running or cannot be cancelled is left alone, and the command reports
      // false.
      if (!entry?.canCancel || entry.state?.kind !== 'running') return false
      attempt('Could not stop subagent', subagents.stop(entry.sessionId))
      return true
    },
    toggleAiExtendedContext: () => options.settings()?.toggleExtendedContext() ?? false,
    toggleAiSubagentPane() {
      if (!selection.hasPanelContent.value) return false
      selection.toggleThreadPanel()
      return true
    },
  })
}
