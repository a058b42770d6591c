import { computed, onScopeDispose, watch } from 'vue'
import type { AppAiContext } from '@/model/assistant/app-ai-contexts.ts'
import { useAppAiContexts } from '@/store/assistant/app-ai-context-registry.ts'
import { askAppAi } from '@/store/assistant/ask-app-ai.ts'

export function useAppAiContext(describe: () => AppAiContext | null): {
  ask: () => void
} {
  const { registerContext, unregisterContext } = useAppAiContexts()
  const context = computed(describe)
  let registered: string | undefined
  function register(now: AppAiContext | null): void {
    if (registered && registered !== now?.contextId) unregisterContext(registered)
    registered = now?.contextId
    if (now) registerContext(now)
  }
  watch(context, register, { immediate: true })
  // Pass null instead of reading `context`: the data from which it is computed may already be gone.
  onScopeDispose(() => register(null))
  return {
    ask: () => context.value && askAppAi({ context: context.value }),
  }
}
