// Functions and state that a thread's view provides to its transcript and its side panel.
import { inject, type InjectionKey, provide } from 'vue'
import type { AiBackgroundTasks } from './useAiBackgroundTasks.ts'
import type { AiRunTree } from './useAiRunTree.ts'
import type { AiSubagentPanel } from './useAiSubagentPanel.ts'
import type { MessageReactions } from './useMessageReactions.ts'

export interface AiPaneInteractions {
  selection: AiSubagentPanel
  subagents: AiRunTree
  backgroundTasks: AiBackgroundTasks
  reactions: MessageReactions
  visible: () => boolean
  /** Shows a pending request. Returns false if there is none with the id. */
  focusRequest: (requestId: string) => boolean
  focusPendingInput: () => boolean
  awaitsPermission: (toolCallId: string) => boolean
  /**
   * Moves the text of an editor in the transcript into the prompt after that editor was closed. Returns false if that isn't
   * possible.
   */
  writeOnInPrompt: (text: string) => boolean
}
const KEY: InjectionKey<AiPaneInteractions> = Symbol('ai-pane-interactions')

export function provideAiPaneInteractions(interactions: AiPaneInteractions): void {
  provide(KEY, interactions)
}
/** Null for a transcript outside a thread view. */
export function useAiPaneInteractions(): AiPaneInteractions | null {
  return inject(KEY, null)
}
