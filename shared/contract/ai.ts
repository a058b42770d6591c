import type { AgentConfigOption, AvailableCommand } from '../ai/agent-options.ts'
import type {
  AiPromptRequest,
  AttachmentPayload,
  PaneContext,
  PromptDisplaySegment,
} from '../ai/prompt-records.ts'
import type { AiSessionEvent } from '../ai/session-events.ts'
import type {
  AiSessionView,
  AiTurn,
  ComposerDraft,
  PendingPermission,
  PendingPlan,
  QuestionAnswers,
  TurnCompletionStats,
  UndoChoice,
  UndoneFiles,
} from '../ai/session-records.ts'
import type { AiPromptState, AiSessionSettingsUpdate, AiSessionSpec } from '../ai/session-spec.ts'
import type { AiSessionHistoryEntry, AiThreadSummary } from '../ai/thread-summary.ts'
import type { AiViewPatch } from '../ai/view-patches.ts'
import type { Command } from './define.ts'

type OfThread<More = unknown> = { threadId: string } & More
type OfSession<More = unknown> = { sessionId: string } & More

export type QueueAction =
  | { kind: 'remove' | 'steer' | 'resend'; id: string }
  | { kind: 'restore'; id: string }
  | { kind: 'edit'; id: string; text: string }
  /** Moves it before another prompt; null moves it to the end. */
  | { kind: 'move'; id: string; beforeId: string | null }
  | {
      kind: 'update'
      id: string
      text: string
      attachments: AttachmentPayload[]
      contexts: PaneContext[]
      displaySegments?: PromptDisplaySegment[]
      instructionText?: string | null
    }
/**
 * If a turn is running, the prompt waits, and `delivery` tells how it will be sent. It is "dropped" if the prompt accepts a proposed
 * step that was answered or dismissed before.
 */
export type PromptReply = AiSessionView & {
  delivery?: 'queued' | 'steered' | 'dropped'
  queuedPromptId?: string
}

export interface PlanContinuationRequest {
  provider: string
  mode: string
  configOptions: AgentConfigOption[]
  pending: { kind: 'permission'; pending: PendingPermission } | { kind: 'plan'; pending: PendingPlan }
  action:
    | { kind: 'permissionOption'; optionId: string }
    | { kind: 'nativePlan'; approved: boolean }
    | { kind: 'dismiss' }
}
export interface PlanContinuation {
  approved: boolean
  continuationPrompt: string
  settingsUpdate?: AiSessionSettingsUpdate
}

interface OneShot {
  timeoutMs: number
  purpose: string
  responseSchema: unknown
  budgetOverride?: true
}
type Warmable = { warmupKey: string; threadPrefix: string; spec: AiSessionSpec }

interface ThreadCommands {
  ensure_ai_session_view: Command<
    {
      spec: AiSessionSpec & { agentDefinitionId?: string }
      allowLowDisk?: true
    },
    AiSessionView
  >
  get_ai_session_view: Command<OfThread, AiSessionView | null>
  list_ai_session_views: Command<null, AiSessionView[]>
  start_ai_session_runtime: Command<OfThread, AiSessionView>
  send_ai_session_prompt: Command<OfThread<{ request: AiPromptRequest; budgetOverride?: true }>, PromptReply>
  /** `userTurnId` is the prompt whose answer the person wanted to stop. The answer to another prompt continues. */
  stop_ai_session_thread: Command<OfThread<{ pauseGoal?: boolean; userTurnId?: string }>, null>
  clear_ai_session_thread: Command<OfThread, AiSessionView>
  close_ai_session_thread: Command<OfThread, null>
  /** The pane with the thread was closed. The thread continues. */
  detach_ai_session_thread: Command<OfThread, null>
  /**
   * Stores an attachment that was sent as bytes. Drafts and prompts then refer to it by its path, so that the bytes are sent only
   * once.
   */
  store_ai_attachment: Command<AttachmentPayload, AttachmentPayload>
  /**
   * `over` lists the texts that the sender expects to replace; a device that was offline may know an old one. If another text is
   * stored, it stays and is returned.
   */
  update_ai_session_composer: Command<
    OfThread<{ text: string; attachments: AttachmentPayload[]; document: unknown; over?: readonly string[] }>,
    ComposerDraft | null
  >
  update_ai_session_settings: Command<OfThread<{ update: AiSessionSettingsUpdate }>, AiSessionView>
  mutate_ai_session_queue: Command<OfThread<{ action: QueueAction }>, AiSessionView>
  /** Stores an unfinished edit of a waiting prompt, which isn't sent meanwhile. Null discards the edit. */
  correct_queued_ai_prompt: Command<OfThread<{ id: string; correction: string | null }>, null>
  mark_ai_session_seen: Command<OfThread, null>
  mark_ai_session_unread: Command<OfThread, null>
  /** For panes whose thread doesn't exist yet. Existing threads store their folder themselves. */
  broadcast_ai_prompt_state: Command<{ payload: AiPromptState }, null>
  /** Moves a thread to another folder. A thread with messages stays where it is; the result tells its folder. */
  move_ai_session_thread: Command<
    OfThread<Pick<AiSessionView, 'cwd' | 'projectRootPath' | 'target'>>,
    AiSessionView
  >
  list_active_ai_prompt_states: Command<null, AiPromptState[]>
  /**
   * Restores the files that a turn has changed. If somebody else than the agent may have written in some of them, nothing is
   * restored, and these files are returned as `unclear`. The next call then has the person's choice for each.
   */
  revert_turn_files: Command<
    {
      cwd: string
      threadId: string
      turnId: string
      choices?: UndoChoice[]
    },
    UndoneFiles
  >
  /** Reverses the latest undo of a turn, until the thread's next turn. Fails if a file was changed since. */
  redo_turn_files: Command<OfThread<{ turnId: string }>, null>
  /** The whole text of a changed file, if a view has only a part of it. Null if it was changed since or is too long. */
  get_turn_file_texts: Command<
    OfThread<{ turnId: string; path: string }>,
    { oldText: string | null; newText: string } | null
  >
  react_to_message_turn: Command<OfThread<{ turnId: string; emoji: string; active: boolean }>, null>
  dismiss_ai_next_step: Command<OfThread<{ nextStepId: string }>, null>
  start_ai_thread_goal: Command<
    OfThread<{
      operationId: string
      objective: string
      initialPrompt: AiPromptRequest
      budgetOverride?: true
    }>,
    AiSessionView
  >
  pause_ai_thread_goal: Command<OfThread<{ goalId: string }>, AiSessionView>
  resume_ai_thread_goal: Command<OfThread<{ goalId: string; budgetOverride?: true }>, AiSessionView>
  end_ai_thread_goal: Command<OfThread<{ goalId: string }>, AiSessionView>
  describe_ai_thread_for_context: Command<
    OfThread,
    {
      id: string
      title: string
      project?: { name: string }
      lastActivity?: unknown
      turns: { role: string; text: string }[]
    }
  >
  stop_agent_run: Command<OfThread<{ runId: string }>, null>
  discard_agent_run_worktree: Command<OfThread<{ runId: string }>, null>
  stop_ai_subagent_thread: Command<OfThread<{ subagentSessionId: string }>, null>
  stop_ai_background_task: Command<OfThread<{ taskId: string }>, null>
  get_ai_background_task_output: Command<OfThread<{ taskId: string }>, { text: string }>
}

interface PendingInputCommands {
  respond_ai_pending_input: Command<
    /** The id of a running session or a thread, or "ai:" followed by a thread's id. */
    OfSession<{
      requestId: string
      action: 'accept' | 'decline' | 'cancel'
      optionId?: string
      answers: QuestionAnswers
      feedback?: string
    }>,
    null
  >
  /** Questions that aren't named keep their answers. */
  update_ai_pending_question_answers: Command<OfThread<{ requestId: string; answers: QuestionAnswers }>, null>
  prepare_ai_plan_continuation: Command<{ request: PlanContinuationRequest }, PlanContinuation>
  respond_agent_call: Command<
    OfThread<{ requestId: string; decision: 'deny' | 'allow' | 'allowThread'; message?: string }>,
    null
  >
}

/** Sessions whose messages are kept by the page. */
interface PageSessionCommands {
  create_ai_session: Command<
    { spec: AiSessionSpec; allowLowDisk?: true },
    { id: string; spec: AiSessionSpec }
  >
  /** Starts the agent. There are no events before this. */
  init_ai_session: Command<OfSession, null>
  close_ai_session: Command<OfSession, null>
  stop_ai_session: Command<OfSession, null>
  send_ai_prompt: Command<
    OfSession<{
      prompt: string
      attachments: AttachmentPayload[]
      recordUserPrompt: boolean
      mode: string
      submittedAtMs: number
      budgetOverride?: true
    }>,
    null
  >
  compact_ai_session_context: Command<OfSession, { compacted: boolean; eventId?: string }>
  snapshot_ai_session_state: Command<OfThread<{ snapshot: Record<string, unknown> }>, null>
  record_ai_turn_stats: Command<
    OfThread<
      Pick<
        TurnCompletionStats,
        'durationMs' | 'inputTokens' | 'outputTokens' | 'costUsd' | 'completedAtMs'
      > & {
        turnId: string | null
        toolCallsDurationMs: number | null
        thinkingDurationMs: number | null
        messageGenerationDurationMs: number | null
      }
    >,
    null
  >
  set_ai_config_option: Command<OfSession<{ configId: string; value: string | boolean }>, null>
  update_ai_session_spec: Command<OfSession<{ update: AiSessionSettingsUpdate }>, null>
  get_ai_session_config_options_by_session_id: Command<OfSession, AgentConfigOption[]>
  get_ai_session_available_commands_by_session_id: Command<OfSession, AvailableCommand[]>
}

/** A complete request for a single answer of an agent. */
export interface PreparedRequest {
  agentId: string
  model: string | null
  cwd: string
  label: string
  threadPrefix: string
  prompt: string
  timeoutMs: number
  purpose: string
  systemPrompt: string
}
export interface PreparedStructuredRequest extends PreparedRequest {
  responseSchema: Record<string, unknown>
}
interface OneShotCommands {
  send_ai_prompt_and_collect: Command<OfSession<OneShot & { threadId: string; prompt: string }>, string>
  run_warmable_ephemeral_ai_request: Command<Warmable & OneShot & { prompt: string }, string>
  /** Ends the agent of the one-shot request whose `spec` has this `threadId`. */
  stop_ephemeral_ai_request: Command<{ threadId: string }, null>
  prewarm_ephemeral_ai_request: Command<Warmable, null>
  prepare_ai_title_generation: Command<{ cwd: string; userPrompt: string }, PreparedRequest | null>
  normalize_generated_ai_title: Command<{ raw: unknown }, string | null>
  set_ai_session_generated_title: Command<OfThread<{ title: string }>, null>
}

export interface UnsentPrompt extends Pick<
  AiSessionHistoryEntry,
  'cwd' | 'id' | 'label' | 'projectRootPath' | 'provider' | 'updatedAt'
> {
  text: string
}
interface HistoryCommands {
  list_ai_thread_summaries: Command<null, AiThreadSummary[]>
  list_ai_session_history: Command<null, AiSessionHistoryEntry[]>
  /** Unsent prompts of threads that never started, in one project or in all. Newest first. */
  list_unsent_ai_prompts: Command<{ root: string | null }, UnsentPrompt[]>
  /** The latest prompts that the person has sent in a project, the newest last. */
  list_sent_ai_prompts: Command<{ root: string }, AiTurn[]>
  set_ai_session_archived: Command<OfThread<{ archived: boolean }>, null>
  set_ai_session_pinned: Command<OfThread<{ pinned: boolean }>, null>
  delete_ai_session_history_entry: Command<OfThread, null>
  resolve_ai_runtime_notification: Command<
    { sessionKey: string; event: AiSessionEvent },
    { title: string; body?: string; urgency?: string } | null
  >
  /** The threads that the page shows. New ones are sent completely; without `resyncThreadIds`, all are. */
  set_ai_session_interest: Command<{ threadIds: string[]; resyncThreadIds?: string[] }, null>
  set_ai_event_interest: Command<{ sessionIds: string[] }, null>
}

/** An agent wants to show another thread. */
export interface AiThreadOpenRequest {
  threadId: string
  placement: 'beside' | 'newTab'
}

export interface AiCommands
  extends ThreadCommands, PendingInputCommands, PageSessionCommands, OneShotCommands, HistoryCommands {}

export interface AiEvents {
  'ai-session-view:changed': { threadId: string; revision: number; viewEpoch: number; view: AiSessionView }
  'ai-session-view:patch': AiViewPatch
  /** `sessionKey` is the id of the running session. */
  'ai-session:event': { sessionKey: string; event: AiSessionEvent }
  'ai-session:prompt-state-changed': AiPromptState
  'ai-thread-summary:changed': { summary: AiThreadSummary }
  'ai-thread-summary:removed': { threadId: string }
  'ai-thread:open-requested': AiThreadOpenRequest
}
