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
  /** When each had last changed as the pointer came. */
  const times = shallowRef<ReadonlyMap<string, string> | null>(null)
  return {
    groups: computed(() => {
      const { value: known } = times
      if (!known) return read()
      return read().map(group => ({ ...group, entries: sortThreadEntries(group.entries, known) }))
    }),
    handlers: {
      pointerenter() {
        const entries = read().flatMap(group => group.entries)
        times.value = new Map(entries.map(({ id, updatedAt }) => [id, updatedAt]))
      },
      pointerleave: () => (times.value = null),
    },
  }
}
