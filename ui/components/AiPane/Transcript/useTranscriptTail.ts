/*
 * Derives facts about the end of a thread as computed values that follow its messages and runs.
 * Pending prompts count neither as the last message nor as the latest user turn; they only set
 * `hasPendingTail`.
 */
import { computed, type ComputedRef } from 'vue'
import { lastNonPendingItem, withoutPendingPrompts } from '@/model/ai/transcript/pending-prompts.ts'
import type { TranscriptRun } from '@/model/ai/transcript/transcript-runs.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'

export interface TranscriptTail {
  lastMessageId: ComputedRef<string | null>
  latestRun: ComputedRef<TranscriptRun | undefined>
  latestUserTurnId: ComputedRef<string | null>
  hasPendingTail: ComputedRef<boolean>
}

export function useTranscriptTail(
  messages: () => readonly UiMessage[],
  runs: () => readonly TranscriptRun[],
): TranscriptTail {
  const lastMessageId = computed(() => lastNonPendingItem(messages())?.id ?? null)
  // The run is looked up from the end by `lastMessageId`. In an empty thread that is null, which
  // equals no message id, so `latestRun` is undefined.
  return {
    lastMessageId,
    latestRun: computed(() =>
      runs().findLast(run => run.messages.some(({ id }) => id === lastMessageId.value)),
    ),
    latestUserTurnId: computed(
      () => withoutPendingPrompts(messages()).findLast(({ role }) => role === 'user')?.id ?? null,
    ),
    hasPendingTail: computed(() => messages().some(({ metadata }) => metadata.pendingPrompt)),
  }
}
