import { isSessionBusy } from '@shared/ai/session-status.ts'
import { watch } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'

/** Who writes on without such a pause hasn't looked up from the prompt. */
const PAUSE_MS = 700
/** But it stands right above what is written, and nobody overlooks it for longer. */
const SEEN_MS = 2500

const isAtWork = (status: PageAiSession['status'] | undefined): boolean =>
  !!status && (status === 'awaiting-input' || isSessionBusy({ status }))

/** Whether what is written follows a turn that runs, as far as the person can know: a failure has to be read first. */
export function useTurnWrittenFor(session: () => PageAiSession | undefined): {
  isOn: () => boolean
  /** To be called with each change of the prompt. */
  writeOn: () => void
} {
  let unreadUntil = -Infinity
  const isUnread = () => performance.now() < unreadUntil
  let failedAt = -Infinity
  const extend = () => void (unreadUntil = Math.min(performance.now() + PAUSE_MS, failedAt + SEEN_MS))
  watch(
    () => [session()?.threadId, session()?.status] as const,
    ([thread, status], [formerThread, former]) => {
      if (thread !== formerThread) unreadUntil = -Infinity
      else if (status === 'error' && isAtWork(former)) {
        failedAt = performance.now()
        extend()
      }
    },
  )
  return {
    isOn: () => isAtWork(session()?.status) || isUnread(),
    writeOn() {
      if (isUnread()) extend()
    },
  }
}
