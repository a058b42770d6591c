import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { ClientToolConfirmation, OpenClientToolCall } from '@shared/contract/assistant.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { shallowRef } from 'vue'
import { isBrowserToolName } from '@/model/ai/tools/tool-families.ts'
import { genericToolConfirmation } from '@/model/assistant/client-tool.ts'
import { isArtifactClientTool } from '@/model/library/artifact-tool-names.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { state } from '../app/state.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import { runPageTool } from '../browser-views/browser-client-tools.ts'
import { runBrowserTool } from '../browser-views/browser-tools.ts'
import { runArtifactClientTool } from '../library/artifact-client-tools.ts'
import { useVelmora } from '../useVelmora.ts'
import { canUseAppAiAssistant, REMOTE_APP_AI_DISABLED } from './assistant-access.ts'
import { tellHiddenQuestions } from './hidden-questions.ts'
import { createClientToolContext } from './client-tool-context.ts'
import { findClientTool } from './client-tool-lookup.ts'
import { type AgreedClientToolCall, createClientToolExecutor, refusal } from './client-tool-executor.ts'

export type ClientToolCallEvent = Extract<AiSessionEvent, { kind: 'client-tool-call' }>
export interface PendingClientToolCall extends AgreedClientToolCall {
  threadId: string
  toolName: string
  confirmation: ClientToolConfirmation
}

export interface AppAiClientTools {
  dispatchClientTool: (
    threadId: string,
    backendSessionId: string,
    event: Omit<ClientToolCallEvent, 'kind'>,
  ) => Promise<void>
  /** The question to show in a thread. It may also belong to the assistant that accompanies the thread. */
  pendingConfirmationFor: (threadId: string) => PendingClientToolCall | null
  confirm: (threadId: string) => Promise<void>
  cancel: (threadId: string) => Promise<void>
  /** Call when the agent no longer waits for the result. */
  dropCall: (requestId: string) => void
  clearThread: (threadId: string) => void
  takeOpenCalls: () => Promise<void>
  clearAll: () => void
}

function createClientToolHost(): AppAiClientTools {
  const isWanted = (requestId: string) => live.has(requestId)
  const { respondToolResult, runToolHandler, sendUnsent } = createClientToolExecutor(isWanted)
  const pending = shallowRef<ReadonlyMap<string, PendingClientToolCall>>(new Map())
  /** Thread ids by request id. `dispatched` has all calls, `live` those that still need a result. */
  const dispatched = new Map<string, string>()
  const live = new Map<string, string>()

  function keepPending(isKept: (call: PendingClientToolCall) => boolean): void {
    if ([...pending.value.values()].every(isKept)) return
    pending.value = new Map([...pending.value].filter(([, call]) => isKept(call)))
  }
  function clearAll(): void {
    pending.value = new Map()
    dispatched.clear()
    live.clear()
  }
  onAppStateReset(state, clearAll, { detached: true })
  tellHiddenQuestions(() => pending.value.values())

  function pendingConfirmationFor(threadId: string): PendingClientToolCall | null {
    const calls = [...pending.value.values()]
    const of = (id: string) => calls.find(call => call.threadId === id)
    return of(threadId) ?? of(`orvo-companion:${threadId}`) ?? null
  }
  /** Returns the call that waits for confirmation, and removes it immediately, so that a second click can't answer it again. */
  function takePending(threadId: string): PendingClientToolCall | null {
    const call = pendingConfirmationFor(threadId)
    if (call) keepPending(other => other !== call)
    return call
  }

  async function dispatchClientTool(
    threadId: string,
    backendSessionId: string,
    { input, mayRun = false, requestId, toolName, toolTitle }: Omit<ClientToolCallEvent, 'kind'>,
  ): Promise<void> {
    const isForArtifact = isArtifactClientTool(toolName)
    if (isForArtifact || isBrowserToolName(toolName)) {
      // Only the window on the computer has browser and artifact panes.
      if (dispatched.has(requestId) || isRemoteControlClient()) return
      dispatched.set(requestId, threadId)
      const isOurs = await invokeBackend('take_ai_client_tool_call', { requestId }).catch(() => false)
      if (!isOurs) return
      const run = isForArtifact ? runArtifactClientTool : runBrowserTool
      const result = await runPageTool(threadId, backendSessionId, toolName, input, run)
      return respondToolResult(backendSessionId, requestId, result)
    }
    // Paired devices get these events even if they aren't allowed to use the assistant.
    if (dispatched.has(requestId) || !canUseAppAiAssistant(state.settings)) return
    dispatched.set(requestId, threadId)
    live.set(requestId, threadId)
    const fail = (error: string) => respondToolResult(backendSessionId, requestId, refusal(error))
    try {
      const tool = await findClientTool(toolName)
      if (!tool) return await fail(`Unknown client tool: ${toolName}`)
      const confirmation = tool.describeConfirmation
        ? await tool.describeConfirmation(
            input,
            createClientToolContext(backendSessionId, useVelmora(), () => isWanted(requestId), mayRun),
          )
        : tool.destructive
          ? genericToolConfirmation(toolTitle || toolName, tool.description, input)
          : null
      if (live.get(requestId) !== threadId) return
      const call = { backendSessionId, requestId, tool, input, mayRun }
      if (!confirmation) return await runToolHandler(call)
      pending.value = new Map(pending.value).set(requestId, { ...call, threadId, toolName, confirmation })
      const { summary, title } = confirmation
      await invokeBackend('ask_for_ai_client_tool_call', { requestId, question: { title, summary } })
    } catch (error) {
      await fail(toErrorMessage(error))
    }
  }

  return {
    dispatchClientTool,
    pendingConfirmationFor,
    async confirm(threadId) {
      const call = takePending(threadId)
      if (!call) return
      if (canUseAppAiAssistant(state.settings)) await runToolHandler(call)
      else await respondToolResult(call.backendSessionId, call.requestId, refusal(REMOTE_APP_AI_DISABLED))
    },
    async cancel(threadId) {
      const call = takePending(threadId)
      if (!call) return
      const reason = canUseAppAiAssistant(state.settings)
        ? 'User cancelled the action'
        : REMOTE_APP_AI_DISABLED
      await respondToolResult(call.backendSessionId, call.requestId, refusal(reason))
    },
    dropCall(requestId) {
      live.delete(requestId)
      keepPending(call => call.requestId !== requestId)
    },
    clearThread(threadId) {
      keepPending(call => call.threadId !== threadId)
      for (const known of [dispatched, live])
        for (const [requestId, owner] of known) if (owner === threadId) known.delete(requestId)
    },
    async takeOpenCalls() {
      const calls = await invokeBackend('list_ai_client_tool_calls')
      function take({ isTaken, sessionId, ...call }: OpenClientToolCall): Promise<void> {
        const { requestId, threadId } = call
        // The connection was lost before this page had reserved the call, so it may be dispatched again.
        if (!isTaken && !pending.value.has(requestId)) dispatched.delete(requestId)
        if (!isTaken) return dispatchClientTool(threadId, sessionId, call)
        if (dispatched.has(requestId)) return sendUnsent(sessionId, requestId)
        // Another page had reserved the call and was closed, so its result is unknown.
        const reason = 'The window closed while this ran. Look at what was done before you try again.'
        return respondToolResult(sessionId, requestId, refusal(reason))
      }
      await Promise.all(calls.map(take))
    },
    clearAll,
  }
}

let host: AppAiClientTools | undefined
export const useAppAiClientTools = (): AppAiClientTools => (host ??= createClientToolHost())
