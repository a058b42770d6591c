import type { ClientToolConfirmation, ClientToolResult } from '@shared/contract/assistant.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import type { ActivityTarget, ClientTool } from '@/model/assistant/client-tool.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { findPaneWrittenIn, isAtField } from '@/platform/hand.ts'
import { useVelmora } from '../useVelmora.ts'
import { createBackgroundStore } from './background-store.ts'
import { useClientToolActivity } from './client-tool-activity.ts'
import { type ClientToolContext, createClientToolContext } from './client-tool-context.ts'

/**
 * Names of tools that only read. They may run twice, so they needn't be reserved for one page. Reading a global variable is
 * excluded, because it opens the settings.
 */
const READS = /^(?:get|list|search)_(?!global_variable)/
/** Names of tools that move the focus on purpose. */
const TAKES_KEYBOARD = /^(?:focus_|toggle_pane_fullscreen$|open_command_palette$)/
/** Names of tools that open a dialog or the settings, which cover the panes. */
const COVERS_PANES = /^prompt_|_(?:dialog|palette|picker|prompt|settings|templates)$/

const GONE = 'Nothing was done: the agent had stopped waiting.'

export const refusal = (error: string): ClientToolResult => ({ success: false, output: {}, error })

/** A call that may be carried out: nothing had to be asked, or the user has agreed. */
export interface AgreedClientToolCall {
  backendSessionId: string
  requestId: string
  tool: ClientTool<ClientToolContext>
  input: Fields
  /** The agent may run commands without asking the user. */
  mayRun: boolean
  confirmation?: ClientToolConfirmation
}
export interface ClientToolExecutor {
  /**
   * Runs a tool for an agent and sends the result. Does nothing if another page has reserved the call, or if the agent no longer
   * waits.
   */
  runToolHandler: (call: AgreedClientToolCall) => Promise<void>
  /** Sends the result to the agent. Never rejects. */
  respondToolResult: (sessionId: string, requestId: string, result: ClientToolResult) => Promise<void>
  /** Call after a reconnection. If the result couldn't be delivered before, it is sent now. */
  sendUnsent: (sessionId: string, requestId: string) => Promise<void>
}

export function createClientToolExecutor(isWanted: (requestId: string) => boolean): ClientToolExecutor {
  const { beginActivity } = useClientToolActivity()
  const unsent = new Map<string, ClientToolResult>()

  async function respondToolResult(
    sessionId: string,
    requestId: string,
    result: ClientToolResult,
  ): Promise<void> {
    unsent.set(requestId, result)
    try {
      await invokeBackend('respond_ai_client_tool', { sessionId, requestId, result })
      unsent.delete(requestId)
    } catch (error) {
      console.warn('[app-ai-prompt] respond_ai_client_tool failed:', error)
    }
  }
  function targetsOf(
    tool: ClientTool<ClientToolContext>,
    input: Fields,
    context: ClientToolContext,
  ): ActivityTarget[] {
    try {
      return tool.activityTargets?.(input, context) ?? []
    } catch (error) {
      console.warn(`[app-ai-prompt] activity target resolution failed for ${tool.name}:`, error)
      return []
    }
  }
  return {
    respondToolResult,
    async sendUnsent(sessionId, requestId) {
      const result = unsent.get(requestId)
      if (result) await respondToolResult(sessionId, requestId, result)
    },
    async runToolHandler({ backendSessionId: sessionId, confirmation, input, mayRun, requestId, tool }) {
      const isReading = READS.test(tool.name)
      const take = () => invokeBackend('take_ai_client_tool_call', { requestId })
      // Reserves the call for this page. Tries twice: if only the reply was lost, the agent would otherwise wait for minutes.
      if (
        !isReading &&
        !(await take()
          .catch(take)
          .catch(() => false))
      ) {
        if (confirmation)
          useToastQueue().add({ title: GONE, description: confirmation.title, color: 'warning' })
        return
      }
      const store = useVelmora()
      const runner = TAKES_KEYBOARD.test(tool.name) ? store : createBackgroundStore(store)
      const context = createClientToolContext(
        sessionId,
        runner,
        () => isWanted(requestId),
        mayRun,
        confirmation,
      )
      const { focusPane, requestPaneFocus, state } = store
      const writtenIn = !isReading && isAtField() ? findPaneWrittenIn() : null
      const endActivity = beginActivity(targetsOf(tool, input, context))
      let result: ClientToolResult
      try {
        // If the person is typing, their next Enter would confirm the dialog, and stash the changes, for example.
        if (writtenIn && COVERS_PANES.test(tool.name))
          throw new Error('The person is writing, so nothing was opened. Try again later.')
        result = {
          success: true,
          output: (await tool.handler(input, context)) ?? {},
          error: null,
        }
      } catch (error) {
        result = refusal(toErrorMessage(error))
      }
      endActivity()
      // Some tools activate another tab. If the user was typing, the focus returns to their pane. A button in the transcript
      // leads to the pane that the tool opened.
      const left = writtenIn && findPaneNode(state, writtenIn)
      if (left && left.tab.id !== state.activeTabId) {
        focusPane(left.tab.id, writtenIn)
        requestPaneFocus(writtenIn)
      }
      await respondToolResult(sessionId, requestId, result)
    },
  }
}
