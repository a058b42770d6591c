import { isAssistantStreaming, isSessionBusy } from '@shared/ai/session-status.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { askConfirmation } from '../../app/confirmation.ts'
import type { SessionLifecycle } from '../sessions/session-lifecycle.ts'

function describeLoss(session: PageAiSession): string {
  const { composer, queuedPrompts } = session
  // The slash command that clears the conversation may still be in the composer. It doesn't count as unsent text.
  const isWritten = !!composer && (/^\s*[^\s/]/.test(composer.text) || composer.attachments.length > 0)
  const unsent = isWritten || queuedPrompts.length ? ', and so is what you have not sent yet' : ''
  const end = isSessionBusy(session) || isAssistantStreaming(session) ? 'Its agent is stopped. ' : ''
  return `${end}All that was said in this thread is deleted${unsent}. Files stay as they are.`
}

/**
 * Deletes all messages of a thread. Asks for confirmation, because they can't be restored. Resolves to whether they were deleted.
 */
export async function clearConversation(
  store: { state: AppState } & Pick<SessionLifecycle, 'clearAiSession'>,
  sessionKey: string,
): Promise<boolean> {
  const session = store.state.aiSessions[sessionKey]
  const isMeant =
    !session?.turns.length ||
    (await askConfirmation({
      title: 'Clear this conversation?',
      description: describeLoss(session),
      confirmLabel: 'Clear conversation',
      confirmColor: 'error',
    })) === true
  if (isMeant) store.clearAiSession(sessionKey)
  return isMeant
}
