/*
 * Derives two notices from a session: how its context was recovered, and that a question was
 * resolved by something other than the user. Both are hidden through one shared set of dismissed
 * keys, so they reappear only for a key that isn't in it.
 */
import type { RecoveredContextMode } from '@shared/ai/session-records.ts'
import { computed, type ComputedRef, ref } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'

export interface RecoveryNotices {
  recoveredContextMode: ComputedRef<RecoveredContextMode>
  resolvedQuestionNotice: ComputedRef<{ key: string; reason: string; resolvedBy: { kind: string } } | null>
  dismissNotice: (key: string) => void
  dismissRecoveredContextBanner: () => void
}

export function useRecoveryNotices(
  session: () => PageAiSession | undefined,
  sessionKey: () => string,
): RecoveryNotices {
  // Holds bare session keys for the banner and longer question keys for the other notice, so
  // dismissing one leaves the other visible.
  const dismissed = ref(new Set<string>())
  const dismissNotice = (key: string) => void dismissed.value.add(key)
  return {
    recoveredContextMode: computed(() => {
      const current = session()
      return !current?.turns.length || dismissed.value.has(sessionKey())
        ? 'none'
        : current.recoveredContextMode
    }),
    resolvedQuestionNotice: computed(() => {
      const current = session()
      const resolution = isAiSessionView(current) ? current.lastPendingInputResolution : null
      if (resolution?.inputKind !== 'question') return null
      // No notice is needed if the person answered the question themselves.
      if (resolution.resolvedBy.kind === 'user') return null
      // The request id is part of the key, so a later question in the same session is shown again.
      const key = `${sessionKey()}:question:${resolution.requestId}`
      const { reason, resolvedBy } = resolution
      return dismissed.value.has(key) ? null : { key, reason, resolvedBy }
    }),
    dismissNotice,
    dismissRecoveredContextBanner: () => dismissNotice(sessionKey()),
  }
}
