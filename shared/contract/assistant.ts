import type { PendingClientTool } from '../ai/session-records.ts'
import type { Command } from './define.ts'

/** What an agent reads or sees as it stands. */
export type ToolContent =
  | { type: 'text'; text: string }
  /** In base64. */
  | { type: 'image'; data: string; mimeType: string }
/** What the page answers to a call of an agent. */
export interface ClientToolResult {
  success: boolean
  output: unknown
  /** Null when it was done. */
  error: string | null
  content?: ToolContent[]
}
export interface OpenClientToolCall extends PendingClientTool {
  sessionId: string
  threadId: string
  /** A page has begun with it. */
  isTaken: boolean
}
/** What a person is told before something is done that can't be taken back. */
export interface ClientToolConfirmation {
  title: string
  summary: string
  details: { label: string; value: string }[]
  /** What the agent asked for, word by word. */
  technicalInput: Record<string, unknown> | null
  /** What must still hold when the person has agreed. */
  precondition?: Record<string, unknown> | null
}

/** Commands of this area. */
export interface AssistantCommands {
  list_ai_client_tool_calls: Command<null, OpenClientToolCall[]>
  /** True for the first page that asks, while the agent still waits. */
  take_ai_client_tool_call: Command<{ requestId: string }, boolean>
  /** The person is asked whether the call may be done. */
  ask_for_ai_client_tool_call: Command<
    { requestId: string; question: { title: string; summary: string } },
    null
  >
  respond_ai_client_tool: Command<{ sessionId: string; requestId: string; result: ClientToolResult }, null>
  /** Null when nothing that is there would be lost. */
  describe_automation_storage_write: Command<
    { input: Record<string, unknown> },
    ClientToolConfirmation | null
  >
  run_automation_storage_write: Command<
    { input: Record<string, unknown>; precondition: Record<string, unknown> | null },
    Record<string, unknown>
  >
}
