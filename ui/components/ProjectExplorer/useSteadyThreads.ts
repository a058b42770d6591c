import { computed, type ComputedRef, watch } from 'vue'
import { type AiHistoryProjectGroup, sortThreadEntries } from '@/model/explorer/ai-tree.ts'
import { useSteadyTimes } from './useSteadyTimes.ts'

/** Threads change places as their agents work, but not from under a hand. */
export function useSteadyThreads(read: () => readonly AiHistoryProjectGroup[]): {
  groups: ComputedRef<readonly AiHistoryProjectGroup[]>
  handlers: ReturnType<typeof useSteadyTimes>['handlers']
} {
  const { handlers, isSteady, timeOf } = useSteadyTimes()
  const groups = computed(() =>
    isSteady.value
      ? read().map(({ project, entries }) => ({ project, entries: sortThreadEntries(entries, timeOf) }))
      : read(),
  )
  // The very key that is heard may send something, by which a thread goes to the top.
  watch(isSteady, () => groups.value, { flush: 'sync' })
  return { groups, handlers }
}
