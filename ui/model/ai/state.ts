import type { AiSession, AiSessionView } from '@shared/ai/session-records.ts'
import type { AiSessionHistoryEntry, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { OptimisticSubmittedTurn } from './optimistic-turn.ts'

/** A session as the page holds it, also before the backend has told anything of it. */
export type PageAiSession = AiSession &
  Partial<AiSessionView> & {
    optimisticSubmittedTurn?: OptimisticSubmittedTurn | null
    /** What a retry does: get the session's view again, or send the prompt again. */
    errorRecovery?: 'ensure' | 'resend' | null
  }

/** Threads with AI agents. */
export interface AiAreaState {
  /** By session key. */
  aiSessions: Record<string, PageAiSession>
  /** By thread. */
  aiThreadSummaries: Record<string, AiThreadSummary>
  aiSessionHistory: AiSessionHistoryEntry[]
}

export function defaultAiAreaState(): AiAreaState {
  return { aiSessions: {}, aiThreadSummaries: {}, aiSessionHistory: [] }
}
