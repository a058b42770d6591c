import { shallowRef } from 'vue'
import {
  type AppAiContext,
  type AppAiContextSummary,
  summarizeAppAiContext,
} from '@/model/assistant/app-ai-contexts.ts'

const contexts = shallowRef<ReadonlyMap<string, AppAiContext>>(new Map())

export interface AppAiContexts {
  /**
   * Adds something that the assistant can be asked about, such as an open editor. If there is one with the same id, it is
   * replaced.
   */
  registerContext: (context: AppAiContext) => void
  unregisterContext: (contextId: string) => void
  resolveContext: (contextId: string) => AppAiContext | null
  listContexts: () => AppAiContext[]
  resolveContextSummary: (contextId: string) => AppAiContextSummary | null
}
const registry: AppAiContexts = {
  registerContext: context => {
    contexts.value = new Map(contexts.value).set(context.contextId, context)
  },
  unregisterContext(contextId) {
    if (!contexts.value.has(contextId)) return
    const rest = new Map(contexts.value)
    rest.delete(contextId)
    contexts.value = rest
  },
  resolveContext: contextId => contexts.value.get(contextId) ?? null,
  listContexts: () => [...contexts.value.values()],
  resolveContextSummary(contextId) {
    const context = contexts.value.get(contextId)
    return context ? summarizeAppAiContext(context) : null
  },
}

export const useAppAiContexts = (): AppAiContexts => registry
