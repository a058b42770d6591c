import { onScopeDispose, watch } from 'vue'
import { aiSessionViewInterest } from '@/store/ai/sessions/view-interest.ts'

/** Keeps the sessions of these threads loaded and up to date while the calling component exists. */
export function useThreadsInView(threadIds: () => readonly string[]): void {
  const held = new Map<string, () => void>()
  function hold(ids: readonly string[]): void {
    for (const id of ids) if (!held.has(id)) held.set(id, aiSessionViewInterest.acquire(id))
    for (const [id, release] of held) {
      if (ids.includes(id)) continue
      release()
      held.delete(id)
    }
  }
  watch(threadIds, hold, { immediate: true })
  onScopeDispose(() => hold([]))
}
