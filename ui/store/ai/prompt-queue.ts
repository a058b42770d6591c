import type { QueueAction } from '@shared/contract/ai.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

export interface PromptQueueOperations {
  editQueuedPrompt: (sessionKey: string, queueId: string, text: string) => Promise<void>
  removeQueuedPrompt: (sessionKey: string, queueId: string) => Promise<void>
  /** Interrupts what the agent is at. */
  steerQueuedPrompt: (sessionKey: string, queueId: string) => Promise<void>
  resendQueuedPrompt: (sessionKey: string, queueId: string) => Promise<void>
}

/** Prompts that wait for a running turn. The queue itself changes with the thread's view. */
export function createPromptQueue(state: AppState): PromptQueueOperations {
  async function change(sessionKey: string, action: QueueAction): Promise<void> {
    const threadId = state.aiSessions[sessionKey]?.threadId ?? sessionKey.replace(/^ai:/, '')
    try {
      await invokeBackend('mutate_ai_session_queue', { threadId, action })
    } catch (error) {
      state.error = toErrorMessage(error)
    }
  }
  return {
    editQueuedPrompt: (key, id, text) => change(key, { kind: 'edit', id, text }),
    removeQueuedPrompt: (key, id) => change(key, { kind: 'remove', id }),
    steerQueuedPrompt: (key, id) => change(key, { kind: 'steer', id }),
    resendQueuedPrompt: (key, id) => change(key, { kind: 'resend', id }),
  }
}
