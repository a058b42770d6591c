/*
 * Runs a single prompt in a session made for it and resolves to the reply as a string. A request
 * with a `warmupKey` goes to the backend in one call that carries the session's spec, while one
 * without is created, initialized, prompted and closed from here. Both ways share the spec
 * defaults and the budget handling, and a failure reaches the caller as an error with a plain
 * message.
 */
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import { plainFailure, toErrorMessage } from '@shared/errors.ts'
import { createThreadId } from '@shared/ids.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { state } from '@/store/app/state.ts'
import { askOverBudgetInWords } from './budget-check.ts'

export interface EphemeralAiRequest {
  agentId: string
  model: string | null
  cwd: string
  label: string
  threadPrefix: string
  prompt: string
  timeoutMs: number
  purpose: string
  systemPrompt?: string | null
  maxTurns?: number | null
  effort?: string | null
  permissionMode?: string | null
  responseSchema?: unknown
  /** Requests of the same kind share a key. The backend then keeps an agent ready for the next one. */
  warmupKey?: string
  /** The request is part of an action that the user has confirmed, so a spent budget doesn't cause another question. */
  isAgreed?: boolean
  /** Stops the agent, and rejects the request. Only for requests with a `warmupKey`. */
  signal?: AbortSignal
}

export const ephemeralReplyInstruction =
  'Reply with the requested output only. Do not use any tools, do not call any functions, do not read or write files, do not think out loud or explain your reasoning.'

/**
 * For `maxTurns` and `effort`, undefined and null differ: left out, they become 1 and 'off', but
 * an explicit null is passed on. Each call asks for a new thread id, so a run must build its spec
 * once and reuse it.
 */
const specOf = (request: EphemeralAiRequest): AiSessionSpec => ({
  agentId: request.agentId,
  cwd: request.cwd,
  label: request.label,
  model: request.model,
  threadId: `${request.threadPrefix}-${createThreadId()}`,
  purpose: 'ephemeral',
  maxTurns: request.maxTurns === undefined ? 1 : request.maxTurns,
  systemPrompt: request.systemPrompt ?? null,
  effort: request.effort === undefined ? 'off' : request.effort,
  permissionMode: request.permissionMode ?? null,
})

export async function runEphemeralAiRequest(request: EphemeralAiRequest): Promise<string> {
  try {
    return await run(request)
  } catch (error) {
    throw new Error(plainFailure(toErrorMessage(error)), { cause: error })
  }
}
async function run(request: EphemeralAiRequest): Promise<string> {
  const { warmupKey, threadPrefix, prompt, timeoutMs, purpose, responseSchema = null, signal } = request
  const spec = specOf(request)
  const question = { prompt, timeoutMs, purpose, responseSchema }
  // An agreed request carries the override on its first attempt. Otherwise `send` may be called a
  // second time after the user's consent, so it must be repeatable.
  const ask = (send: (more: { budgetOverride?: true }) => Promise<string>) =>
    request.isAgreed ? send({ budgetOverride: true }) : askOverBudgetInWords(state, send)
  if (warmupKey) {
    const warmable = { warmupKey, threadPrefix, spec, ...question }
    const { threadId } = spec
    // A signal that is already aborted doesn't fire `abort` again, so it is checked before the
    // listener is added.
    signal?.throwIfAborted()
    signal?.addEventListener('abort', () => void invokeBackend('stop_ephemeral_ai_request', { threadId }))
    return await ask(more => invokeBackend('run_warmable_ephemeral_ai_request', { ...warmable, ...more }))
  }
  const { id: sessionId } = await invokeBackend('create_ai_session', { spec })
  try {
    await invokeBackend('init_ai_session', { sessionId })
    const { threadId } = spec
    const own = { sessionId, threadId, ...question }
    return await ask(more => invokeBackend('send_ai_prompt_and_collect', { ...own, ...more }))
  } finally {
    // Also runs if initializing or sending failed. It isn't awaited, so closing neither delays the
    // reply nor hides the first error.
    invokeBackend('close_ai_session', { sessionId }).catch(() => {})
  }
}

export async function prewarmEphemeralAiRequest(
  request: EphemeralAiRequest & { warmupKey: string },
): Promise<void> {
  const { warmupKey, threadPrefix } = request
  await invokeBackend('prewarm_ephemeral_ai_request', { warmupKey, threadPrefix, spec: specOf(request) })
}
