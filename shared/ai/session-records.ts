import type { AiMode } from '../ai-modes.ts'
import type { AgentConfigOption, AvailableCommand } from './agent-options.ts'
import type { AiAttachment, AttachmentPayload, PaneContext, PromptDisplaySegment } from './prompt-records.ts'
import type { AgentRun, AiBackgroundTask, AiNextStep } from './thread-work.ts'
import type { AgentSummary, ToolFinding, TurnAuthor, TurnSource } from './turn-origins.ts'

export type AiSessionStatus =
  | 'ready'
  | 'authenticating'
  | 'submitted'
  | 'streaming'
  | 'cancelling'
  | 'awaiting-input'
  | 'error'
export type AiSessionPurpose = 'default' | 'orvo' | 'orvoCompanion' | 'ephemeral' | 'appAiPrompt'
export type UnreadBadge = 'question' | 'completion'
/** How an agent got back what was said before its process was started anew. */
export type RecoveredContextMode = 'none' | 'resumed' | 'replayed' | 'fresh'

export interface TextSegment {
  id: string
  text: string
  streaming: boolean
}
export interface FileLocation {
  path: string
  line?: number | null
}
/** `oldText` is null for a new file. Agents often give only the part of a file that they changed. */
export interface FileDiff {
  path: string
  oldText: string | null
  newText: string
  /** All lines that changed, where the texts are too long to be shown whole. */
  additions?: number
  deletions?: number
}
export interface AiToolCall {
  id: string
  name: string
  displayName?: string
  /** Usually JSON. */
  input: string
  displayInput: string | null
  output: unknown
  /** Null while unknown. */
  success: boolean | null
  streaming: boolean
  kind: string | null
  locations: FileLocation[]
  diffs: FileDiff[]
  startedAtMs?: number
  completedAtMs?: number
  outcome?: 'declined' | 'cancelled'
  terminalExitCode?: number
  findings?: ToolFinding[]
  images?: AiAttachment[]
}

export interface PlanEntry {
  content: string
  status: string
  priority?: string
}
export type AiTurnItem =
  | { kind: 'text' | 'reasoning'; segment: TextSegment }
  | { kind: 'attachment'; attachment: AiAttachment }
  | { kind: 'tool'; call: AiToolCall }
  | {
      kind: 'session-message'
      /** Exchanged between a thread and one of its subagents; the peer is the other end. */
      message: {
        messageId?: string
        peerSessionId?: string
        direction: 'sent' | 'received'
        segment: TextSegment
      }
    }
  | { kind: 'plan-snapshot'; snapshot: { id: string; entries: PlanEntry[] } }
  | { kind: 'agent-runs'; runIds: string[] }

export interface TurnCompletionStats {
  durationMs: number
  inputTokens: number
  outputTokens: number
  costUsd: number
  completedAtMs: number
  toolCallsDurationMs?: number
  thinkingDurationMs?: number
  messageGenerationDurationMs?: number
  provider?: string
  model?: string
  modelName?: string
}

export interface ChangedFile {
  path: string
  kind: 'created' | 'deleted' | 'modified'
  additions: number
  deletions: number
  oldText: string | null
  newText: string
  toolCallIds: string[]
  /** It couldn't be put back with the others. */
  isLeft?: boolean
}
export interface TurnFileChanges {
  id: string
  filesChanged: number
  totalAdditions: number
  totalDeletions: number
  fileList: ChangedFile[]
  completedAtMs: number
  /** The files were put back. */
  reverted?: boolean
}

export interface AiTurn {
  id: string
  /** A system turn marks where the agent compacted what it remembers. */
  role: 'user' | 'assistant' | 'system'
  streaming: boolean
  items: AiTurnItem[]
  mode?: AiMode
  submittedAtMs?: number
  displaySegments?: PromptDisplaySegment[]
  completionStats?: TurnCompletionStats
  fileChanges?: TurnFileChanges | null
  author?: TurnAuthor
  source?: TurnSource
  queueKind?: 'queue' | 'steer'
  stopped?: boolean
  /** It was cut off for the person's next words, which go on with it. */
  steered?: boolean
  /** It was at work as the program ended. */
  stoppedByClosing?: boolean
  /** The agent ended it with an error. */
  failed?: boolean
  /** The agent began the turn by itself, woken by the end of a background task or not. */
  initiatedBy?: 'agent'
  wokenBy?: string
}

/** A session that the agent started for a part of its work. */
export interface AiSubagent {
  sessionId: string
  title: string | null
  description?: string | null
  state?: { kind: 'running' | 'idle' | 'requiresAction'; failed?: boolean; stopReason?: string | null } | null
  canCancel: boolean
  announcedAtMs: number
  stateChangedAtMs: number
  /** The person's turn that it works for. */
  anchorTurnId?: string
  transcript?: { turns: AiTurn[]; currentStreamingText: string }
}

export interface PermissionOption {
  id: string
  title: string
  /** Such as "allow_once" or "reject_always". */
  kind: string
}
export interface PendingPermission {
  requestId: string
  toolTitle: string
  toolDisplayTitle?: string
  toolKind: string
  toolContent: string | null
  detail: { rawInput: string | null; diffs: FileDiff[]; locations: FileLocation[] } | null
  options: PermissionOption[]
  /** Allowing it approves a plan. */
  planApproval: boolean
  toolCallId?: string
  subagentSessionId?: string
  createdAtMs?: number
  /** The agent that asked is gone; an answer goes on with a new prompt. */
  recovered?: boolean
  /** What has changed since it was asked, as the person was told when they allowed it first. */
  news?: string
}

export type QuestionType = 'text' | 'number' | 'integer' | 'boolean' | 'single-select' | 'multi-select'
export type QuestionAnswer = string | number | boolean | string[] | null
export type QuestionAnswers = Record<string, QuestionAnswer>
export interface AskUserOption {
  label: string
  value?: string
  description?: string
  /** Markdown, shown while the option is looked at. */
  preview?: string
}
export interface AskUserQuestion {
  id?: string
  question: string
  header?: string
  type?: QuestionType | 'url'
  options?: AskUserOption[]
  multiSelect?: boolean
  /** The question to which this one takes an answer in the person's own words. */
  customAnswerFor?: string
  required?: boolean
  /** Of a number, or of how many options are chosen. */
  min?: number
  max?: number
  minLength?: number
  maxLength?: number
  pattern?: string
  url?: string
  description?: string
  defaultValue?: unknown
}
export interface PendingQuestion {
  toolId: string
  requestId: string
  source: 'tool' | 'workaround' | 'elicitation'
  subagentSessionId?: string
  message: string | null
  questions: AskUserQuestion[]
  answers: QuestionAnswers
  toolCallId?: string
  createdAtMs?: number
  recovered?: boolean
}
export interface PendingPlan {
  toolId: string
  planText: string
  allowedPrompts?: unknown[]
  recoverable: boolean
  recovered?: boolean
}

export interface QueuedPrompt {
  id: string
  /** What the transcript shows. */
  text: string
  displaySegments?: PromptDisplaySegment[]
  /** What the agent receives where that differs. */
  modelText: string | null
  kind: 'queue' | 'steer'
  attachments: AttachmentPayload[]
  contexts?: PaneContext[]
  mode?: AiMode
  queuedAtMs?: number
  author?: TurnAuthor
  source?: TurnSource
  /** The person sent it although the agent's budget is spent. */
  mayExceedBudget?: true
  /** Why sending it failed; it waits for the person to send it again. */
  dispatchError?: string
  /**
   * The document into which it is being changed, as text; empty until something is. Until that is saved or given up it
   * doesn't go out by itself.
   */
  correction?: string
}

/** What the page keeps of every AI session, and what the backend answers as its view. */
export interface AiSession {
  provider: string
  cwd: string
  /** Differs from `cwd` in a worktree. */
  projectRootPath: string | null
  label: string
  target: 'local' | 'newWorktree'
  threadId: string
  archived: boolean
  /** Names the running agent session in events. */
  backendSessionId: string | null
  /** The agent's own name for the session. */
  cliSessionId: string | null
  status: AiSessionStatus
  turns: AiTurn[]
  currentStreamingText: string
  currentStreamingTextSegmentId: string | null
  currentReasoningText: string
  currentStreamingReasoningSegmentId: string | null
  error: string | null
  totalCostUsd: number
  totalInputTokens: number
  totalOutputTokens: number
  contextUsedTokens: number | null
  contextSize: number | null
  totalThoughtTokens: number
  totalCachedReadTokens: number
  totalCachedWriteTokens: number
  model: string | null
  effort: string | null
  speed: string | null
  mode: AiMode
  permissionMode: string | null
  extendedContext: boolean
  pendingPermissions: PendingPermission[]
  pendingQuestions: PendingQuestion[]
  pendingPlan: PendingPlan | null
  planEntries: PlanEntry[]
  configOptions: AgentConfigOption[]
  availableCommands: AvailableCommand[]
  promptHistory: string[]
  pendingAttachments: AiAttachment[]
  queuedPrompts: QueuedPrompt[]
  unreadBadge: UnreadBadge | null
  turnStartedAtMs: number | null
  recovering: boolean
  recoveredContextMode: RecoveredContextMode
  purpose: AiSessionPurpose
  systemPromptOverride: string | null
}

export interface ComposerDraft {
  text: string
  attachments: AttachmentPayload[]
  /** The editor's own record of the text. */
  document: unknown
}
/** Changes of settings that the agent hasn't taken yet. */
export interface PendingSettings {
  provider?: string
  model?: string | null
  effort?: string | null
  speed?: string | null
  mode?: AiMode
  permissionMode?: string | null
  appliesAt?: 'nextTurn' | 'idle' | 'restart'
  error?: string
}
export interface PendingInputResolution {
  inputKind: PendingInputKind
  requestId: string
  /** "accepted", "rejected", "cancelled" or "stale". */
  reason: string
  /** "user" for the person's own answer, "turn" where the end of a turn overtook the request. */
  resolvedBy: { kind: string }
  resolvedAtMs: number
}
/** Another agent that this one wants to call, if the person lets it. */
export interface PendingAgentCall {
  requestId: string
  callerLabel: string
  callee: AgentSummary
  message: string
  accessSummary: string
  runtimeSummary: string
}
/** What the agent has asked of the application and waits for. */
export interface PendingClientTool {
  requestId: string
  toolName: string
  toolTitle: string
  input: Record<string, unknown>
  /** The page of a paired device does it, from which the person asked. */
  isOnDevice?: true
  /** What the person is asked before it is done. */
  question?: { title: string; summary: string }
  askedAtMs?: number
}
export type PendingInputKind = 'permission' | 'question' | 'plan'

/** An objective that the agent is kept working on across turns. */
export interface ThreadGoal {
  id: string
  objective: string
  status: 'active' | 'paused' | 'blocked' | 'error' | 'completed' | 'ended'
  retryCount?: number
  nextRetryAtMs?: number
  /** Turns since the person began the goal or let it go on. */
  turnCount?: number
  detail?: string
  /** It goes on over every budget that begins anew by then: the person agreed. */
  budgetAgreedUntilMs?: number
}
export interface MessageReaction {
  turnId: string
  emoji: string
  actors: { kind: string; name: string }[]
}

/** A thread as the backend owns it: changed only by whole views and patches at revisions. */
export interface AiSessionView extends AiSession {
  /** Grows with every change; a new `viewEpoch` starts a new series. */
  revision: number
  viewEpoch: number
  composer: ComposerDraft
  pendingAgentCalls: PendingAgentCall[]
  pendingClientTool: PendingClientTool | null
  pendingSettings: PendingSettings | null
  lastPendingInputResolution: PendingInputResolution | null
  backgroundTasks: AiBackgroundTask[]
  subagents: AiSubagent[]
  agentRuns: AgentRun[]
  messageReactions: MessageReaction[]
  nextStep: AiNextStep | null
  goal: ThreadGoal | null
  dispatchingPrompts: QueuedPrompt[]
  agent: AgentSummary | null
  origin: unknown
  link: { kind: string; [detail: string]: unknown } | null
  approvedPlan: { planText: string } | null
  /** The program had an agent look into something here; people read along, and write elsewhere. */
  automatedReadOnly: boolean
}
