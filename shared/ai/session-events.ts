import type { AiUsageWindow } from '../contract/ai-usage.ts'
import type { AgentConfigOption, AvailableCommand } from './agent-options.ts'
import type { AiAttachment, AttachmentPayload } from './prompt-records.ts'
import type {
  AiSubagent,
  AskUserQuestion,
  FileDiff,
  FileLocation,
  PendingClientTool,
  PendingInputKind,
  PendingPermission,
  PlanEntry,
  QuestionAnswers,
  TurnCompletionStats,
} from './session-records.ts'
import type { ToolFinding } from './turn-origins.ts'

interface ToolDetails {
  toolId: string
  input?: string
  displayInput?: string | null
  toolKind?: string | null
  locations?: FileLocation[]
  diffs?: FileDiff[]
  atMs?: number
  exitCode?: number
  images?: AiAttachment[]
  findings?: ToolFinding[]
}
interface Usage {
  usedTokens?: number
  contextSize?: number
  inputTokens?: number
  outputTokens?: number
  thoughtTokens?: number
  cachedReadTokens?: number
  cachedWriteTokens?: number
  costUsd?: number
  /** Usage limits of the subscription that pays for the agent. */
  planWindows?: AiUsageWindow[]
}

/** Error of an agent that reached its limit of steps. Also compared, to recognize that case. */
export const OUT_OF_TURNS = 'The agent took as many steps as it may in one turn. Send "continue" to go on.'

export type AiSessionEvent =
  | { kind: 'authenticating' }
  | { kind: 'init'; sessionId: string }
  | { kind: 'context-restored'; mode: string }
  | { kind: 'context-compacted'; eventId: string; source: 'agent' | 'app' }
  | {
      kind: 'user-prompt'
      text: string
      mode?: string
      submittedAtMs?: number
      attachments: Omit<AttachmentPayload, 'dataBase64'>[]
    }
  | { kind: 'text-delta' | 'text-complete' | 'reasoning-delta' | 'reasoning-complete'; text: string }
  | (ToolDetails & { kind: 'tool-start'; toolName: string; displayName?: string; output?: unknown })
  | (ToolDetails & {
      kind: 'tool-complete'
      output: unknown
      success: boolean
      outcome?: 'declined' | 'cancelled'
    })
  | {
      kind: 'question-request'
      requestId: string
      source?: string
      subagentSessionId?: string
      message?: string | null
      questions: AskUserQuestion[]
      answers?: QuestionAnswers
      toolCallId?: string
      createdAtMs?: number
    }
  | { kind: 'question-complete'; elicitationId: string }
  | {
      kind: 'plan-request'
      requestId: string
      planText: string
      allowedPrompts?: unknown[]
      recoverable?: boolean
    }
  | ({ kind: 'permission-request' } & Pick<
      PendingPermission,
      'requestId' | 'toolTitle' | 'toolKind' | 'options' | 'toolCallId' | 'subagentSessionId' | 'createdAtMs'
    > &
      Partial<Pick<PendingPermission, 'toolDisplayTitle' | 'toolContent' | 'detail' | 'planApproval'>>)
  | {
      kind: 'pending-input-resolved'
      inputKind: PendingInputKind
      requestId: string
      reason: string
      resolvedBy?: { kind: string }
      /** The allowed call, which starts only now, so that the person's time to answer isn't counted. */
      begins?: { toolId: string; atMs: number }
    }
  | { kind: 'turn-complete'; inputTokens: number; outputTokens: number; costUsd: number }
  | { kind: 'done'; reason: string; costUsd?: number }
  | { kind: 'error'; message: string }
  | { kind: 'plan-update'; entries: PlanEntry[] }
  | { kind: 'mode-update'; modeId: string }
  | { kind: 'config-options-update'; configOptions: AgentConfigOption[] }
  | { kind: 'available-commands-update'; availableCommands: AvailableCommand[] }
  /** A sub-agent was started, or something about it has changed. */
  | ({ kind: 'subagent' } & Pick<AiSubagent, 'sessionId' | 'canCancel'> &
      Partial<Pick<AiSubagent, 'title' | 'description' | 'state'>>)
  /** An event in a sub-agent's own session. */
  | { kind: 'subagent-update'; sessionId: string; event: AiSessionEvent }
  /** A message to a sub-agent. `peerSessionId` is the agent that has sent it. */
  | { kind: 'session-message'; messageId: string; text: string; peerSessionId?: string }
  | ({ kind: 'turn-stats'; turnId?: string } & Partial<TurnCompletionStats>)
  | ({ kind: 'usage-update' } & Usage)
  /** The agent asks the page to do something, or no longer needs the answer. */
  | ({ kind: 'client-tool-call'; threadId: string } & PendingClientTool)
  | { kind: 'client-tool-ended'; requestId: string }
  | {
      kind: 'agent-notification'
      notification: { id: string; title: string; body?: string; urgency?: string }
    }
