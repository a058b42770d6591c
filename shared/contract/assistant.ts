import type { PendingClientTool } from '../ai/session-records.ts'
import type { Command } from './define.ts'

/** Content that an agent gets without changes. */
export type ToolContent =
  | { type: 'text'; text: string }
  /** Base64. */
  | { type: 'image'; data: string; mimeType: string }
/** The page's answer to a tool call of an agent. */
export interface ClientToolResult {
  success: boolean
  output: unknown
  /** Null if it succeeded. */
  error: string | null
  content?: ToolContent[]
}
export interface OpenClientToolCall extends PendingClientTool {
  sessionId: string
  threadId: string
  /** Whether a page already handles the call. */
  isTaken: boolean
}
/** The question to the person before something irreversible is done. */
export interface ClientToolConfirmation {
  title: string
  summary: string
  details: { label: string; value: string }[]
  /** The agent's original request. */
  technicalInput: Record<string, unknown> | null
  /** If this has changed when the person confirms, the call fails. */
  precondition?: Record<string, unknown> | null
}

export interface AssistantCommands {
  list_ai_client_tool_calls: Command<null, OpenClientToolCall[]>
  /** True for the first page that asks, if the agent is still waiting. */
  take_ai_client_tool_call: Command<{ requestId: string }, boolean>
  ask_for_ai_client_tool_call: Command<
    { requestId: string; question: { title: string; summary: string } },
    null
  >
  respond_ai_client_tool: Command<{ sessionId: string; requestId: string; result: ClientToolResult }, null>
  /** The question to the person before stored data is overwritten or deleted; null if nothing would be lost. */
  describe_automation_storage_write: Command<
    { input: Record<string, unknown> },
    ClientToolConfirmation | null
  >
  run_automation_storage_write: Command<
    { input: Record<string, unknown>; precondition: Record<string, unknown> | null },
    Record<string, unknown>
  >
}
