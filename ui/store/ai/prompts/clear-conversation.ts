import { askConfirmation } from '../../app/confirmation.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { SessionLifecycle } from '../sessions/session-lifecycle.ts'

/** What was said can't be brought back, so a slip must not be enough. Says whether it was cleared. */
export async function clearConversation(
  store: { state: AppState } & Pick<SessionLifecycle, 'clearAiSession'>,
  sessionKey: string,
): Promise<boolean> {
  const question = {
    title: 'Clear this conversation?',
    description: 'All that was said in this thread is deleted. Files stay as they are.',
    confirmLabel: 'Clear conversation',
    confirmColor: 'error',
  } as const
  const isUsed = !!store.state.aiSessions[sessionKey]?.turns.length
  if (isUsed && (await askConfirmation(question)) !== true) return false
  store.clearAiSession(sessionKey)
  return true
}
