import type {
  AiAttachment,
  PaneContext,
  PromptDisplaySegment,
  RefusedRequest,
} from '@shared/ai/prompt-records.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'

export interface PromptSendOptions {
  /** What the transcript shows, where that isn't what the agent receives. */
  displayText?: string
  historyText?: string
  recordHistory?: boolean
  contexts?: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
  /** Joins the queue while the agent asks something; without it such a prompt is refused. */
  waitsForAnswers?: boolean
  /** Written while a turn ran: where that has failed since, it is held back with what waited. */
  isForTurn?: boolean
  inPlaceOf?: readonly RefusedRequest[]
  /** What was proposed, if this accepts it. */
  nextStepId?: string
}

/** A prompt with all that is sent with it. */
export interface Submission extends PromptSendOptions {
  prompt: string
  attachments: AiAttachment[]
  displayText: string
  historyText: string
  submittedAtMs: number
  interactive: boolean
}

/** When an agent at work reads a prompt: after its turn, after its present step, or at once. */
export type QueuePolicy = 'queue' | 'steer' | 'interrupt'

/** How prompts reach an agent: through the backend's thread, or by the page itself. */
export interface PromptSender {
  /** Makes room for a turn that is about to begin. Without it, nothing comes between looking whether one runs and `begin`. */
  prepare?: (session: PageAiSession) => Promise<void>
  /** Shows the prompt at once and begins a turn with it. Rejects when the agent doesn't get it. */
  begin: (session: PageAiSession, sent: Submission) => Promise<void>
  /** Hands the prompt to a turn that runs. False when that failed: then the session says why. */
  join: (session: PageAiSession, sent: Submission, policy: QueuePolicy) => Promise<boolean>
}
