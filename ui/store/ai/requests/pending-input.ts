import type { AiAttachment, RefusedRequest } from '@shared/ai/prompt-records.ts'
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type {
  AiSessionView,
  PendingPermission,
  PendingPlan,
  PendingQuestion,
  QuestionAnswers,
} from '@shared/ai/session-records.ts'
import { isPendingInput } from '@shared/ai/session-status.ts'
import type { PlanContinuation, PlanContinuationRequest } from '@shared/contract/ai.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { watch } from 'vue'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { listGivenAnswers } from '@/model/ai/requests/ask-user-answers.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { AiContext } from '../ai-context.ts'
import type { PromptSendOptions } from '../prompts/prompt-sender.ts'

const REDIRECT_TIMEOUT_MS = 10_000

/** The user's answers to requests of an agent. Each function rejects if the answer can't be delivered. */
export interface PendingInputResponders {
  respondPermission: (key: string, optionId: string, requestId?: string) => Promise<void>
  dismissPermission: (key: string, requestId?: string) => Promise<void>
  approvePlan: (key: string) => Promise<void>
  dismissPlan: (key: string) => Promise<void>
  dismissQuestion: (key: string, requestId?: string) => Promise<void>
  updatePendingQuestionAnswers: (key: string, answers: QuestionAnswers, requestId?: string) => void
  submitAskUserAnswer: (key: string, requestId?: string) => Promise<void>
  /** Sends a prompt to an agent that waits for answers. Its questions are then refused. Returns whether the prompt was sent. */
  redirectPendingInput: (
    key: string,
    input: {
      text: string
      attachments: AiAttachment[]
      kind?: unknown
      requestId?: unknown
    } & PromptSendOptions,
  ) => Promise<boolean>
}

type Action = 'accept' | 'decline' | 'cancel'
type ContinuationInput = PlanContinuationRequest['pending']

const rejectOptionOf = ({ options }: PendingPermission) =>
  options.find(({ kind }) => kind === 'reject_once') ?? options.find(({ kind }) => kind.startsWith('reject'))

/**
 * If a prompt replaces an agent's questions, the answers that were already given are put before it. They would otherwise be lost.
 */
function withGivenAnswers(
  questions: readonly PendingQuestion[],
  text: string,
  { displaySegments, displayText = text, historyText = text, ...options }: PromptSendOptions,
): PromptSendOptions & { text: string } {
  const given = listGivenAnswers(questions)
    .map(line => `${line}\n`)
    .join('')
  const before = given && `${given}\n`
  return {
    ...options,
    text: before + text,
    displayText: before + displayText,
    historyText,
    ...(displaySegments && { displaySegments: [{ kind: 'text', text: before }, ...displaySegments] }),
  }
}

/** Lists a refusal for each pending request. Recovered permissions need no option, as the agent that asked is gone. */
const listRefusals = ({
  pendingAgentCalls,
  pendingPermissions,
  pendingPlan,
  pendingQuestions,
}: AiSessionView): RefusedRequest[] => [
  ...pendingPermissions.map(permission => ({
    requestId: permission.requestId,
    ...(!permission.recovered && { optionId: rejectOptionOf(permission)?.id }),
  })),
  ...(pendingPlan ? [{ requestId: pendingPlan.toolId }] : []),
  ...pendingAgentCalls.map(({ requestId }) => ({ requestId })),
  ...pendingQuestions.map(question => ({ requestId: pendingQuestionKey(question) })),
]

export function createPendingInputResponders({ state, ai, answers }: AiContext): PendingInputResponders {
  function sessionOf(key: string): PageAiSession {
    const session = state.aiSessions[key]
    if (!session) throw new Error(`AI session not found: ${key}`)
    return session
  }
  const permissionOf = (key: string, requestId?: string) => {
    const pending = state.aiSessions[key]?.pendingPermissions ?? []
    return requestId ? pending.find(permission => permission.requestId === requestId) : pending[0]
  }
  const questionOf = (key: string, requestId?: string) => {
    const pending = state.aiSessions[key]?.pendingQuestions ?? []
    return requestId ? pending.find(question => pendingQuestionKey(question) === requestId) : pending[0]
  }
  /** Whether a new prompt must continue the request, because the agent that asked has ended with its backend. */
  const mustContinue = (key: string, { recovered }: { recovered?: boolean }) =>
    recovered === true && !isAiSessionView(state.aiSessions[key])

  async function respond(
    key: string,
    requestId: string,
    action: Action,
    details: { optionId?: string; answers?: QuestionAnswers; feedback?: string } = {},
  ): Promise<void> {
    const session = sessionOf(key)
    // A thread accepts the answer without a running agent: the backend then starts an agent, and shows its turn. The agent's own
    // session may have ended with the backend while a phone was out of reach.
    const ownId = isAiSessionView(session) ? session.threadId : null
    if (!session.backendSessionId && !ownId) await ai.ensureBackendSessionStarted(key, session)
    const sessionId = ownId ?? state.aiSessions[key]?.backendSessionId
    if (!sessionId) throw new Error('The AI session has no running backend session to answer')
    const { optionId, feedback } = details
    const told = state.aiSessions[key]?.error
    try {
      await invokeBackend('respond_ai_pending_input', {
        sessionId,
        requestId,
        action,
        ...(optionId !== undefined && { optionId }),
        answers: details.answers ?? {},
        ...(feedback !== undefined && { feedback }),
      })
      const now = state.aiSessions[key]
      // Removes the error that was shown before the answer, but not one that occurred meanwhile.
      if (now && now.error === told) now.error = null
    } catch (error) {
      console.error('[ai-session] respondPendingInput failed:', error)
      const held = state.aiSessions[key]
      // Another device may have answered first, and the event about that may not have arrived yet.
      if (isAiSessionView(held) && isPendingInput(held, requestId))
        await ai.refreshAiSessionThread(held.threadId)
      const now = state.aiSessions[key]
      // The status of a thread only comes from the backend, so it isn't changed here. The caller reports that the answer has
      // failed.
      if (now && !isAiSessionView(now)) Object.assign(now, { status: 'error', error: toErrorMessage(error) })
      throw error
    }
  }

  async function prepareContinuation(
    key: string,
    pending: ContinuationInput,
    action: PlanContinuationRequest['action'],
  ): Promise<PlanContinuation> {
    const { provider, mode, configOptions } = sessionOf(key)
    const request = { provider, mode, configOptions, pending, action }
    const reply = await invokeBackend('prepare_ai_plan_continuation', { request })
    if (reply.settingsUpdate) await ai.applyAiSessionSettings(key, reply.settingsUpdate)
    return reply
  }
  async function continuePlan(
    key: string,
    input: ContinuationInput,
    action: PlanContinuationRequest['action'],
  ): Promise<void> {
    const { approved, continuationPrompt } = await prepareContinuation(key, input, action)
    const session = sessionOf(key)
    const answered = input.kind === 'permission' ? input.pending.requestId : null
    const toolId = input.kind === 'plan' ? input.pending.toolId : answered
    Object.assign(session, {
      pendingPermissions: session.pendingPermissions.filter(({ requestId }) => requestId !== answered),
      ...(session.pendingPlan?.toolId === toolId && { pendingPlan: null }),
      ...(!approved && { planEntries: [] }),
      status: 'ready',
      error: null,
    })
    await ai.sendContinuationPrompt(session, continuationPrompt)
  }

  /** Allows a request of a thread that isn't loaded in this page, for example in a list. Lists only offer to allow it once. */
  async function allowOnceBySummary(key: string, optionId: string, requestId?: string): Promise<void> {
    const summary = state.aiThreadSummaries[threadIdOfSessionKey(key) ?? key]
    const pending = summary?.pending.find(
      entry => entry.kind === 'permission' && entry.requestId === requestId,
    )
    if (!pending || pending.allowOnceOptionId !== optionId) return
    const answer = {
      sessionId: summary?.runtimeSessionKey ?? key,
      requestId: pending.requestId,
      action: 'accept',
      optionId,
      answers: {},
    } as const
    await invokeBackend('respond_ai_pending_input', answer)
  }

  async function respondPermission(key: string, optionId: string, requestId?: string): Promise<void> {
    const permission = permissionOf(key, requestId)
    if (!permission) return allowOnceBySummary(key, optionId, requestId)
    const input = { kind: 'permission' as const, pending: permission }
    const action = { kind: 'permissionOption' as const, optionId }
    if (permission.planApproval) {
      if (mustContinue(key, permission)) return continuePlan(key, input, action)
      // Agents leave plan mode through a changed session setting. The answer alone isn't enough.
      if (!permission.recovered) await prepareContinuation(key, input, action)
    }
    await respond(key, permission.requestId, 'accept', { optionId })
  }
  async function dismissPermission(key: string, requestId?: string): Promise<void> {
    const permission = permissionOf(key, requestId)
    if (!permission) return
    if (permission.planApproval && mustContinue(key, permission))
      return continuePlan(key, { kind: 'permission', pending: permission }, { kind: 'dismiss' })
    await respond(key, permission.requestId, 'cancel')
  }
  async function answerPlan(key: string, approved: boolean): Promise<void> {
    const plan: PendingPlan | null | undefined = state.aiSessions[key]?.pendingPlan
    if (!plan) return
    const input = { kind: 'plan' as const, pending: plan }
    const action = { kind: 'nativePlan' as const, approved }
    if (mustContinue(key, plan)) return continuePlan(key, input, action)
    if (approved && !plan.recovered) await prepareContinuation(key, input, action)
    await respond(key, plan.toolId, approved ? 'accept' : 'cancel')
  }
  async function answerQuestion(key: string, question: PendingQuestion | undefined, action: Action) {
    if (!question) return
    const id = pendingQuestionKey(question)
    answers.noteAnswered(question)
    await respond(key, id, action, action === 'accept' ? { answers: question.answers } : {})
    answers.cancel(key, id)
  }

  /** Returns the plan that a plain text would revise. Null if there is none, or if other requests are pending. */
  function planToRevise(session: PageAiSession): { requestId: string; optionId?: string } | null {
    if (!isAiSessionView(session) || session.pendingQuestions.length || session.pendingAgentCalls.length)
      return null
    const { pendingPlan, pendingPermissions } = session
    const [permission] = pendingPermissions
    if (pendingPlan) return permission ? null : { requestId: pendingPlan.toolId }
    if (!permission?.planApproval || pendingPermissions.length > 1) return null
    return { requestId: permission.requestId, optionId: rejectOptionOf(permission)?.id }
  }
  function refuseAll(key: string, session: PageAiSession): Promise<unknown>[] {
    const { pendingPermissions, pendingQuestions, pendingPlan } = session
    return [
      ...pendingPermissions.map(permission => {
        const reject = rejectOptionOf(permission)
        // If the agent that asked is gone, it needs no answer. The new agent just continues with the prompt.
        return reject && !permission.recovered
          ? respondPermission(key, reject.id, permission.requestId)
          : dismissPermission(key, permission.requestId)
      }),
      ...(pendingPlan ? [answerPlan(key, false)] : []),
      ...pendingQuestions.map(question => answerQuestion(key, question, 'cancel')),
    ]
  }
  /**
   * Waits until the session no longer expects an answer; false after a timeout. The watcher is synchronous, as the status may
   * change back within one update.
   */
  function waitWhileAwaitingInput(key: string): Promise<boolean> {
    const isWaiting = () => state.aiSessions[key]?.status === 'awaiting-input'
    if (!isWaiting()) return Promise.resolve(true)
    return new Promise(resolve => {
      const finish = (isOver: boolean) => {
        clearTimeout(timer)
        stop()
        resolve(isOver)
      }
      const timer = setTimeout(() => finish(false), REDIRECT_TIMEOUT_MS)
      const stop = watch(isWaiting, waits => !waits && finish(true), { flush: 'sync' })
    })
  }

  return {
    respondPermission,
    dismissPermission,
    approvePlan: key => answerPlan(key, true),
    dismissPlan: key => answerPlan(key, false),
    dismissQuestion: (key, requestId) => answerQuestion(key, questionOf(key, requestId), 'cancel'),
    submitAskUserAnswer: (key, requestId) => answerQuestion(key, questionOf(key, requestId), 'accept'),
    updatePendingQuestionAnswers(key, given, requestId) {
      const question = questionOf(key, requestId)
      const session = state.aiSessions[key]
      if (!question || !session) return
      session.pendingQuestions = session.pendingQuestions.map(other =>
        other === question ? { ...question, answers: given } : other,
      )
      answers.record(key, pendingQuestionKey(question), given, question.answers)
    },
    async redirectPendingInput(key, { kind: _, requestId: __, text, attachments, ...options }) {
      const session = state.aiSessions[key]
      if (!session) return false
      // Feedback to a plan can only be text, so a prompt with files or contexts is sent as a new prompt.
      const plan = attachments.length || options.contexts?.length ? null : planToRevise(session)
      if (plan) {
        await respond(key, plan.requestId, 'decline', { optionId: plan.optionId, feedback: text })
        return true
      }
      const { text: all, ...sent } = withGivenAnswers(session.pendingQuestions, text, options)
      for (const question of session.pendingQuestions) answers.noteAnswered(question)
      if (isAiSessionView(session)) {
        const inPlaceOf = listRefusals(session)
        return inPlaceOf.length > 0 && ai.steerAiPrompt(key, all, attachments, { ...sent, inPlaceOf })
      }
      const refusals = refuseAll(key, session)
      if (!refusals.length) return false
      await Promise.all(refusals)
      if (!(await waitWhileAwaitingInput(key))) return false
      const status = state.aiSessions[key]?.status
      if (!status || status === 'awaiting-input' || status === 'error') return false
      const send = status === 'ready' ? ai.sendAiPrompt : ai.steerAiPrompt
      return send(key, all, attachments, sent)
    },
  }
}
