import { computed, type ComputedRef } from 'vue'
import { type AiHistoryProjectGroup, sortThreadEntries } from '@/model/explorer/ai-tree.ts'
import { useSteadyTimes } from './useSteadyTimes.ts'

/** Threads change places as their agents work, but not under the pointer. */
export function useSteadyThreads(read: () => readonly AiHistoryProjectGroup[]): {
  groups: ComputedRef<readonly AiHistoryProjectGroup[]>
  handlers: ReturnType<typeof useSteadyTimes>['handlers']
} {
  const { handlers, isPointerThere, timeOf } = useSteadyTimes()
  return {
    groups: computed(() =>
      isPointerThere.value
        ? read().map(({ project, entries }) => ({ project, entries: sortThreadEntries(entries, timeOf) }))
        : read(),
    ),
    handlers,
  }
}
