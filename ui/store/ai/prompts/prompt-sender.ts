import type {
  AiAttachment,
  PaneContext,
  PromptDisplaySegment,
  RefusedRequest,
} from '@shared/ai/prompt-records.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'

export interface PromptSendOptions {
  /** Text for the transcript, if it differs from what the agent gets. */
  displayText?: string
  historyText?: string
  recordHistory?: boolean
  contexts?: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
  /** Queues the prompt while the agent waits for answers; otherwise it would be refused. */
  waitsForAnswers?: boolean
  /** Written during a turn. If that has failed since, the prompt is queued with the others. */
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
  /** Prepares a session for a new turn. Threads have none, so that no other turn can begin between the check and `begin`. */
  prepare?: (session: PageAiSession) => Promise<void>
  /** Shows the prompt and begins a turn. Rejects if the agent doesn't get it. */
  begin: (session: PageAiSession, sent: Submission) => Promise<void>
  /** Adds the prompt to a running turn. If that fails, returns false and sets the session's error. */
  join: (session: PageAiSession, sent: Submission, policy: QueuePolicy) => Promise<boolean>
}
