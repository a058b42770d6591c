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
export type AiSessionPurpose = 'default' | 'orvo' | 'orvoCompanion' | 'ephemeral' | 'appAiPrompt' | 'probe'
export type UnreadBadge = 'question' | 'completion'
/** How an agent got the earlier conversation after its process was restarted. */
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
/** `oldText` is null for a new file. Agents often report only the changed part of a file. */
export interface FileDiff {
  path: string
  oldText: string | null
  newText: string
  /** How many lines changed, for texts that are too long to be shown completely. */
  additions?: number
  deletions?: number
}
export interface AiToolCall {
  id: string
  name: string
  displayName?: string
  /** The call's arguments, usually as JSON. */
  input: string
  displayInput: string | null
  output: unknown
  /** Null unless the call has finished. */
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
      /** A message between a thread and one of its subagents; `peerSessionId` is the other side. */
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
  /** Path before the turn, if the file was renamed. */
  oldPath?: string
  kind: 'created' | 'deleted' | 'modified'
  additions: number
  deletions: number
  oldText: string | null
  newText: string
  toolCallIds: string[]
  /**
   * True if the file changed during the turn, but not by an edit that the agent has reported: a command or the person may have
   * changed it.
   */
  isUnreported?: boolean
  /** True if an undo of the turn hasn't restored this file. */
  isLeft?: boolean
}
/** File in which somebody else than the agent may have written. Its texts are the one before the turn and the current one. */
export interface UnclearFile extends ChangedFile {
  /** Digest of the current text. The person's choice is only valid for this text. */
  seen: string
  /** True if somebody has written to the file since the turn's end. */
  isChangedSince: boolean
  /** True if the current text is in git, or the file only got another name. So nothing is lost when the old text is put back. */
  losesNothing: boolean
}
export interface UndoChoice extends Pick<UnclearFile, 'path' | 'seen'> {
  putsBack: boolean
}
/**
 * Result of undoing a turn's file changes. If `unclear` lists files, nothing was restored yet, and the person has to decide about
 * these first.
 */
export interface UndoneFiles {
  unclear: UnclearFile[]
  /** Number of restored files. */
  restored: number
  /** Files that still differ from their state before the turn. */
  left: string[]
  /** Branch that was checked out at the turn's end, if it is another one now. */
  otherBranch?: string
}
export interface TurnFileChanges {
  id: string
  filesChanged: number
  totalAdditions: number
  totalDeletions: number
  fileList: ChangedFile[]
  completedAtMs: number
  /** Number of other files that changed during the turn. They aren't listed if there are too many. */
  unlisted?: number
  /** Branch that was checked out at the turn's end. Empty if there was none. */
  branch?: string
  /** Whether the files were restored. */
  reverted?: boolean
}

export interface AiTurn {
  id: string
  /** A system turn marks a compaction of the agent's context. */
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
  /** The turn was interrupted by the person's next prompt, which continues it. */
  steered?: boolean
  /** The turn was running when the program ended. */
  stoppedByClosing?: boolean
  failed?: boolean
  /** Why the turn has failed. The session's own error is gone once the next turn begins. */
  error?: string
  /** The agent started the turn itself, for example after a background task ended. */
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
  /** The prompt that the subagent works on. */
  anchorTurnId?: string
  transcript?: { turns: AiTurn[]; currentStreamingText: string }
}

export interface PermissionOption {
  id: string
  title: string
  /** For example "allow_once" or "reject_always". */
  kind: string
}
export interface PendingPermission {
  requestId: string
  toolTitle: string
  /** The tool's name in words, if the agent gives only a technical one as the title. */
  toolDisplayTitle?: string
  toolKind: string
  toolContent: string | null
  detail: { rawInput: string | null; diffs: FileDiff[]; locations: FileLocation[] } | null
  options: PermissionOption[]
  planApproval: boolean
  toolCallId?: string
  subagentSessionId?: string
  createdAtMs?: number
  /** The agent that asked has ended, so the answer is sent with a new prompt. */
  recovered?: boolean
  /** Changes since the request. The person was shown this when they first allowed it. */
  news?: string
}

export type QuestionType = 'text' | 'number' | 'integer' | 'boolean' | 'single-select' | 'multi-select'
export type QuestionAnswer = string | number | boolean | string[] | null
export type QuestionAnswers = Record<string, QuestionAnswer>
export interface AskUserOption {
  label: string
  value?: string
  description?: string
  /** Markdown, shown for the selected option. */
  preview?: string
}
export interface AskUserQuestion {
  id?: string
  question: string
  header?: string
  type?: QuestionType | 'url'
  options?: AskUserOption[]
  multiSelect?: boolean
  /** Id of the question for which this one takes a free-text answer. */
  customAnswerFor?: string
  required?: boolean
  /** Limits of a number, or of the number of selected options. */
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
  /** The text shown in the transcript. */
  text: string
  displaySegments?: PromptDisplaySegment[]
  /** The text for the agent, if it differs. */
  modelText: string | null
  kind: 'queue' | 'steer'
  attachments: AttachmentPayload[]
  contexts?: PaneContext[]
  mode?: AiMode
  queuedAtMs?: number
  author?: TurnAuthor
  source?: TurnSource
  /** The person sent it although the agent's budget is used up. */
  mayExceedBudget?: true
  /** The person has changed or sent this prompt of an agent themselves, so that agent's rights no longer matter. */
  isAgreed?: true
  /** Why the prompt wasn't sent (see `held-prompts.ts`). It then waits until the person sends it. */
  dispatchError?: string
  /**
   * The edited version as the editor's document, empty before the first change. The prompt isn't sent until the edit is saved or
   * discarded.
   */
  correction?: string
}

/** An AI session as the page keeps it. The backend's view is based on it. */
export interface AiSession {
  provider: string
  cwd: string
  /** Differs from `cwd` in a worktree. */
  projectRootPath: string | null
  label: string
  target: 'local' | 'newWorktree'
  threadId: string
  archived: boolean
  /** Identifies the running agent session in events. */
  backendSessionId: string | null
  /** The agent's own id of the session. */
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
  /** The editor's own document for the text. */
  document: unknown
}
/** Changed settings that the agent hasn't applied yet. */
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
  /** "user" if the person answered, "turn" if the turn ended first. */
  resolvedBy: { kind: string }
  resolvedAtMs: number
}
/** A call to another agent that needs the person's permission. */
export interface PendingAgentCall {
  requestId: string
  callerLabel: string
  callee: AgentSummary
  message: string
  accessSummary: string
  runtimeSummary: string
}
/** A request of the agent to the application, which waits for the result. */
export interface PendingClientTool {
  requestId: string
  toolName: string
  toolTitle: string
  input: Record<string, unknown>
  /** The agent may run commands without asking the person, so the page needn't ask about them either. */
  mayRun?: boolean
  /** The request is handled by the page of a paired device, from which the person sent the prompt. */
  isOnDevice?: true
  /** The question to the person before the request is handled. */
  question?: { title: string; summary: string }
  askedAtMs?: number
}
export type PendingInputKind = 'permission' | 'question' | 'plan'

/** A goal on which the agent keeps working over several turns. */
export interface ThreadGoal {
  id: string
  objective: string
  status: 'active' | 'paused' | 'blocked' | 'error' | 'completed' | 'ended'
  retryCount?: number
  nextRetryAtMs?: number
  /** Turns since the person started or resumed the goal. */
  turnCount?: number
  detail?: string
  /** The agent waits for a background command or a monitor, and is prompted again after that. */
  waits?: true
  /** The person agreed that the goal exceeds budgets until this time. */
  budgetAgreedUntilMs?: number
}
export interface MessageReaction {
  turnId: string
  emoji: string
  actors: { kind: string; name: string }[]
}

/** A thread as the backend stores it. Pages get complete views, and patches between revisions. */
export interface AiSessionView extends AiSession {
  /** Increases with every change. A new `viewEpoch` starts counting again. */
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
  /** Prompts that were added to the running turn. The agent reads them after its current step. */
  dispatchingPrompts: QueuedPrompt[]
  /** True if the agent takes prompts within a running turn. Other agents have to be interrupted. */
  takesSteering?: boolean
  agent: AgentSummary | null
  origin: unknown
  link: { kind: string; [detail: string]: unknown } | null
  approvedPlan: { planText: string } | null
  /** The program created this thread for an agent's task. People can read it, but write elsewhere. */
  automatedReadOnly: boolean
}
