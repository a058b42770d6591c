import type { AutomationChain } from '../automations/chain.ts'
import type { AgentSelection } from '../ai-modes.ts'
import type { Failure, FailureReason } from '../errors.ts'
import type { TaskStepMode, TaskWorkflowPhase } from '../task-sizes.ts'

export type TaskWorkflowStep = TaskWorkflowPhase
export type TaskStatusRole =
  | 'backlog'
  | 'todo'
  | 'planned'
  | 'implementing'
  | 'aiReviewing'
  | 'humanReview'
  | 'done'
/** A column of the board. Its role determines the step of its tasks. */
export interface TaskStatus {
  id: string
  label: string
  role: TaskStatusRole
  colorKey?: string
}

export type TaskWorkflowState =
  | 'idle'
  | 'queued'
  | 'running'
  | 'awaitingInput'
  | 'waitingOnChildren'
  | 'stopped'
  | 'error'
export type TaskWorkflowHoldReason =
  | 'capacity'
  | 'agentLimit'
  | 'usageLimit'
  | 'envBusy'
  | 'envDirty'
  | 'proposalPending'
  | 'proposalRequired'
  | 'childFailed'
  | 'noWorkflow'
  | 'pushing'
  | 'openingPullRequest'

export interface TaskPlanWorkstream {
  title: string
  scope?: string
  files: string[]
}
export interface TaskPlan {
  markdown: string
  workstreams: TaskPlanWorkstream[]
}
/** For the default forge, `forge` and `instance` are missing. */
export interface TaskPullRequestRef {
  forge?: string
  instance?: string
  repoFullName: string
  number: number
}
export type TaskPullRequestLink = TaskPullRequestRef
/** The position of a sub-task in the proposal from which it was created, starting with 0. */
export interface TaskSliceRef {
  proposalId: string
  order: number
  /** The person changed the sub-task, so a new plan doesn't change it. */
  released?: true
}
/** Computed by the backend from other tasks. */
export interface TaskFacts {
  openBlockerIds: string[]
  blocked: boolean
  childTotal: number
  childDone: number
  childFailed: boolean
  /** True for a part of a split task that is merged with that task, and not on its own. */
  isPart: boolean
}

export type EnvPostCompletionAction = 'nothing' | 'createBranch' | 'migrateToProject' | 'openPullRequest'
export type NoEnvPostCompletionAction = 'nothing' | 'commitToBranch' | 'openPullRequest'
export type PostCompletionAction = EnvPostCompletionAction | NoEnvPostCompletionAction

/** The task's own settings. Missing ones are those of the project. */
export interface TaskOverrides {
  stepModes?: Partial<Record<TaskWorkflowStep, TaskStepMode>>
  ai?: Partial<Record<TaskWorkflowStep, AgentSelection>>
  postCompletionAction?: EnvPostCompletionAction
  noEnvPostCompletionAction?: NoEnvPostCompletionAction
  autoCompleteOnApproval?: boolean
  autoCreateEnv?: boolean
  /** Message for the commit or merge that completing the task makes. */
  commitMessage?: string
}

export interface TaskCompletionState {
  state: 'approved' | 'completing' | 'failed'
  message?: string
  /** Set while completing waits for a remote, which the person can cancel. */
  reason?: TaskWorkflowHoldReason
}
export interface PostCompletionResult {
  action: PostCompletionAction
  outcome: 'skipped' | 'failed' | 'succeeded'
  message?: string
  branch?: string
  /** Missing if nothing was committed. */
  committedFiles?: number
  pushed?: boolean
  branchCheckout?: 'stayOnNewBranch' | 'returnToCurrentBranch'
  targetBranch?: string
  migrateMode?: 'merge' | 'uncommittedChanges'
  pullRequest?: { repoFullName: string; number: number } | null
  pullRequestOutcome?: 'alreadyOpen' | 'openedDraft' | 'openedReady'
}
export interface TaskWorkflow {
  state: TaskWorkflowState
  step: TaskWorkflowStep | null
  reason: TaskWorkflowHoldReason | null
  error: string | null
  /** The run of the step's automation. */
  runId: string | null
  pendingProposalId: string | null
  acceptedProposalId: string | null
  completion: TaskCompletionState | null
  postCompletion: PostCompletionResult | null
  /** The last commit before the changes, for tasks in the project's own folder. */
  changes?: { localBaseSha: string } | null
  threads: Record<TaskWorkflowStep, string[]>
  workstreamProgress: number | null
  /** Set if the plan, or the work of agents, still follows an earlier title or text of the task. */
  earlierText?: 'plan' | 'work' | null
  /** Set while the subscription of the step's agent is used up. The limit holds for all tasks with the same `agent`. */
  limit?: { agent: string; untilMs: number } | null

  // The following fields are only used by the backend.
  queuedAt?: number
  /** How often reviewing agents requested changes since a person last saw the task. */
  fixRounds?: number
  fixes?: ReviewFinding[] | null
  /** The changes that the person wants in the next slice plan. */
  wishes?: string | null
}

export interface Task {
  id: string
  /** The task's number, which is counted separately in each project. */
  number: number
  projectId: string
  title: string
  body: string
  status: string
  /** Position in the column, smallest first. */
  rank: number
  size: string | null
  parentId: string | null
  blockedBy: string[]
  envId: string | null
  /** Whether the worktree was merged before the task was completed. */
  isMerged?: boolean
  attachments?: string[]
  plan?: TaskPlan | null
  pullRequests?: TaskPullRequestLink[]
  slice?: TaskSliceRef | null
  overrides?: TaskOverrides
  /** The automations that led to the task's current state. */
  chain?: AutomationChain
  facts: TaskFacts
  workflow: TaskWorkflow
  createdAt: number
  updatedAt: number
  closedAt: number | null
}

export interface TaskSummary extends Pick<Task, 'id' | 'number' | 'title' | 'status' | 'updatedAt'> {
  /** The fields that show whether it waits for the person. */
  workflow: Pick<TaskWorkflow, 'state' | 'pendingProposalId'> & {
    completion: Pick<TaskCompletionState, 'state'> | null
  }
}
/** Each change in an epoch increases the revision by one. */
export interface TaskSummarySnapshot {
  epoch: number
  revision: number
  tasks: TaskSummary[]
}
export interface TaskSummaryChange {
  projectId: string
  epoch: number
  revision: number
  upserted: TaskSummary[]
  removedIds: string[]
}
export interface TaskChangeSet<T = Task> {
  upserted: T[]
  removedIds: string[]
}

export type TaskTimelineAuthor = 'user' | 'ai' | 'system'
type RelatedTask = Pick<Task, 'id' | 'number'>
export type TaskTimelineEvent =
  | { kind: 'statusChanged'; from: string; to: string }
  | { kind: 'sizeChanged'; to: string | null }
  | { kind: 'titleChanged'; from: string; to: string }
  | { kind: 'bodyChanged'; from: string }
  | {
      kind: 'relationChanged'
      relation: 'blockedBy' | 'blocks' | 'parent' | 'child'
      added: RelatedTask[]
      removed: RelatedTask[]
    }
  | { kind: 'envAssigned'; envId: string | null; from: string | null; created?: boolean; reason?: string }
  | {
      kind: 'planWritten'
      workstreams: number
      /** The previous plan, which may be the person's own. */
      before?: string
    }
  | { kind: 'threadLinked'; step: TaskWorkflowStep | null }
  | { kind: 'reviewVerdict'; verdict: string; findings: number; focus: string }
  | { kind: 'verificationRecorded'; passed: boolean }
  | { kind: 'stepStarted'; step: TaskWorkflowStep; resume?: boolean }
  | { kind: 'stepFinished'; step: TaskWorkflowStep; outcome: string; message?: string }
  | { kind: 'stepStopped' | 'stepInterrupted'; step: TaskWorkflowStep }
  | { kind: 'reviewLimitReached'; rounds: number }
  | { kind: 'workflowError'; step: TaskWorkflowStep | null; message: string }
  | { kind: 'slicePlanProposed'; slices: number; proposalId: string }
  | {
      kind: 'slicePlanResolved'
      state: string
      created: number
      updated: number
      deleted: number
      /** Numbers of sub-tasks of the former plan that were moved to the backlog, because somebody had begun on them. */
      shelved?: number[]
      /** Restores the sub-tasks that the new plan deleted. */
      deletionBatchId?: string
    }
  | { kind: 'managedReleased' | 'reviewApproved' | 'approvalWithdrawn' | 'unknown' }
  | { kind: 'pullRequestLinked'; unlinked: boolean; repoFullName: string; number: number }
  | ({ kind: 'postCompletionFinished' } & PostCompletionResult)
  | { kind: 'changesCommitted'; files: number; sha: string; branch: string }

/** An entry of the task's timeline: an event, or without `event` a comment. */
export interface TaskTimelineEntry {
  id: string
  taskId?: string
  createdAt: number
  author: TaskTimelineAuthor
  kind: 'comment' | 'event'
  body?: string
  attachments?: string[]
  editedAt?: number | null
  /** A comment that summarises the work of the agents. */
  recap?: boolean
  event?: TaskTimelineEvent
}

export interface ReviewFinding {
  severity?: string
  file?: string
  line?: number
  body: string
  /** Alternative ways to fix it. */
  options?: string[]
  [more: string]: unknown
}
export interface TaskReviewRecord {
  id: string
  /** The review round. */
  runId: string
  threadId: string
  focus: string
  createdAt: number
  data: { verdict: 'approve' | 'changesRequested'; findings: ReviewFinding[] }
}

export interface ProposedSlice {
  /** Unique in the proposal, and never changes. */
  key: string
  title: string
  size: string
  plan: string
  body?: string
  /** Keys of earlier slices. */
  dependsOn: string[]
  threadId?: string
  status: 'queued' | 'planning' | 'written' | 'failed'
}
export interface TaskSliceProposal {
  id: string
  state: 'drafting' | 'pending' | 'accepted' | 'rejected' | 'superseded'
  slices: ProposedSlice[]
}

export type TaskSettingSource = 'default' | 'global' | 'project' | 'task'
export interface TaskSettingValue<T = unknown> {
  value: T
  source: TaskSettingSource
}

export interface TaskCompletionPreview {
  action: PostCompletionAction
  skipped: boolean
  files: number
  commits: number
  /** Paths of changed files, perhaps not of all that `files` counts. */
  paths: string[]
  push: boolean
  branch: string | null
  targetBranch: string | null
  migrateMode: 'merge' | 'uncommittedChanges' | null
  envKind: 'projectFolder' | 'worktree' | null
  pullRequestDraft: boolean
  branchCheckout: 'stayOnNewBranch' | 'returnToCurrentBranch' | null
  warnings: string[]
  /** The message of the commit or merge that is made. Null if there will be none. */
  message: string | null
  /** Why the last try failed, if a hook refused its commit, merge or push. */
  lastRefusal?: Failure
  /** Why the task can't be completed. */
  refusal: string | null
  refusalReason?: FailureReason
}

export interface TaskDraft {
  title: string
  body: string
  status: string | null
  size: string | null
  parentId: string | null
  attachments: string[]
}
/** The automation that runs a step for tasks of a size. */
export interface TaskWorkflowHandler {
  step: TaskWorkflowStep
  size: string
  handlerId: string | null
  builtinAutomationId: string | null
}
