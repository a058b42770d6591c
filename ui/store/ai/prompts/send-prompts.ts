import { newAttachmentId, newMessageId, newQueuedPromptId, newSegmentId } from '@shared/ai/ids.ts'
import type {
  AiAttachment,
  AiPromptRequest,
  PaneContext,
  PromptDisplaySegment,
} from '@shared/ai/prompt-records.ts'
import { dropCompletedPlanEntries, reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { backendStatusOf } from '@/model/ai/transcript/optimistic-turn.ts'
import { isAiSessionView, type OptimisticSubmittedTurn, type PageAiSession } from '@/model/ai/page-session.ts'
import { chosenSettings } from '@/model/ai/models/pending-settings.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { AiContext } from '../ai-context.ts'
import { pushPromptHistory } from '../ai-storage.ts'
import { sendSessionPromptWithBudgetCheck } from './budget-check.ts'
import { sessionKeyOf } from '../sessions/held-sessions.ts'
import { endLastTurn } from '../sessions/session-lifecycle.ts'
import { attachmentPayload } from '../sessions/session-marks.ts'
import { generateAiThreadTitle } from '../thread-titles.ts'
import { discardTurnTiming, startTurnTiming } from '../turn-timings.ts'

/** Above this share of its context an agent of the page's own starts anew with a summary. */
const AUTO_COMPACT_THRESHOLD = 0.8

export interface PromptSendOptions {
  /** What the transcript shows, where that isn't what the agent receives. */
  displayText?: string
  historyText?: string
  recordHistory?: boolean
  contexts?: PaneContext[]
  displaySegments?: PromptDisplaySegment[]
}

export interface SendPrompts {
  /**
   * Sends a prompt, or lets it wait while a turn runs. False when the session can't take it or it failed: then the
   * session says why.
   */
  sendAiPrompt: (
    key: string,
    prompt: string,
    attachments?: AiAttachment[],
    options?: PromptSendOptions,
  ) => Promise<boolean>
  /** Sends a prompt into the running turn: after the agent's present step, or at once. */
  steerAiPrompt: (
    key: string,
    prompt: string,
    attachments?: AiAttachment[],
    options?: PromptSendOptions & { interrupt?: boolean },
  ) => Promise<boolean>
  /** Prompts for a thread that is still on its way are not sent any more. */
  stopWaitingPrompts: (threadId: string) => void
  /** Sends the first prompt that waits in a session of the page's own, when it is ready. */
  drainQueueOnce: (session: PageAiSession) => Promise<void>
  /** Goes on with a prompt that the backend prepared; rejects when it can't be sent. */
  sendContinuationPrompt: (session: PageAiSession, prompt: string) => Promise<void>
  markSendFailed: (session: PageAiSession, error: unknown) => false
  clearResendError: (session: PageAiSession | undefined) => true
}

interface Submission extends PromptSendOptions {
  prompt: string
  attachments: AiAttachment[]
  displayText: string
  historyText: string
  submittedAtMs: number
  interactive: boolean
}

type Shown = Pick<Submission, 'attachments' | 'displayText' | 'displaySegments' | 'submittedAtMs'>

/** A prompt whose thread is still on its way. */
interface WaitingPrompt {
  threadId: string
  stop: () => void
}

const orElse = (text: string | undefined, other: string) => (text?.trim() ? text : other)

export function createSendPrompts(context: AiContext): SendPrompts {
  const { state, ai, inflight, syncPaneStatusesAround: synced } = context
  const waitingPrompts = new Set<WaitingPrompt>()

  function recordHistory(session: PageAiSession, text: string): void {
    const kind = session.purpose === 'appAiPrompt' ? 'appAiPrompt' : 'aiPane'
    session.promptHistory = pushPromptHistory(kind, text)
  }
  function markSendFailed(session: PageAiSession, error: unknown): false {
    console.error('[ai-session] send failed:', error)
    Object.assign(session, { error: toErrorMessage(error), errorRecovery: 'resend' })
    return false
  }
  function clearResendError(session: PageAiSession | undefined): true {
    if (session?.errorRecovery === 'resend') Object.assign(session, { error: null, errorRecovery: null })
    return true
  }

  /**
   * The thread of a session that isn't there yet, asked for once more if it didn't come. An agent of the page's own
   * would answer as well, but what it says is gone with the page.
   */
  async function bringThread(key: string, { threadId }: PageAiSession): Promise<PageAiSession | null> {
    const find = () =>
      state.aiSessions[key] ?? Object.values(state.aiSessions).find(other => other.threadId === threadId)
    await inflight.get(key)?.catch(() => {})
    const session = find()
    if (!session || isAiSessionView(session)) return session ?? null
    if (!ai.ensureWorktreeTarget(key, session)) return null
    const isShown = !!session.optimisticSubmittedTurn
    Object.assign(session, { status: isShown ? 'submitted' : 'ready', error: null, errorRecovery: null })
    try {
      await ai.ensureBackendSessionView(key, session)
      return find() ?? null
    } catch (error) {
      ai.markRecoveryFailed(key, error)
      return null
    }
  }
  /** Shows a prompt until the returned function is called. */
  function showWaitingPrompt(session: PageAiSession, waiting: Shown): () => void {
    if (session.optimisticSubmittedTurn) return () => {}
    const { userTurnId } = showOptimisticTurn(session, waiting)
    return () => {
      const now = Object.values(state.aiSessions).find(
        ({ optimisticSubmittedTurn: shown }) => shown?.userTurnId === userTurnId,
      )
      if (now?.status === 'submitted')
        Object.assign(now, { status: backendStatusOf(now), turnStartedAtMs: null })
      if (now) now.optimisticSubmittedTurn = null
    }
  }
  /** The record to send with. A prompt for a thread that is still on its way shows meanwhile. */
  async function findSession(
    key: string,
    displayText: string,
    attachments: AiAttachment[],
    { displaySegments }: PromptSendOptions,
  ): Promise<PageAiSession | null> {
    if (!state.aiSessions[key]) await ai.hydrateAiSessionView(key)
    const held = state.aiSessions[key]
    if (!held || isAiSessionView(held) || held.purpose !== 'default') return held ?? null
    const waiting = { displayText, displaySegments, attachments, submittedAtMs: Date.now() }
    const takeBack = showWaitingPrompt(held, waiting)
    const { threadId } = held
    let entry: WaitingPrompt | undefined
    const stopped = new Promise<null>(resolve => {
      waitingPrompts.add((entry = { threadId, stop: () => resolve(null) }))
    })
    const thread = await Promise.race([bringThread(key, held), stopped])
    waitingPrompts.delete(entry!)
    takeBack()
    return thread
  }

  /** The fields that both an immediate prompt and one that joins a running turn have. */
  const requestOf = (
    session: PageAiSession,
    {
      prompt,
      attachments,
      displayText,
      historyText,
      contexts,
      displaySegments,
    }: Omit<Submission, 'submittedAtMs' | 'interactive'>,
  ): AiPromptRequest => ({
    prompt,
    attachments: attachments.map(attachmentPayload),
    displayText,
    historyText,
    // It begins a turn, for which this was chosen.
    mode: chosenSettings(session).mode,
    ...(contexts?.length && { contexts }),
    ...(displaySegments && { displaySegments }),
  })

  /** Shows the prompt and an answer that begins. */
  function appendOwnTurns(session: PageAiSession, sent: Submission): void {
    const { attachments, displayText, displaySegments, submittedAtMs } = sent
    session.turns = [
      ...session.turns,
      {
        id: newMessageId(),
        role: 'user',
        streaming: false,
        mode: session.mode,
        submittedAtMs,
        displaySegments,
        items: [
          { kind: 'text', segment: { id: newSegmentId(), text: displayText, streaming: false } },
          ...attachments.map(attachment => ({ kind: 'attachment' as const, attachment })),
        ],
      },
      { id: newMessageId(), role: 'assistant', streaming: true, items: [] },
    ]
    Object.assign(session, { status: 'submitted', error: null, turnStartedAtMs: submittedAtMs })
    startTurnTiming(session, submittedAtMs)
  }
  function showOptimisticTurn(
    session: PageAiSession,
    { attachments, displayText, displaySegments, submittedAtMs }: Shown,
  ): OptimisticSubmittedTurn {
    const turn: OptimisticSubmittedTurn = {
      userTurnId: newMessageId(),
      assistantTurnId: newMessageId(),
      displayText,
      displaySegments,
      attachments: attachments.map(file => ({ ...file })),
      mode: chosenSettings(session).mode,
      submittedAtMs,
      turnCountBeforeSubmit: session.turns.length,
      backendStatus: backendStatusOf(session),
    }
    Object.assign(session, {
      optimisticSubmittedTurn: turn,
      status: 'submitted',
      error: null,
      turnStartedAtMs: submittedAtMs,
    })
    return turn
  }

  async function submit(session: PageAiSession, sent: Submission, shown: OptimisticSubmittedTurn | null) {
    const key = sessionKeyOf(state, session)
    const { threadId } = session
    try {
      if (isAiSessionView(session)) {
        const request: AiPromptRequest = {
          ...requestOf(session, sent),
          recordHistory: true,
          submittedAtMs: sent.submittedAtMs,
          ...(shown && {
            turnIds: { userTurnId: shown.userTurnId, assistantTurnId: shown.assistantTurnId },
          }),
        }
        const reply = await synced(() =>
          sendSessionPromptWithBudgetCheck(state, { threadId, request }, sent.interactive),
        )
        ai.applyPromptReply(key, reply, shown)
      } else {
        Object.assign(session, { status: 'submitted', error: null })
        await ai.ensureBackendSessionStarted(key, session)
        await synced(() =>
          invokeBackend('send_ai_prompt', {
            sessionId: session.backendSessionId!,
            prompt: sent.prompt,
            attachments: sent.attachments.map(attachmentPayload),
            recordUserPrompt: true,
            mode: session.mode,
            submittedAtMs: sent.submittedAtMs,
          }),
        )
      }
      return clearResendError(state.aiSessions[key])
    } catch (error) {
      console.error('[ai-session] send failed:', error)
      const now = state.aiSessions[key]
      if (!now) return false
      Object.assign(now, {
        optimisticSubmittedTurn: null,
        status: 'error',
        error: toErrorMessage(error),
        errorRecovery: 'resend',
        turnStartedAtMs: null,
      })
      discardTurnTiming(now)
      endLastTurn(now)
      return false
    }
  }

  async function submitPromptNow(
    session: PageAiSession,
    prompt: string,
    attachments: AiAttachment[] = [],
    options: PromptSendOptions & { interactive?: boolean } = {},
  ): Promise<boolean> {
    const displayText = orElse(options.displayText, prompt)
    const sent: Submission = {
      ...options,
      prompt,
      attachments,
      displayText,
      historyText: orElse(options.historyText, displayText),
      submittedAtMs: Date.now(),
      interactive: options.interactive ?? false,
    }
    session.recoveredContextMode = 'none'
    if (options.recordHistory ?? true) recordHistory(session, sent.historyText)
    const isFirst = session.turns.length === 0
    dropCompletedPlanEntries(session)
    const shown = isAiSessionView(session) ? showOptimisticTurn(session, sent) : null
    if (!shown) appendOwnTurns(session, sent)
    const isSent = await submit(session, sent, shown)
    if (isSent && isFirst && session.purpose === 'default')
      void generateAiThreadTitle(state)(session, displayText)
    return isSent
  }

  async function compactContextIfNeeded(session: PageAiSession): Promise<void> {
    const { backendSessionId: sessionId, contextUsedTokens: used, contextSize: size } = session
    if (!sessionId || used === null || !size || used / size < AUTO_COMPACT_THRESHOLD) return
    try {
      const { compacted, eventId } = await invokeBackend('compact_ai_session_context', { sessionId })
      if (!compacted) return
      if (eventId) {
        session.turns = [...session.turns]
        reduceSessionEvent(session, { kind: 'context-compacted', eventId, source: 'app' })
      }
      ai.resetBackendSession(session)
      Object.assign(session, { contextUsedTokens: null, contextSize: null })
    } catch (error) {
      console.warn('[ai-session] context compaction failed:', error)
    }
  }

  /** Hands a prompt to a turn that runs. */
  async function join(
    session: PageAiSession,
    prompt: string,
    attachments: AiAttachment[],
    options: PromptSendOptions,
    queuePolicy: 'queue' | 'steer' | 'interrupt',
  ): Promise<boolean> {
    const key = sessionKeyOf(state, session)
    const displayText = orElse(options.displayText, prompt)
    const historyText = orElse(options.historyText, displayText)
    const isRecorded = queuePolicy !== 'queue' || (options.recordHistory ?? true)
    if (isRecorded) recordHistory(session, historyText)
    const request: AiPromptRequest = {
      ...requestOf(session, { ...options, prompt, attachments, displayText, historyText }),
      queuePolicy,
      recordHistory: isRecorded,
    }
    try {
      const { threadId } = session
      const reply = await synced(() =>
        sendSessionPromptWithBudgetCheck(state, { threadId, request }, queuePolicy !== 'queue'),
      )
      ai.applyPromptReply(key, reply)
      return clearResendError(state.aiSessions[key])
    } catch (error) {
      return markSendFailed(state.aiSessions[key] ?? session, error)
    }
  }
  function queueOwnPrompt(
    session: PageAiSession,
    prompt: string,
    attachments: AiAttachment[],
    options: PromptSendOptions,
    kind: QueuedPrompt['kind'],
  ): void {
    const text = orElse(options.displayText, prompt)
    const waiting: QueuedPrompt = {
      id: newQueuedPromptId(),
      text,
      displaySegments: options.displaySegments,
      modelText: prompt === text ? null : prompt,
      kind,
      attachments,
    }
    if (options.recordHistory ?? true) recordHistory(session, orElse(options.historyText, text))
    const { queuedPrompts } = session
    session.queuedPrompts = kind === 'steer' ? [waiting, ...queuedPrompts] : [...queuedPrompts, waiting]
  }

  async function sendAiPrompt(
    key: string,
    prompt: string,
    attachments: AiAttachment[] = [],
    options: PromptSendOptions = {},
  ): Promise<boolean> {
    const session = await findSession(key, orElse(options.displayText, prompt), attachments, options)
    if (!session) return false
    if (isSessionBusy(session)) {
      if (isAiSessionView(session)) return join(session, prompt, attachments, options, 'queue')
      queueOwnPrompt(session, prompt, attachments, options, 'queue')
      return true
    }
    if (session.status === 'awaiting-input' || session.status === 'authenticating') return false
    if (!ai.ensureWorktreeTarget(sessionKeyOf(state, session), session)) return false
    if (!isAiSessionView(session)) await compactContextIfNeeded(session)
    return submitPromptNow(session, prompt, attachments, { ...options, interactive: true })
  }

  return {
    sendAiPrompt,
    async steerAiPrompt(key, prompt, attachments = [], { interrupt = false, ...options } = {}) {
      const displayText = orElse(options.displayText, prompt)
      const session = await findSession(key, displayText, attachments, options)
      if (!session) return false
      if (!isSessionBusy(session)) return sendAiPrompt(key, prompt, attachments, options)
      if (isAiSessionView(session))
        return join(session, prompt, attachments, options, interrupt ? 'interrupt' : 'steer')
      queueOwnPrompt(session, prompt, attachments, { ...options, recordHistory: true }, 'steer')
      await ai.stopAiSession(sessionKeyOf(state, session))
      return true
    },
    stopWaitingPrompts(threadId) {
      for (const waiting of waitingPrompts) if (waiting.threadId === threadId) waiting.stop()
    },
    async drainQueueOnce(session) {
      if (isAiSessionView(session) || session.status !== 'ready') return
      const [next] = session.queuedPrompts
      if (!next || !ai.ensureWorktreeTarget(sessionKeyOf(state, session), session)) return
      session.queuedPrompts = session.queuedPrompts.filter(({ id }) => id !== next.id)
      await compactContextIfNeeded(session)
      const files = next.attachments.map(file => ({ id: newAttachmentId(), previewUrl: null, ...file }))
      await submitPromptNow(session, next.modelText ?? next.text, files, {
        displayText: next.text,
        displaySegments: next.displaySegments,
        recordHistory: false,
      })
    },
    async sendContinuationPrompt(session, prompt) {
      const key = sessionKeyOf(state, session)
      await submitPromptNow(session, prompt)
      const now = state.aiSessions[key]
      if (now?.status === 'error') throw new Error(now.error ?? 'Failed to send AI prompt')
    },
    markSendFailed,
    clearResendError,
  }
}
