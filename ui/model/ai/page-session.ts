import type { AiMode } from '@shared/ai-modes.ts'
import type { AiAttachment, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { AiSession, AiSessionStatus, AiSessionView } from '@shared/ai/session-records.ts'

/** A prompt that was just submitted. The transcript shows it until the backend's turns contain it. */
export interface OptimisticSubmittedTurn {
  userTurnId: string
  assistantTurnId: string
  displayText: string
  displaySegments?: PromptDisplaySegment[]
  attachments: AiAttachment[]
  mode: AiMode
  submittedAtMs: number
  turnCountBeforeSubmit: number
  /** The status last received from the backend; the page shows "submitted" instead. */
  backendStatus?: AiSessionStatus
}

interface PageFields {
  optimisticSubmittedTurn?: OptimisticSubmittedTurn | null
  /** How to recover from `error`: reconnect to the thread, or send the last prompt again. */
  errorRecovery?: 'ensure' | 'resend' | null
}

/** A session on the page: either created by the page itself, or a view of a thread that the backend sent. */
export type PageAiSession = AiSession & Partial<AiSessionView> & PageFields
export type HeldSessionView = AiSessionView & PageFields

export function isAiSessionView(session: PageAiSession | null | undefined): session is HeldSessionView {
  return typeof (session as Partial<AiSessionView> | undefined)?.revision === 'number'
}
export const isSessionBegun = ({ optimisticSubmittedTurn, queuedPrompts, turns }: PageAiSession): boolean =>
  turns.length > 0 || !!queuedPrompts?.length || !!optimisticSubmittedTurn
/** Whether the session has prompts, or a draft or attachment that isn't sent yet. */
export function isSessionInUse(session: PageAiSession | undefined): boolean {
  if (!session) return false
  const { composer, pendingAttachments } = session
  if (isSessionBegun(session) || pendingAttachments?.length) return true
  return !!composer && (!!composer.text.trim() || composer.attachments.length > 0)
}
/**
 * Whether the session is empty, so that it can be reused for a new thread. Before `composer` is loaded, there may be an unsent
 * draft.
 */
export const isSessionUnused = (session: PageAiSession | undefined): boolean =>
  !!session?.composer && !isSessionInUse(session)
export function isSessionViewReply(value: unknown): value is AiSessionView {
  const view = value as Partial<AiSessionView> | null | undefined
  return typeof view?.threadId === 'string' && typeof view.revision === 'number' && Array.isArray(view.turns)
}
