import { computed, type ComputedRef, ref } from 'vue'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Shows the thread of an agent in place of the view for which it works, until that has another one. */
export function useEmbeddedAiSessionPane(source: {
  sessionThreadId: () => string | null
  /** For a thread that the page doesn't know yet. */
  fallback: () => { cwd: string; label: string }
}): {
  embeddedThreadId: ComputedRef<string | null>
  showSession: () => void
  hideSession: () => void
} {
  const store = useVelmora()
  const asked = ref<string | null>(null)
  return {
    embeddedThreadId: computed(() => (asked.value === source.sessionThreadId() ? asked.value : null)),
    showSession() {
      const threadId = source.sessionThreadId()
      if (!threadId) return
      const known = resolveAiThreadEntry(store.state, threadId)
      const { cwd, label } = known ?? source.fallback()
      const provider = known?.provider ?? store.state.settings.defaultAiProvider
      const projectRootPath = known?.projectRootPath ?? null
      store.ensureAiSession(aiThreadSessionKey(threadId), provider, cwd, label, threadId, { projectRootPath })
      asked.value = threadId
    },
    hideSession() {
      asked.value = null
    },
  }
}
