import type { Task, TaskWorkflow, TaskWorkflowHoldReason } from '@shared/contract/task-records.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import { formatSoon } from '../app/texts/formats.ts'
import type { ChildProgress } from './task-relations.ts'

const BADGE_LABELS = {
  running: 'Running',
  needsInput: 'Needs input',
  queued: 'Queued',
  waitingOnChildren: 'Waiting on slices',
  sliceFailed: 'A slice failed',
  held: 'Held',
  stopped: 'Stopped',
  error: 'Failed',
  approved: 'Approved',
  completing: 'Completing…',
  completionFailed: 'Completion failed',
} as const
export type TaskBadgeKind = keyof typeof BADGE_LABELS
const HELD_LABELS: Partial<Record<TaskWorkflowHoldReason, string>> = {
  proposalPending: 'Slice plan waiting',
  proposalRequired: 'Needs a slice plan',
  noWorkflow: 'No workflow',
}
const REASONS: Record<TaskWorkflowHoldReason, string> = {
  capacity: 'capacity',
  agentLimit: 'agent limit',
  usageLimit: 'subscription used up',
  envBusy: 'environment busy',
  envDirty: 'uncommitted local changes',
  proposalPending: 'slice plan waiting',
  proposalRequired: 'slice plan needed',
  childFailed: 'slice failed',
  noWorkflow: 'no workflow handles the step',
  pushing: 'pushing the branch',
  openingPullRequest: 'opening the pull request',
}

export interface TaskWorkState {
  badge: { kind: TaskBadgeKind; label: string } | null
  reasonKey: TaskWorkflowHoldReason | null
  /** Null if the badge already contains it. */
  reason: string | null
}

function kindOf({ state }: TaskWorkflow, reason: TaskWorkflowHoldReason | null): TaskBadgeKind | null {
  if (state === 'idle') return reason && 'held'
  if (state === 'awaitingInput') return 'needsInput'
  return state === 'waitingOnChildren' && reason === 'childFailed' ? 'sliceFailed' : state
}
function labelOf(
  kind: TaskBadgeKind,
  reason: TaskWorkflowHoldReason | null,
  progress: ChildProgress | undefined,
): string {
  if (kind === 'held' && reason) return HELD_LABELS[reason] ?? BADGE_LABELS.held
  if (kind === 'sliceFailed' && progress?.failedNumber) return `Slice #${progress.failedNumber} failed`
  if (kind === 'waitingOnChildren' && progress)
    return `${BADGE_LABELS.waitingOnChildren} (${progress.done}/${progress.total})`
  return BADGE_LABELS[kind]
}

/**
 * Returns the time at which a used-up subscription can be used again. The badge shows it before the reason, because narrow cards
 * cut off the end.
 */
const describeEnd = ({ limit }: TaskWorkflow, reason: TaskWorkflowHoldReason | null): string =>
  reason === 'usageLimit' && limit ? ` until ${formatSoon(limit.untilMs, Date.now())}` : ''

/** The badge for the work on a task, and the reason why it waits. */
export function taskWorkState(workflow: TaskWorkflow, progress?: ChildProgress): TaskWorkState {
  const waits = ['idle', 'queued', 'waitingOnChildren'].includes(workflow.state)
  const reasonKey = waits ? workflow.reason : null
  const kind = kindOf(workflow, reasonKey)
  const isSaid = kind === 'sliceFailed' || (kind === 'held' && !!reasonKey && reasonKey in HELD_LABELS)
  return {
    badge: kind && {
      kind,
      label: `${labelOf(kind, reasonKey, progress)}${describeEnd(workflow, reasonKey)}`,
    },
    reasonKey,
    reason: reasonKey && !isSaid ? REASONS[reasonKey] : null,
  }
}

/** Tells if the plan or the work of agents still follows an earlier text of the task. Null if not. */
export function earlierTextNotice(task: Task): string | null {
  const { earlierText } = task.workflow
  if (!earlierText || task.closedAt) return null
  if (earlierText === 'plan') return 'The plan was written for an earlier text of this task'
  return isTaskAtWork(task)
    ? 'The agent at work has an earlier text of this task'
    : 'The work was done for an earlier text of this task'
}

const COMPLETION_KINDS = {
  approved: 'approved',
  completing: 'completing',
  failed: 'completionFailed',
} as const
/** Whether the completion of a task can be stopped. It can only while it waits for a remote. */
export const canStopCompletion = ({ completion }: TaskWorkflow): boolean =>
  completion?.state === 'completing' && !!completion.reason

/** Like `taskWorkState`, but without "Running", which is shown elsewhere. Without a badge, it shows the completion's state. */
export function taskCompletionBadge(workflow: TaskWorkflow, progress?: ChildProgress): TaskWorkState {
  const work = taskWorkState(workflow, progress)
  if (work.badge) return work.badge.kind === 'running' ? { badge: null, reasonKey: null, reason: null } : work
  const { completion } = workflow
  if (!completion) return { badge: null, reasonKey: null, reason: null }
  const kind = COMPLETION_KINDS[completion.state]
  const reasonKey = (completion.state === 'completing' && completion.reason) || null
  return {
    badge: { kind, label: BADGE_LABELS[kind] },
    reasonKey,
    reason: reasonKey && REASONS[reasonKey],
  }
}
/** The task's state for screen readers, including "Running"; null if nothing is in progress. */
export function spokenTaskState(workflow: TaskWorkflow): string | null {
  const work = taskWorkState(workflow)
  return taskCompletionText(work.badge ? work : taskCompletionBadge(workflow))
}
export function taskCompletionText({ badge, reason }: TaskWorkState): string | null {
  if (!badge) return null
  return reason ? `${badge.label} · ${reason}` : badge.label
}
