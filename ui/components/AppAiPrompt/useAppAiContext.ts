import { computed, onScopeDispose, watch } from 'vue'
import type { AppAiContext } from '@/model/assistant/app-ai-contexts.ts'
import { useAppAiContexts } from '@/store/assistant/app-ai-context-registry.ts'
import { askAppAi } from '@/store/assistant/ask-app-ai.ts'

/** Lets the assistant work on what stands open here, as long as it does. */
export function useAppAiContext(describe: () => AppAiContext | null): {
  /** Opens a prompt that is about it. */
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
  // By then what it was about may be gone already.
  onScopeDispose(() => register(null))
  return {
    ask: () => context.value && askAppAi({ context: context.value }),
  }
}
