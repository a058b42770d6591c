/*
 * Decides whether a prompt starts a turn or joins one that is running, and passes it to the sender
 * that fits the session: one for views of backend threads, another for the page's own sessions. A
 * prompt from the composer first gets its session from `findSession`, which may wait for the
 * thread. It then goes to `begin` or `join`, which record it in the history before they send it.
 * `begin` doesn't reject when sending fails: it stores the error in the session, marks it with
 * 'resend' and returns false. After an await, the session is looked up again by its key, because
 * another record may have taken its place.
 */
import { newAttachmentId } from '@shared/ai/ids.ts'
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { dropCompletedPlanEntries } from '@shared/ai/reduce-session-event.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { isRequestUnsent } from '@/platform/remote/lost-request.ts'
import type { AiContext } from '../ai-context.ts'
import { sessionKeyOf } from '../sessions/held-sessions.ts'
import { endLastTurn } from '../sessions/session-lifecycle.ts'
import { generateAiThreadTitle } from '../thread-titles.ts'
import { discardTurnTiming } from '../turn-timings.ts'
import { createOwnSessionSender } from './own-session-sender.ts'
import type { PromptSender, PromptSendOptions, QueuePolicy, Submission } from './prompt-sender.ts'
import { pushPrompt } from './sent-prompts.ts'
import { createThreadSender } from './thread-sender.ts'
import { createEarlyPrompts, type EarlyPrompts } from './early-prompts.ts'

export interface SendPrompts extends Pick<EarlyPrompts, 'stopEarlyPrompts'> {
  /** Sends a prompt, or queues it while a turn runs. Returns false and sets the session's error if the prompt can't be sent. */
  sendAiPrompt: (
    key: string,
    prompt: string,
    attachments?: AiAttachment[],
    options?: PromptSendOptions,
  ) => Promise<boolean>
  /** Sends a prompt into the running turn: after the agent's current step, or immediately with `interrupt`. */
  steerAiPrompt: (
    key: string,
    prompt: string,
    attachments?: AiAttachment[],
    options?: PromptSendOptions & { interrupt?: boolean },
  ) => Promise<boolean>
  /** Sends the next queued prompt of a session without a backend thread, if the session is ready. */
  drainQueueOnce: (session: PageAiSession) => Promise<void>
  /** Continues a plan with a prompt that the backend has prepared. Rejects if that fails. */
  sendContinuationPrompt: (session: PageAiSession, prompt: string) => Promise<void>
  /**
   * The literal result types let a sender end with `return markSendFailed(…)` or `return
   * clearResendError(…)`, so that the state and the returned success can't disagree.
   */
  markSendFailed: (session: PageAiSession, error: unknown) => false
  clearResendError: (session: PageAiSession | undefined) => true
}

/** The message why a prompt wasn't sent. In the past tense, because it stays visible after the connection is back. */
const whyNotSent = (error: unknown): string =>
  isRequestUnsent(error) ? 'Not sent: the computer was out of reach.' : toErrorMessage(error)

/**
 * Text that is only whitespace counts as missing. Other text is returned as it is, not trimmed.
 */
const orElse = (text: string | undefined, other: string) => (text?.trim() ? text : other)

/**
 * The texts fall back in a chain: history text, display text, prompt. With the prompt 'Fix it', a
 * display text of ' ' and no history text, both become 'Fix it'.
 */
function submissionOf(
  prompt: string,
  attachments: AiAttachment[],
  options: PromptSendOptions,
  interactive = false,
): Submission {
  const displayText = orElse(options.displayText, prompt)
  const historyText = orElse(options.historyText, displayText)
  // The options are spread first, so that the blank texts among them are replaced by the ones
  // worked out above.
  return {
    ...options,
    prompt,
    attachments,
    displayText,
    historyText,
    submittedAtMs: Date.now(),
    interactive,
  }
}
/**
 * An empty text isn't added, nor one that equals the latest apart from whitespace: after 'Fix it',
 * sending 'Fix  it' leaves the list as it was.
 */
function recordHistory(session: PageAiSession, text: string): void {
  session.promptHistory = pushPrompt(session.promptHistory, text)
}

export function createSendPrompts(context: AiContext): SendPrompts {
  const { state, ai } = context
  const threads = createThreadSender(context)
  const ownSessions = createOwnSessionSender(context)
  const senderOf = (session: PageAiSession): PromptSender =>
    isAiSessionView(session) ? threads : ownSessions
  const { findSession, stopEarlyPrompts } = createEarlyPrompts(context)

  // Errors with another recovery, or none, stay visible. Returns true even if there was nothing to
  // clear.
  function clearResendError(session: PageAiSession | undefined): true {
    if (session?.errorRecovery === 'resend') Object.assign(session, { error: null, errorRecovery: null })
    return true
  }

  async function begin(session: PageAiSession, sent: Submission): Promise<boolean> {
    session.recoveredContextMode = 'none'
    if (sent.recordHistory ?? true) recordHistory(session, sent.historyText)
    // Read before sending, because afterwards the session may already contain the new turn.
    const isFirst = session.turns.length === 0
    dropCompletedPlanEntries(session)
    const key = sessionKeyOf(state, session)
    try {
      await senderOf(session).begin(session, sent)
    } catch (error) {
      console.error('[ai-session] send failed:', error)
      const now = state.aiSessions[key]
      // The session may have been removed while the prompt was on its way. Then there is nothing
      // left to show the error in.
      if (!now) return false
      // The optimistic turn is taken back together with the status. Otherwise the transcript would
      // go on showing a prompt as submitted beside an error that says it wasn't sent.
      Object.assign(now, {
        optimisticSubmittedTurn: null,
        status: 'error',
        error: whyNotSent(error),
        errorRecovery: 'resend',
        turnStartedAtMs: null,
      })
      discardTurnTiming(now)
      endLastTurn(now)
      return false
    }
    clearResendError(state.aiSessions[key])
    // Not awaited, so a slow title doesn't delay the result.
    if (isFirst && session.purpose === 'default') void generateAiThreadTitle(state)(session, sent.displayText)
    return true
  }

  async function join(session: PageAiSession, sent: Submission, policy: QueuePolicy): Promise<boolean> {
    // The former error offers "Retry", which would now send the empty composer and restart the running turn.
    clearResendError(session)
    // Just a queued prompt can be kept out of the history. With 'steer' or 'interrupt' it is
    // recorded even if `recordHistory` is false, and the sender is told the same.
    const isRecorded = policy !== 'queue' || (sent.recordHistory ?? true)
    if (isRecorded) recordHistory(session, sent.historyText)
    return senderOf(session).join(session, { ...sent, recordHistory: isRecorded }, policy)
  }

  async function sendAiPrompt(
    key: string,
    prompt: string,
    attachments: AiAttachment[] = [],
    options: PromptSendOptions = {},
  ): Promise<boolean> {
    const session = await findSession(key, orElse(options.displayText, prompt), attachments, options)
    return !!session && sendTo(session, prompt, attachments, options)
  }
  async function sendTo(
    session: PageAiSession,
    prompt: string,
    attachments: AiAttachment[],
    options: PromptSendOptions,
  ): Promise<boolean> {
    // A prompt that waits for answers is queued while the agent's question is open. Without that
    // option, the same status makes the send return false below, unless the session counts as
    // busy.
    const waits = options.waitsForAnswers && session.status === 'awaiting-input'
    // A prompt meant for a turn that has since failed goes to the thread's queue instead of
    // beginning a new turn. The page's own sessions don't take this path.
    const isLate = options.isForTurn && session.status === 'error' && isAiSessionView(session)
    if (waits || isLate || isSessionBusy(session))
      return join(session, submissionOf(prompt, attachments, options), 'queue')
    if (session.status === 'awaiting-input' || session.status === 'authenticating') return false
    if (!ai.ensureWorktreeTarget(sessionKeyOf(state, session), session)) return false
    const { prepare } = senderOf(session)
    // `prepare` is optional: the thread sender has none. It runs before `begin`, so the prompt
    // isn't in the history or the transcript yet if it rejects.
    if (prepare) await prepare(session)
    // This is the one submission marked as interactive. Queued and continued prompts begin without
    // it.
    return begin(session, submissionOf(prompt, attachments, options, true))
  }

  return {
    sendAiPrompt,
    async steerAiPrompt(key, prompt, attachments = [], { interrupt = false, ...options } = {}) {
      const displayText = orElse(options.displayText, prompt)
      const session = await findSession(key, displayText, attachments, options)
      if (!session) return false
      // A prompt that takes the place of something else may join a turn that is waiting for input,
      // even if the session doesn't count as busy. Otherwise, without a running turn there is
      // nothing to steer, and the prompt is sent normally.
      const isAwaited = options.inPlaceOf && session.status === 'awaiting-input'
      if (!isSessionBusy(session) && !isAwaited) return sendTo(session, prompt, attachments, options)
      return join(session, submissionOf(prompt, attachments, options), interrupt ? 'interrupt' : 'steer')
    },
    stopEarlyPrompts,
    async drainQueueOnce(session) {
      if (isAiSessionView(session) || session.status !== 'ready') return
      const [next] = session.queuedPrompts
      if (!next || !ai.ensureWorktreeTarget(sessionKeyOf(state, session), session)) return
      // Removed before the first await, so that a second call during `prepare` can't take the same
      // prompt. The checks come earlier, so a prompt that can't be sent yet stays in the queue.
      session.queuedPrompts = session.queuedPrompts.filter(({ id }) => id !== next.id)
      await ownSessions.prepare(session)
      // The file is spread last, so an id or preview that it already has replaces these defaults.
      const files = next.attachments.map(file => ({ id: newAttachmentId(), previewUrl: null, ...file }))
      const { displaySegments, modelText, text } = next
      // The agent gets `modelText` if there is one, while the transcript shows `text`. The history
      // is left alone here.
      await begin(
        session,
        submissionOf(modelText ?? text, files, { displayText: text, displaySegments, recordHistory: false }),
      )
    },
    async sendContinuationPrompt(session, prompt) {
      const key = sessionKeyOf(state, session)
      await begin(session, submissionOf(prompt, [], {}))
      // `begin` reports failure through the session, so its error is read from there and thrown
      // for the caller.
      const now = state.aiSessions[key]
      if (now?.status === 'error') throw new Error(now.error ?? 'Failed to send AI prompt')
    },
    markSendFailed(session, error) {
      console.error('[ai-session] send failed:', error)
      Object.assign(session, { error: whyNotSent(error), errorRecovery: 'resend' })
      return false
    },
    clearResendError,
  }
}
