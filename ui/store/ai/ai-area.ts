import type { AppState } from '@/model/app/app-state.ts'
import type { AiPaneAgent } from '@shared/workspace/pane-binding-factories.ts'
import type { StoreArea } from '../app/store-area.ts'

/** Threads with AI agents. */
export interface AiOperations {
  /** The agent for a new pane. */
  getPreferredAiPaneAgent: () => Exclude<AiPaneAgent, string>
  /** No pane shows the thread any more; the agent works on. */
  detachAiSessionForClosedPane: (runtimeKey: string) => unknown
}

export function createAiArea({ settings }: AppState): StoreArea<AiOperations> {
  return {
    operations: {
      getPreferredAiPaneAgent: () => ({ provider: settings.defaultAiProvider, followsDefaultProvider: true }),
      // The page holds nothing for a thread yet that a closed pane could let go.
      detachAiSessionForClosedPane: () => undefined,
    },
  }
}
