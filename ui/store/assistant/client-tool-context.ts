import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import type { ClientToolDeed } from '@/model/assistant/client-tool.ts'
import type { Velmora } from '../useVelmora.ts'
import { type AppAiContexts, useAppAiContexts } from './app-ai-context-registry.ts'

/** What a tool is given beside its input. */
export interface ClientToolContext {
  runner: Velmora
  /** Whose agent asks. */
  sessionId: string
  appAiPrompt: Pick<AppAiContexts, 'listContexts' | 'resolveContext'>
  /** What the person has agreed to; absent where nobody was asked. */
  confirmation?: ClientToolConfirmation
  /** False once the agent was stopped or has given up; to be asked before what follows a long wait. */
  isWanted: () => boolean
}
export type Deed = ClientToolDeed<ClientToolContext>

export function createClientToolContext(
  sessionId: string,
  runner: Velmora,
  isWanted: () => boolean,
  confirmation?: ClientToolConfirmation,
): ClientToolContext {
  return {
    runner,
    sessionId,
    appAiPrompt: useAppAiContexts(),
    isWanted,
    ...(confirmation && { confirmation }),
  }
}
