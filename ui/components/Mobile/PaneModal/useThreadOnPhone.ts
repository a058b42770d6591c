import { computed, type ComputedRef, watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { aiSessionViewInterest } from '@/store/ai/sessions/view-interest.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The thread of the page. It is loaded here, since after a reload nothing else may have done so. */
export function useThreadOnPhone(threadId: () => string): ComputedRef<PageAiSession | undefined> {
  const { refreshAiSessionThread, state } = useVelmora()
  watch(
    () => (state.ready ? threadId() : ''),
    (id, _, onCleanup) => {
      if (!id) return
      onCleanup(aiSessionViewInterest.acquire(id))
      void refreshAiSessionThread(id)
    },
    { immediate: true },
  )
  return computed(() => state.aiSessions[aiThreadSessionKey(threadId())])
}
