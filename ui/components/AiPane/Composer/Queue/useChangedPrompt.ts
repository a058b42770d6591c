import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { computed, type ComputedRef } from 'vue'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

/** The first that waits with a change over which the window closed. Without it, it would say half of what was written. */
export function useChangedPrompt(
  entries: () => readonly QueuedPrompt[] | undefined,
): ComputedRef<QueuedPrompt | undefined> {
  const drafts = useSharedDrafts()
  return computed(() => entries()?.find(({ id }) => !!drafts.get('', ['queued-prompt', id])?.value))
}
