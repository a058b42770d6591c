import type { AppState } from '@/model/app/app-state.ts'
import type { AiPaneAgent } from '@shared/workspace/pane-binding-factories.ts'
import type { StoreArea } from '../app/store-area.ts'
import { createPromptQueue, type PromptQueueOperations } from './prompt-queue.ts'

/** Threads with AI agents. */
export interface AiOperations extends PromptQueueOperations {
  /** The agent for a new pane. */
  getPreferredAiPaneAgent: () => Exclude<AiPaneAgent, string>
  /** No pane shows the thread any more; the agent works on. */
  detachAiSessionForClosedPane: (runtimeKey: string) => unknown
}

export function createAiArea(state: AppState): StoreArea<AiOperations> {
  return {
    operations: {
      ...createPromptQueue(state),
      getPreferredAiPaneAgent: () => ({
        provider: state.settings.defaultAiProvider,
        followsDefaultProvider: true,
      }),
      // The page holds nothing for a thread yet that a closed pane could let go.
      detachAiSessionForClosedPane: () => undefined,
    },
  }
}
