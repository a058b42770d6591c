import type { AutomationChain } from '../automations/chain.ts'
import type { Automation } from '../automations/records.ts'
import type { EffectiveTaskSettings } from '../tasks/effective-settings.ts'
import type { PreparedStructuredRequest } from './ai.ts'
import type { Command } from './define.ts'
import type { GitLinkedWorktree } from './git.ts'
import type {
  Task,
  TaskChangeSet,
  TaskCompletionPreview,
  TaskDraft,
  TaskOverrides,
  TaskPullRequestRef,
  TaskReviewRecord,
  TaskSliceProposal,
  TaskStatus,
  TaskSummaryChange,
  TaskSummarySnapshot,
  TaskTimelineEntry,
  TaskWorkflowHandler,
  TaskWorkflowStep,
} from './task-records.ts'
import type { AppDataChange } from './workspace.ts'

type OfTask<More = unknown> = { taskId: string } & More
type ChangesTask<More = unknown> = Command<OfTask<More>, Task>
interface LowDisk {
  /** Creates a worktree even if the disk is nearly full. */
  allowLowDisk?: true
}
interface SeenIn {
  /** The column in which the person saw the task. If it was moved since, nothing is changed. */
  from?: string
}
interface WorkflowCell {
  projectId: string
  step: TaskWorkflowStep
  size: string
}
/** Null resets a field to the project's value. In a map of steps, missing steps are kept. */
export type TaskOverridesPatch = {
  [K in keyof TaskOverrides]?: K extends 'stepModes' | 'ai'
    ? { [S in TaskWorkflowStep]?: NonNullable<TaskOverrides[K]>[S] | null } | null
    : TaskOverrides[K] | null
}
/** A finding to fix, as written by the reviewer or the person. */
export interface TaskFixFinding {
  body: string
  severity?: string
  file?: string
  line?: number
  choice?: string
  note?: string
  [more: string]: unknown
}
export interface SliceEdit {
  key: string
  title: string
  size: string
  plan: string
}
export interface TaskChangeIdea {
  status?: string
  size?: string
  blockerIds?: string[]
  parentId?: string | null
  isDeleted?: true
}
/** A task on which an agent would start working automatically. */
export interface TaskStart {
  taskId: string
  number: number
  /** "later" means when its sub-tasks are done. */
  when: 'now' | 'later'
}

export interface TasksCommands {
  list_task_statuses: Command<null, TaskStatus[]>
  list_tasks: Command<{ projectId: string }, Task[]>
  /** Null only if the task was deleted. */
  get_task: Command<OfTask, { task: Task; timeline: TaskTimelineEntry[]; reviews: TaskReviewRecord[] } | null>
  list_task_slice_proposals: Command<OfTask, TaskSliceProposal[]>
  list_task_summaries: Command<{ projectId: string }, TaskSummarySnapshot>
  set_task_project_interest: Command<{ projectIds: string[] }, null>
  get_effective_task_settings: Command<OfTask, EffectiveTaskSettings>
  get_effective_project_task_settings: Command<{ projectId: string }, EffectiveTaskSettings>
  tasks_for_pull_request: Command<TaskPullRequestRef, Task[]>
  find_task_for_worktree: Command<{ cwd: string }, Task | null>
  /** All tasks in the worktree, including sub-tasks. */
  list_tasks_in_worktree: Command<{ cwd: string }, Task[]>
  list_task_pull_request_templates: Command<{ projectId: string }, { path: string }[]>
  /** The folder in which the task's agents work. */
  resolve_task_env: Command<OfTask, { cwd: string }>

  /** `chain` contains the automations that led to this. */
  create_task: Command<{ projectId: string; draft: TaskDraft; chain?: AutomationChain }, Task>
  /** `over` has the texts that the sender expects to replace. If others are stored, nothing is changed. */
  update_task: ChangesTask<{
    patch: Partial<Pick<Task, 'title' | 'body' | 'attachments' | 'size'>>
    over?: Partial<Pick<Task, 'title' | 'body'>>
  }>
  update_task_plan: ChangesTask<{ markdown: string; over?: string }>
  update_task_overrides: ChangesTask<{ patch: TaskOverridesPatch }>
  /** `afterTaskId` is the task above. While an agent works, fails with "stepRunning:…" unless `cancelRunningStep` is set. */
  move_task: ChangesTask<
    {
      status: string
      beforeTaskId: string | null
      afterTaskId: string | null
      cancelRunningStep?: true
      chain?: AutomationChain
      /** Undoes the last move. Tasks that started because of it wait again. */
      isWayBack?: true
    } & LowDisk &
      SeenIn
  >
  set_task_blocked_by: ChangesTask<{ blockerIds: string[] }>
  set_task_parent: ChangesTask<{ parentId: string | null }>
  /** Changes blockers and parent in one step. A missing field keeps its value. */
  set_task_relations: ChangesTask<{ blockerIds?: string[]; parentId?: string | null }>
  /** The tasks on which agents would start working after this change. Doesn't make the change. */
  find_task_starts: Command<OfTask<{ change: TaskChangeIdea }>, TaskStart[]>
  set_task_env: ChangesTask<{ envId: string | null }>
  create_task_env: Command<OfTask<LowDisk>, { task: Task; worktree: GitLinkedWorktree }>
  delete_task: Command<OfTask<{ deleteChildren: boolean }>, { batchId: string }>
  restore_task_batch: Command<{ batchId: string }, Task[]>
  /** Deletes for good what was deleted under this id, tasks as well as comments. */
  purge_deleted_tasks: Command<{ batchId: string }, null>
  link_task_pull_request: ChangesTask<TaskPullRequestRef>
  unlink_task_pull_request: ChangesTask<TaskPullRequestRef>
  link_ai_thread_to_task: Command<OfTask<{ threadId: string }>, null>

  add_task_comment: Command<OfTask<{ body: string; attachments: string[] }>, TaskTimelineEntry>
  /** Drafts of comments, by the task's id. */
  list_task_comment_drafts: Command<null, Readonly<Record<string, string>>>
  /** Stores the text if the stored one is still `over`. Otherwise, the stored one stays and is returned. */
  update_task_comment_draft: Command<{ key: string; text: string; over: string }, string | null>
  edit_task_comment: Command<
    { entryId: string; body: string; attachments?: string[]; over?: string },
    TaskTimelineEntry
  >
  restore_task_comment: Command<{ entryId: string }, TaskTimelineEntry>
  delete_task_comment: Command<{ entryId: string }, { batchId: string }>
  /** Returns when the agent has finished its answer. */
  reply_to_task_comment: Command<{ entryId: string }, TaskTimelineEntry>

  /** `runId` is the run that the person saw. A newer one isn't stopped. */
  stop_task_step: ChangesTask<{ runId?: string }>
  retry_task_step: ChangesTask<LowDisk>
  approve_task_review: ChangesTask
  withdraw_task_approval: ChangesTask
  request_task_fixes: ChangesTask<{ findings: TaskFixFinding[] }>
  complete_task: ChangesTask<{ runPostCompletion?: false } & SeenIn>
  retry_task_post_completion: ChangesTask
  commit_task_changes: ChangesTask
  preview_task_completion: Command<OfTask, TaskCompletionPreview>
  accept_task_slice_proposal: Command<{ proposalId: string; edits: SliceEdit[] }, Task>
  reject_task_slice_proposal: Command<{ proposalId: string; comment: string; edits?: SliceEdit[] }, Task>

  list_task_workflow_automations: Command<{ projectId: string }, TaskWorkflowHandler[]>
  /** Returns the person's own automation for this step, which is created if necessary. */
  customize_task_workflow: Command<WorkflowCell, { change: AppDataChange; automation: Automation }>
  reset_task_workflow: Command<WorkflowCell, AppDataChange>
  /** A built-in automation. Its id begins with "builtin:". */
  get_task_workflow_automation: Command<{ automationId: string }, Automation | null>
  prepare_task_suggestion: Command<{ projectId: string; body: string }, PreparedStructuredRequest | null>
  normalize_task_suggestion: Command<{ raw: unknown }, { title?: string; size?: string } | null>
}

export interface TasksEvents {
  'tasks:changed': TaskChangeSet
  'task-timeline:changed': TaskChangeSet<TaskTimelineEntry> & { taskId: string }
  'task:comment-draft': { key: string; text: string }
  'task-slice-proposals:changed': { taskId: string; upserted: TaskSliceProposal[] }
  'task-summary:changed': TaskSummaryChange
  /** Shown if the person isn't looking at the task. */
  'task:notification': {
    projectId: string
    taskId: string
    title: string
    body: string
    /** True if a step has failed before any agent began with it. */
    isUnstarted: boolean
  }
}
