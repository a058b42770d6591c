import type { AiPromptState } from '@shared/ai/session-spec.ts'
import type { Backend, Handlers } from '../service.ts'
import type { Threads } from './threads.ts'

/** Commands by which pages tell each other the agent, folder and settings that were chosen for a thread. */
export function createChosenSettingsHandlers(backend: Backend, threads: Threads): Handlers {
  const promptStates = new Map<string, AiPromptState>()
  /** Replaces the folder in a page's state with the one in the thread's record, because the page may know an older one. */
  function withPlace(state: AiPromptState): AiPromptState {
    const { cwd, projectRootPath, target } = threads.find(state.threadId)?.record.view ?? state
    return { ...state, cwd, projectRootPath, target }
  }
  return {
    broadcast_ai_prompt_state({ payload }) {
      promptStates.set(payload.threadId, payload)
      backend.emit('ai-session:prompt-state-changed', withPlace(payload))
      return null
    },
    list_active_ai_prompt_states: () => [...promptStates.values()].map(withPlace),
  }
}
