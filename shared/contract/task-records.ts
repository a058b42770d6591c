import type { AutomationChain } from '../automations/chain.ts'
import type { AgentSelection } from '../ai-modes.ts'
import type { FailureReason } from '../errors.ts'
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
/** A column of the board; its role decides which step its tasks are in. */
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
/** Why a workflow waits. */
export type TaskWorkflowHoldReason =
  | 'capacity'
  | 'agentLimit'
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
/** A pull request on the default forge has neither `forge` nor `instance`. */
export interface TaskPullRequestRef {
  forge?: string
  instance?: string
  repoFullName: string
  number: number
}
export type TaskPullRequestLink = TaskPullRequestRef
/** Where a sub-task stands in the proposal that it was made from, counted from 0. */
export interface TaskSliceRef {
  proposalId: string
  order: number
  /** The person changed it, so planning anew leaves it as it is. */
  released?: true
}
/** What follows from other tasks; only the backend works it out. */
export interface TaskFacts {
  openBlockerIds: string[]
  blocked: boolean
  childTotal: number
  childDone: number
  childFailed: boolean
}

export type EnvPostCompletionAction = 'nothing' | 'createBranch' | 'migrateToProject' | 'openPullRequest'
export type NoEnvPostCompletionAction = 'nothing' | 'commitToBranch' | 'openPullRequest'
export type PostCompletionAction = EnvPostCompletionAction | NoEnvPostCompletionAction

/** The task's own settings; what is absent follows the project. */
export interface TaskOverrides {
  stepModes?: Partial<Record<TaskWorkflowStep, TaskStepMode>>
  ai?: Partial<Record<TaskWorkflowStep, AgentSelection>>
  postCompletionAction?: EnvPostCompletionAction
  noEnvPostCompletionAction?: NoEnvPostCompletionAction
  autoCompleteOnApproval?: boolean
  autoCreateEnv?: boolean
}

export interface TaskCompletionState {
  state: 'approved' | 'completing' | 'failed'
  message?: string
  /** While completing waits for a remote, which the person may stop. */
  reason?: TaskWorkflowHoldReason
}
export interface PostCompletionResult {
  action: PostCompletionAction
  outcome: 'skipped' | 'failed' | 'succeeded'
  message?: string
  branch?: string
  /** Only when files were committed. */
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
  /** The execution of the automation that runs the step. */
  runId: string | null
  pendingProposalId: string | null
  acceptedProposalId: string | null
  completion: TaskCompletionState | null
  postCompletion: PostCompletionResult | null
  /** The commit on which changes made in the project's own folder stand. */
  changes?: { localBaseSha: string } | null
  threads: Record<TaskWorkflowStep, string[]>
  workstreamProgress: number | null

  // What only the backend reads.
  queuedAt?: number
  /** How often reviewing agents have sent the work back since a person last saw it. */
  fixRounds?: number
  /** What the person wants mended. */
  fixes?: ReviewFinding[] | null
  /** What the person wants different in the next slice plan. */
  wishes?: string | null
}

export interface Task {
  id: string
  /** Counted within the project. */
  number: number
  projectId: string
  title: string
  body: string
  status: string
  /** Order within the column, the smallest first. */
  rank: number
  size: string | null
  parentId: string | null
  blockedBy: string[]
  envId: string | null
  /** What was done in its worktree was merged, before the task itself was done. */
  isMerged?: boolean
  attachments?: string[]
  plan?: TaskPlan | null
  pullRequests?: TaskPullRequestLink[]
  slice?: TaskSliceRef | null
  overrides?: TaskOverrides
  /** The automations that have led to where it stands. */
  chain?: AutomationChain
  facts: TaskFacts
  workflow: TaskWorkflow
  createdAt: number
  updatedAt: number
  closedAt: number | null
}

export interface TaskSummary extends Pick<Task, 'id' | 'number' | 'title' | 'status' | 'updatedAt'> {
  /** What tells whether it waits for the person. */
  workflow: Pick<TaskWorkflow, 'state' | 'pendingProposalId'> & {
    completion: Pick<TaskCompletionState, 'state'> | null
  }
}
/** Within an epoch each change raises the revision by one. */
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
      /** The plan whose place it took, perhaps the person's own. */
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
      /** Brings back the sub-tasks that planning anew has deleted. */
      deletionBatchId?: string
    }
  | { kind: 'managedReleased' | 'reviewApproved' | 'approvalWithdrawn' | 'unknown' }
  | { kind: 'pullRequestLinked'; unlinked: boolean; repoFullName: string; number: number }
  | ({ kind: 'postCompletionFinished' } & PostCompletionResult)
  | { kind: 'changesCommitted'; files: number; sha: string; branch: string }

/** Any kind but "comment" marks an event. */
export interface TaskTimelineEntry {
  id: string
  taskId?: string
  createdAt: number
  author: TaskTimelineAuthor
  kind: 'comment' | 'event'
  body?: string
  attachments?: string[]
  editedAt?: number | null
  /** A comment that sums up what the agents did. */
  recap?: boolean
  event?: TaskTimelineEvent
}

export interface ReviewFinding {
  severity?: string
  file?: string
  line?: number
  body: string
  /** Other ways to mend it. */
  options?: string[]
  [more: string]: unknown
}
/** What one reviewer found. */
export interface TaskReviewRecord {
  id: string
  /** The round. */
  runId: string
  threadId: string
  focus: string
  createdAt: number
  data: { verdict: 'approve' | 'changesRequested'; findings: ReviewFinding[] }
}

export interface ProposedSlice {
  /** Stays the same within the proposal. */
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
  /** Possibly fewer than `files`. */
  paths: string[]
  push: boolean
  branch: string | null
  targetBranch: string | null
  migrateMode: 'merge' | 'uncommittedChanges' | null
  envKind: 'projectFolder' | 'worktree' | null
  pullRequestDraft: boolean
  branchCheckout: 'stayOnNewBranch' | 'returnToCurrentBranch' | null
  warnings: string[]
  /** Why completing is refused. */
  refusal: string | null
  refusalReason?: FailureReason
}

/** What a person writes into the form of a new task. */
export interface TaskDraft {
  title: string
  body: string
  status: string | null
  size: string | null
  parentId: string | null
  attachments: string[]
}
/** Who handles a step for tasks of a size. */
export interface TaskWorkflowHandler {
  step: TaskWorkflowStep
  size: string
  handlerId: string | null
  builtinAutomationId: string | null
}
