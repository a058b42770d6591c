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
  watch(
    context,
    (now, before) => {
      if (before && before.contextId !== now?.contextId) unregisterContext(before.contextId)
      if (now) registerContext(now)
    },
    { immediate: true },
  )
  onScopeDispose(() => context.value && unregisterContext(context.value.contextId))
  return {
    ask: () => context.value && askAppAi({ context: context.value }),
  }
}
