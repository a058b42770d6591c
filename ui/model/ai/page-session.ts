import type { AiMode } from '@shared/ai-modes.ts'
import type { AiAttachment, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { AiSession, AiSessionStatus, AiSessionView } from '@shared/ai/session-records.ts'

/** A prompt that was just sent: shown until the backend's turns hold it. */
export interface OptimisticSubmittedTurn {
  userTurnId: string
  assistantTurnId: string
  displayText: string
  displaySegments?: PromptDisplaySegment[]
  attachments: AiAttachment[]
  mode: AiMode
  submittedAtMs: number
  turnCountBeforeSubmit: number
  /** What the backend last told; the page shows "submitted" over it. */
  backendStatus?: AiSessionStatus
}

/** What the page alone knows of a session. */
interface PageFields {
  optimisticSubmittedTurn?: OptimisticSubmittedTurn | null
  /** What the person can do about `error`: try the thread again, or send the last prompt again. */
  errorRecovery?: 'ensure' | 'resend' | null
}

/** A session as the page holds it: driven by the page, or following the backend's view of a thread. */
export type PageAiSession = AiSession & Partial<AiSessionView> & PageFields
export type HeldSessionView = AiSessionView & PageFields

export function isAiSessionView(session: PageAiSession | null | undefined): session is HeldSessionView {
  return typeof (session as Partial<AiSessionView> | undefined)?.revision === 'number'
}
/** Something was sent there, if only just now. */
export const isSessionBegun = ({ optimisticSubmittedTurn, queuedPrompts, turns }: PageAiSession): boolean =>
  turns.length > 0 || !!queuedPrompts?.length || !!optimisticSubmittedTurn
/** Something was sent there, or waits to be. */
export function isSessionInUse(session: PageAiSession | undefined): boolean {
  if (!session) return false
  const { composer, pendingAttachments } = session
  if (isSessionBegun(session) || pendingAttachments?.length) return true
  return !!composer && (!!composer.text.trim() || composer.attachments.length > 0)
}
/** It was only begun: another new one would be no different. What isn't known yet may hold words that weren't sent. */
export const isSessionUnused = (session: PageAiSession | undefined): boolean =>
  !!session?.composer && !isSessionInUse(session)
/** Whether the backend answered with a thread. */
export function isSessionViewReply(value: unknown): value is AiSessionView {
  const view = value as Partial<AiSessionView> | null | undefined
  return typeof view?.threadId === 'string' && typeof view.revision === 'number' && Array.isArray(view.turns)
}
