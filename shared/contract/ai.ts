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
  ComposerDraft,
  PendingPermission,
  PendingPlan,
  QuestionAnswers,
  TurnCompletionStats,
} from '../ai/session-records.ts'
import type { AiPromptState, AiSessionSettingsUpdate, AiSessionSpec } from '../ai/session-spec.ts'
import type { AiSessionHistoryEntry, AiThreadSummary } from '../ai/thread-summary.ts'
import type { AiViewPatch } from '../ai/view-patches.ts'
import type { Command } from './define.ts'

type OfThread<More = unknown> = { threadId: string } & More
type OfSession<More = unknown> = { sessionId: string } & More

export type QueueAction =
  | { kind: 'remove' | 'steer' | 'resend'; id: string }
  /** Puts back what was removed. */
  | { kind: 'restore'; id: string }
  | { kind: 'edit'; id: string; text: string }
  /** Right before another prompt, or to the end. */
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
/** A prompt that a running turn made wait comes back with how it will be delivered. */
export type PromptReply = AiSessionView & { delivery?: 'queued' | 'steered'; queuedPromptId?: string }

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
  /** `userTurnId` is what was being answered when the person pressed: the answer to another prompt isn't stopped. */
  stop_ai_session_thread: Command<OfThread<{ pauseGoal?: boolean; userTurnId?: string }>, null>
  clear_ai_session_thread: Command<OfThread, AiSessionView>
  close_ai_session_thread: Command<OfThread, null>
  /** The pane that showed the thread is gone; the thread goes on. */
  detach_ai_session_thread: Command<OfThread, null>
  /**
   * `over` is what may stand there as far as a device knows that may have been out of reach. When something else does by now,
   * that stays and is the answer.
   */
  update_ai_session_composer: Command<
    OfThread<{ text: string; attachments: AttachmentPayload[]; document: unknown; over?: readonly string[] }>,
    ComposerDraft | null
  >
  update_ai_session_settings: Command<OfThread<{ update: AiSessionSettingsUpdate }>, AiSessionView>
  mutate_ai_session_queue: Command<OfThread<{ action: QueueAction }>, AiSessionView>
  /** Keeps what a waiting prompt is being changed into, and the prompt back; null gives that up. */
  correct_queued_ai_prompt: Command<OfThread<{ id: string; correction: string | null }>, null>
  mark_ai_session_seen: Command<OfThread, null>
  mark_ai_session_unread: Command<OfThread, null>
  /** The place of a thread is its own: what is told of it here is for panes whose thread doesn't exist yet. */
  broadcast_ai_prompt_state: Command<{ payload: AiPromptState }, null>
  /** The person chose another place for a thread. One in which something was said stays; the answer tells where it is. */
  move_ai_session_thread: Command<
    OfThread<Pick<AiSessionView, 'cwd' | 'projectRootPath' | 'target'>>,
    AiSessionView
  >
  list_active_ai_prompt_states: Command<null, AiPromptState[]>
  /** Puts back what a turn changed, from what was kept then; refuses when a file was changed since. */
  revert_turn_files: Command<
    {
      cwd: string
      files: { path: string; oldText: string | null }[]
      threadId: string
      turnId: string
    },
    null
  >
  /** Takes back the latest undo of a turn, until the thread's next one; refuses when a file was changed since. */
  redo_turn_files: Command<OfThread<{ turnId: string }>, null>
  /** A changed file whole, where a view holds only a part of it; null when it was changed since or is too long. */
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
  /** Removes the worktree in which a run worked, and its branch. */
  discard_agent_run_worktree: Command<OfThread<{ runId: string }>, null>
  stop_ai_subagent_thread: Command<OfThread<{ subagentSessionId: string }>, null>
  stop_ai_background_task: Command<OfThread<{ taskId: string }>, null>
  get_ai_background_task_output: Command<OfThread<{ taskId: string }>, { text: string }>
}

interface PendingInputCommands {
  respond_ai_pending_input: Command<
    /** A running session, a thread, or "ai:" and a thread. */
    OfSession<{
      requestId: string
      action: 'accept' | 'decline' | 'cancel'
      optionId?: string
      answers: QuestionAnswers
      feedback?: string
    }>,
    null
  >
  /** Fields that aren't named keep their answers. */
  update_ai_pending_question_answers: Command<OfThread<{ requestId: string; answers: QuestionAnswers }>, null>
  prepare_ai_plan_continuation: Command<{ request: PlanContinuationRequest }, PlanContinuation>
  respond_agent_call: Command<
    OfThread<{ requestId: string; decision: 'deny' | 'allow' | 'allowThread'; message?: string }>,
    null
  >
}

/** Sessions whose transcript the page keeps itself. */
interface PageSessionCommands {
  create_ai_session: Command<
    { spec: AiSessionSpec; allowLowDisk?: true },
    { id: string; spec: AiSessionSpec }
  >
  /** Starts the agent. No event comes before. */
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

/** What an agent is asked once, with nothing left to add. */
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
/** The answer has a given form. */
export interface PreparedStructuredRequest extends PreparedRequest {
  responseSchema: Record<string, unknown>
}
interface OneShotCommands {
  send_ai_prompt_and_collect: Command<OfSession<OneShot & { threadId: string; prompt: string }>, string>
  run_warmable_ephemeral_ai_request: Command<Warmable & OneShot & { prompt: string }, string>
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
  /** What was written in a project, or in any, for threads that never began, the latest first. */
  list_unsent_ai_prompts: Command<{ root: string | null }, UnsentPrompt[]>
  set_ai_session_archived: Command<OfThread<{ archived: boolean }>, null>
  set_ai_session_pinned: Command<OfThread<{ pinned: boolean }>, null>
  delete_ai_session_history_entry: Command<OfThread, null>
  resolve_ai_runtime_notification: Command<
    { sessionKey: string; event: AiSessionEvent },
    { title: string; body?: string; urgency?: string } | null
  >
  /** Threads that the page shows. Those new in the list are sent whole, and all of them without `resyncThreadIds`. */
  set_ai_session_interest: Command<{ threadIds: string[]; resyncThreadIds?: string[] }, null>
  set_ai_event_interest: Command<{ sessionIds: string[] }, null>
}

/** An agent asks for another thread to be shown. */
export interface AiThreadOpenRequest {
  threadId: string
  placement: 'beside' | 'newTab'
}

/** Commands and events of this area. */
export interface AiCommands
  extends ThreadCommands, PendingInputCommands, PageSessionCommands, OneShotCommands, HistoryCommands {}

export interface AiEvents {
  'ai-session-view:changed': { threadId: string; revision: number; viewEpoch: number; view: AiSessionView }
  'ai-session-view:patch': AiViewPatch
  /** `sessionKey` names the running agent session. */
  'ai-session:event': { sessionKey: string; event: AiSessionEvent }
  'ai-session:prompt-state-changed': AiPromptState
  'ai-thread-summary:changed': { summary: AiThreadSummary }
  'ai-thread-summary:removed': { threadId: string }
  'ai-thread:open-requested': AiThreadOpenRequest
}
