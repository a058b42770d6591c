// What the thread view offers to the transcript and the side panel within it.
import { inject, type InjectionKey, provide } from 'vue'
import type { AiBackgroundTasks } from './useAiBackgroundTasks.ts'
import type { AiRunTree } from './useAiRunTree.ts'
import type { AiSubagentPanel } from './useAiSubagentPanel.ts'
import type { MessageReactions } from './useMessageReactions.ts'

export interface AiPaneInteractions {
  /** What the side panel shows. */
  selection: AiSubagentPanel
  subagents: AiRunTree
  backgroundTasks: AiBackgroundTasks
  reactions: MessageReactions
  /** False while the thread view is hidden. */
  visible: () => boolean
  /** Leads to a pending request; false when none has the id. */
  focusRequest: (requestId: string) => boolean
  focusPendingInput: () => boolean
  /** Whether the agent may begin with a call only once the person has allowed it. */
  awaitsLeave: (toolCallId: string) => boolean
  /** For what somebody was writing in a place that has gone: they go on with it in the prompt. False when that can't be. */
  writeOnInPrompt: (text: string) => boolean
}
const KEY: InjectionKey<AiPaneInteractions> = Symbol('ai-pane-interactions')

export function provideAiPaneInteractions(interactions: AiPaneInteractions): void {
  provide(KEY, interactions)
}
/** Null where a transcript stands by itself. */
export function useAiPaneInteractions(): AiPaneInteractions | null {
  return inject(KEY, null)
}
