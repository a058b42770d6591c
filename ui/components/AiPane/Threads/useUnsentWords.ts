/*
 * Finds what was written in a thread but not sent, from its session or, if none is loaded, from
 * prompts that the backend lists for the project.
 */
import { shallowRef, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useUnsentWords(
  threadIds: () => readonly string[],
  projectRoot: () => string | null | undefined,
): (threadId: string) => string | undefined {
  const store = useVelmora()
  const sessionOf = (threadId: string) => store.state.aiSessions[`ai:${threadId}`]
  const kept = shallowRef(new Map<string, string>())
  watch(
    () =>
      store.areAiThreadsKnown.value &&
      threadIds().some(id => !sessionOf(id) && !store.getAiThreadSummary(id)) &&
      projectRoot(),
    async root => {
      // A failed request counts as an empty list, and an empty list leaves the earlier texts in
      // place.
      const unsent = root ? await invokeBackend('list_unsent_ai_prompts', { root }).catch(() => []) : []
      if (unsent.length) kept.value = new Map(unsent.map(({ id, text }) => [id, text]))
    },
    { immediate: true },
  )
  return threadId => {
    const session = sessionOf(threadId)
    if (!session) return kept.value.get(threadId)
    const names = session.pendingAttachments.map(({ name }) => name).join(', ')
    // Blank text gives way to attachment names, such as "a.png, b.png".
    return session.composer?.text.trim() || names || undefined
  }
}
