import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import type { ClientToolAction } from '@/model/assistant/client-tool.ts'
import type { Velmora } from '../useVelmora.ts'
import { type AppAiContexts, useAppAiContexts } from './app-ai-context-registry.ts'

export interface ClientToolContext {
  runner: Velmora
  sessionId: string
  appAiPrompt: Pick<AppAiContexts, 'listContexts' | 'resolveContext'>
  /** The question that the user has confirmed. Absent if the tool needed no confirmation. */
  confirmation?: ClientToolConfirmation
  /** The agent may run commands without asking the user. */
  mayRun: boolean
  /** False once the agent no longer waits for the result. Check it before acting after a long wait. */
  isWanted: () => boolean
}
/** How the page runs a tool; only its `handler` is needed. The fields are in `ui/model/assistant/client-tool.ts`. */
export type ToolAction = ClientToolAction<ClientToolContext>

export function createClientToolContext(
  sessionId: string,
  runner: Velmora,
  isWanted: () => boolean,
  mayRun: boolean,
  confirmation?: ClientToolConfirmation,
): ClientToolContext {
  return {
    runner,
    sessionId,
    appAiPrompt: useAppAiContexts(),
    isWanted,
    mayRun,
    ...(confirmation && { confirmation }),
  }
}
