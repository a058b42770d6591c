import { computed, ref, watch, type WritableComputedRef } from 'vue'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'
import { useWorkspaceDraft } from '../Common/Panes/useWorkspaceDraft.ts'

export interface KeyedPendingGate {
  /** Whether the work is running. Writable, because `AsyncButton` also sets it. */
  pending: WritableComputedRef<boolean>
  /** Starts the work, and returns a function to call at its end. Returns null if the work is already running. */
  start: () => (() => void) | null
}

/** Allows only one run of some work at a time, across components. */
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
