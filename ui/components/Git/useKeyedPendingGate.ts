import { computed, ref, watch, type WritableComputedRef } from 'vue'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'
import { useWorkspaceDraft } from '../Common/Panes/useWorkspaceDraft.ts'

export interface KeyedPendingGate {
  /** For the button, which also says itself that it is at work. */
  pending: WritableComputedRef<boolean>
  /** Null while the work runs, even if it was begun by a component that is gone; else begins it, and gives its end. */
  start: () => (() => void) | null
}

/** Lets one piece of work run at a time, also across components that come and go. */
export function useKeyedPendingGate(path: () => DraftPath): KeyedPendingGate {
  const shared = useWorkspaceDraft(path, () => false)
  const own = ref(false)
  const { value: isTaken } = shared
  watch(isTaken, now => now || (own.value = false), { flush: 'sync' })
  return {
    pending: computed({ get: () => isTaken.value || own.value, set: now => (own.value = now) }),
    start() {
      if (isTaken.value) return null
      isTaken.value = true
      const release = shared.captureClear()
      return () => {
        release()
        if (!isTaken.value) own.value = false
      }
    },
  }
}
