import { computed, type ComputedRef, shallowRef } from 'vue'
import { type AiHistoryProjectGroup, sortThreadEntries } from '@/model/explorer/ai-tree.ts'

/**
 * Threads change places as their agents work. While the pointer is among them they stay where they are, so that a click
 * meets the one that it is meant for.
 */
export function useSteadyThreads(read: () => readonly AiHistoryProjectGroup[]): {
  groups: ComputedRef<readonly AiHistoryProjectGroup[]>
  handlers: { pointerenter: () => void; pointerleave: () => void }
} {
  const isPointerThere = shallowRef(false)
  /** When each had last changed as the pointer came, or as the thread did. */
  const times = new Map<string, string>()
  return {
    groups: computed(() => {
      if (!isPointerThere.value) {
        times.clear()
        return read()
      }
      return read().map(({ project, entries }) => {
        for (const { id, updatedAt } of entries) if (!times.has(id)) times.set(id, updatedAt)
        return { project, entries: sortThreadEntries(entries, times) }
      })
    }),
    handlers: {
      pointerenter: () => (isPointerThere.value = true),
      pointerleave: () => (isPointerThere.value = false),
    },
  }
}
