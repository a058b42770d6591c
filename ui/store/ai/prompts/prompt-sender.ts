import type {
  AiAttachment,
  PaneContext,
  PromptDisplaySegment,
  RefusedRequest,
} from '@shared/ai/prompt-records.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'

export interface PromptSendOptions {
  /** Text to show in the transcript, if it differs from what the agent gets. */
  displayText?: string
  historyText?: string
  recordHistory?: boolean
  contexts?: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
  /** Queues the prompt while the agent waits for answers. Without this, the backend refuses it. */
  waitsForAnswers?: boolean
  /** The prompt was written for the running turn. If that turn has failed since, the prompt is queued. */
  isForTurn?: boolean
  inPlaceOf?: readonly RefusedRequest[]
  nextStepId?: string
}

export interface Submission extends PromptSendOptions {
  prompt: string
  attachments: AiAttachment[]
  displayText: string
  historyText: string
  submittedAtMs: number
  interactive: boolean
}

/** When a busy agent gets the prompt: after its turn, after its current step, or immediately. */
export type QueuePolicy = 'queue' | 'steer' | 'interrupt'

export interface PromptSender {
  /**
   * Prepares a session for a new turn. Backend threads don't define this: waiting here would let another turn begin before
   * `begin` is called.
   */
  prepare?: (session: PageAiSession) => Promise<void>
  /** Shows the prompt and begins a turn. Rejects if the agent doesn't get it. */
  begin: (session: PageAiSession, sent: Submission) => Promise<void>
  /** Adds the prompt to the running turn. If that fails, returns false and sets the session's error. */
  join: (session: PageAiSession, sent: Submission, policy: QueuePolicy) => Promise<boolean>
}
