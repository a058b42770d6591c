import { watch } from 'vue'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface ThreadPlaceholder {
  cwd: string
  label: string
  projectRootPath: string | null
}
const shown = new Map<string, number>()

/** Keeps the session of a thread loaded while a view embeds it. */
export function useShownThread(
  threadId: () => string | null,
  /** Agent and folder of the thread, in case the page doesn't know the thread yet. */
  fallback: () => ThreadPlaceholder | null,
): void {
  const store = useVelmora()
  const keyOf = aiThreadSessionKey

  function release(id: string): void {
    const left = shown.get(id)! - 1
    if (left) return void shown.set(id, left)
    shown.delete(id)
    if (!findAiPaneForThread(allTabs(store.state), id))
      store.detachAiSessionForClosedPane(keyOf(id)).catch((error: unknown) => {
        console.error('[ai-session] detach failed:', error)
      })
  }
  watch(
    threadId,
    (id, _, onCleanup) => {
      if (!id) return
      shown.set(id, (shown.get(id) ?? 0) + 1)
      onCleanup(() => release(id))
    },
    { immediate: true },
  )
  // Load the session again if it was released, for example by a pane that showed the same thread and was closed.
  watch(
    () => {
      const id = threadId()
      return id && !store.state.aiSessions[keyOf(id)] ? id : null
    },
    id => {
      const known = id && resolveAiThreadEntry(store.state, id)
      const place = known || fallback()
      if (!id || !place) return
      const { cwd, label, projectRootPath } = place
      const provider = (known || null)?.provider ?? store.state.settings.defaultAiProvider
      store.ensureAiSession(keyOf(id), provider, cwd, label, id, { projectRootPath })
    },
    { immediate: true },
  )
}
