/*
 * Works out which step a person can take next on a task, and which other step is offered beside
 * it. The main step follows from the role of the task's status, its workflow state and the
 * settings; the one beside it is derived from that result, so the two can't disagree. An action
 * only describes a step with its wording and target status, and is finally translated into the
 * permission it needs. Nothing here changes a task.
 */
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import type { Task, TaskStatus, TaskStatusRole } from '@shared/contract/task-records.ts'
import { type FlatTaskSettings, listStepModeRows, usesTaskSlices } from '@shared/tasks/effective-settings.ts'
import type { TaskAction, TaskActionContext } from '@shared/tasks/task-permissions.ts'
import {
  effectivePostCompletionAction,
  isNoEnvTask,
  putInto,
  startsAgent,
  statusOfRole,
  workflowStepForRole,
} from '@shared/tasks/workflow-rules.ts'
import { afterCompletionVerb } from './completion-texts.ts'

export type TaskAdvanceKind =
  | 'move'
  | 'approve'
  | 'complete'
  | 'withdraw'
  | 'retryCompletion'
  | 'skipCompletion'
  | 'aiCommit'
export interface TaskAdvanceAction {
  kind: TaskAdvanceKind
  label: string
  icon: string
  status: string
  role: TaskStatusRole
  disabledReason?: string
  /** Tooltip about consequences that the label doesn't mention. */
  note?: string
}
type Statuses = readonly TaskStatus[]
type Wording = [label: string, icon: string]

const AGENT_WORK = { planning: 'plans', implementation: 'implements', review: 'reviews' }
/** A task that doesn't exist yet, with only the fields that the rules need. */
export const newTaskIn = (size: string | null): Task =>
  ({
    size,
    status: '',
    overrides: null,
    workflow: { pendingProposalId: null, acceptedProposalId: null },
    facts: { blocked: false, childTotal: 0, childDone: 0 },
  }) as unknown as Task
/** Text about the agent that would start if the task moved to this status; empty if none would. */
export function agentStartIn(
  status: string,
  task: Task,
  of: { statuses: Statuses; project: FlatTaskSettings | null },
  name = 'it',
): string {
  const step = workflowStepForRole(of.statuses.find(({ id }) => id === status)?.role)
  // Asks the rules about the task as if it were already in the new status. A task that is there
  // already doesn't move, so the text stays empty.
  const isStart = task.status !== status && startsAgent(of, putInto(task, status))
  if (!step || !isStart) return ''
  // Only implementation mentions full access, because the setting that is read here belongs to
  // that step.
  const isFree =
    step === 'implementation' && isFullAccessModeValue(of.project?.implementationPermissionMode.value)
  return `An agent ${AGENT_WORK[step]} ${name}${isFree ? ', with full access' : ''}`
}

const TASK_MOVE_ADVANCES: Partial<Record<TaskStatusRole, Wording>> = {
  planned: ['Mark planned', 'i-lucide-list-checks'],
  implementing: ['Start implementation', 'i-lucide-play'],
  aiReviewing: ['Send to AI review', 'i-lucide-bot'],
  humanReview: ['Send to human review', 'i-lucide-user-check'],
}
const TASK_COMPLETION_ADVANCES: Record<Exclude<TaskAdvanceKind, 'move'>, Wording> = {
  approve: ['Approve', 'i-lucide-thumbs-up'],
  complete: ['Complete task', 'i-lucide-circle-check'],
  withdraw: ['Withdraw approval', 'i-lucide-undo-2'],
  retryCompletion: ['Retry completion', 'i-lucide-rotate-ccw'],
  skipCompletion: ['Complete without it', 'i-lucide-circle-check'],
  aiCommit: ['AI commit', 'i-lucide-git-commit-horizontal'],
}
const APPROVED = 'Says that the work is good; merges nothing yet'
const FULL_ACCESS = 'The agent may edit files and run commands without asking'
/** States in which an agent works on the task or the task waits to be worked on. */
const ADVANCE_BLOCKING_STATES = ['running', 'awaitingInput', 'queued', 'waitingOnChildren']

/**
 * Gives null if the role has no wording above or the board has no status with that role, so
 * callers can return the result as it is.
 */
function moveTo(statuses: Statuses, role: TaskStatusRole, disabledReason?: string): TaskAdvanceAction | null {
  const wording = TASK_MOVE_ADVANCES[role]
  const status = statusOfRole(statuses, role)
  if (!wording || !status) return null
  const [label, icon] = wording
  return { kind: 'move', label, icon, status: status.id, role, ...(disabledReason && { disabledReason }) }
}
/** Describes what completing the task does with its changes. */
function completionNote(task: Task, settings: FlatTaskSettings | null): string {
  if (task.isMerged && !task.envId) return 'Moves it to Done; its work is merged'
  const action = effectivePostCompletionAction(task, settings)
  // An unknown action gives no verb and falls through to the general notes. Null is different: it
  // means that no action follows, which the next check relies on.
  const verb = action && action !== 'unknown' && afterCompletionVerb(action)
  if (verb) return `Moves it to Done, and asks to ${verb}`
  if (action === null && isNoEnvTask(task)) return 'Moves it to Done; its changes stay uncommitted'
  // Slices aren't merged on their own, but together with their parent task.
  const isMerged = !task.facts.isPart && task.envId?.startsWith('wt:')
  return isMerged ? 'Moves it to Done, and asks whether to merge' : 'Moves it to Done'
}
/**
 * Builds the actions that aren't plain moves. If `completes` is false, the target is human review
 * instead of Done, as for an approval that doesn't complete the task or for its withdrawal.
 */
function complete(
  statuses: Statuses,
  kind: Exclude<TaskAdvanceKind, 'move'>,
  completes = true,
): TaskAdvanceAction | null {
  const role = completes ? 'done' : 'humanReview'
  const status = statusOfRole(statuses, role)
  if (!status) return null
  const [label, icon] =
    kind === 'approve' && completes
      ? ['Approve and complete', 'i-lucide-circle-check']
      : TASK_COMPLETION_ADVANCES[kind]
  return { kind, label, icon, status: status.id, role }
}

/** Whether the task's uncommitted changes are in the project's own folder. */
const hasLocalCommitBase = ({ envId, workflow }: Task) =>
  (!envId || envId === 'local') && !!workflow.changes?.localBaseSha

/** The next step if the person has to take it; null if an agent does. */
export function resolveTaskAdvance(
  task: Task,
  statuses: Statuses,
  settings: FlatTaskSettings | null,
): TaskAdvanceAction | null {
  const role = statuses.find(({ id }) => id === task.status)?.role
  const { workflow, facts } = task
  // Comes before the checks below, so the commit is offered even without settings and whatever the
  // workflow state is.
  if (role === 'done') return hasLocalCommitBase(task) ? complete(statuses, 'aiCommit') : null
  if (!settings || !role || ADVANCE_BLOCKING_STATES.includes(workflow.state) || workflow.pendingProposalId)
    return null

  // Maps each step to whether an agent does it, such as { planning: true, review: false }. A step
  // without a row is undefined and so counts as the person's.
  const isAi = Object.fromEntries(
    listStepModeRows(task, settings).map(({ step, checked }) => [step, checked]),
  )
  const slices = usesTaskSlices(task, settings)
  const review = isAi.review ? 'aiReviewing' : 'humanReview'

  if (role === 'todo') {
    // The move stays visible but disabled: with slices, agents implement the sub-tasks, and there
    // are none yet.
    const needsParts = slices && !facts.childTotal && isAi.implementation
    return isAi.planning ? null : moveTo(statuses, 'planned', needsParts ? 'Add sub-tasks first' : undefined)
  }
  if (role === 'planned' || role === 'implementing') {
    // Here an agent may implement, but the person has to start it after the planning step. With
    // slices this exception doesn't apply.
    const awaitsPlanReview = role === 'planned' && workflow.step === 'planning' && !slices
    if (isAi.implementation && !awaitsPlanReview) return null
    // A parent whose sub-tasks hold the work skips its own implementation and goes straight to
    // review. With 2 of 3 done there is no step yet; with 3 of 3 there is.
    if (slices && facts.childTotal)
      return facts.childDone === facts.childTotal ? moveTo(statuses, review) : null
    const move = moveTo(statuses, role === 'planned' ? 'implementing' : review)
    // Can only be true after the plan review exception above, since other tasks with an
    // implementing agent have already returned null.
    const startsFreeAgent =
      move?.role === 'implementing' &&
      isAi.implementation &&
      isFullAccessModeValue(settings.implementationPermissionMode.value)
    return startsFreeAgent ? { ...move, note: FULL_ACCESS } : move
  }
  if (role === 'aiReviewing') return isAi.review ? null : moveTo(statuses, 'humanReview')
  if (role !== 'humanReview') return null
  const state = workflow.completion?.state
  if (state === 'completing') return null
  if (state === 'failed') return complete(statuses, 'retryCompletion')
  // The task's own choice wins even if it is false; only null or undefined falls back to the
  // setting.
  const completes = task.overrides?.autoCompleteOnApproval ?? settings.autoCompleteOnApproval.value
  // Merging the work counts as approval.
  const isApproved = state === 'approved' || !!task.isMerged
  // An approved or merged task gets "Complete task". Otherwise `completes` decides between
  // "Approve and complete", which targets Done, and "Approve", which targets human review.
  const action = complete(statuses, isApproved ? 'complete' : 'approve', isApproved || completes)
  const note = isApproved || completes ? completionNote(task, settings) : APPROVED
  return action && { ...action, note }
}

/**
 * The step offered beside each main step. Kinds that aren't listed, such as a move, stand alone.
 */
const BESIDE: Partial<Record<TaskAdvanceKind, Exclude<TaskAdvanceKind, 'move'>>> = {
  retryCompletion: 'skipCompletion',
  complete: 'withdraw',
  approve: 'complete',
}
export function resolveSecondaryTaskAdvances(
  task: Task,
  statuses: Statuses,
  settings: FlatTaskSettings | null,
): TaskAdvanceAction[] {
  const primary = resolveTaskAdvance(task, statuses, settings)
  const kind = primary && BESIDE[primary.kind]
  // A merged task is offered completion without an approval on record, so there would be nothing
  // to withdraw.
  if (kind === 'withdraw' && task.workflow.completion?.state !== 'approved') return []
  const action = kind ? complete(statuses, kind, kind !== 'withdraw') : null
  if (!action) return []
  // The main approval's note may say that nothing is merged yet, so completion beside it needs a
  // note of its own.
  return [kind === 'complete' ? { ...action, note: completionNote(task, settings) } : action]
}

/** The permission that an action needs. */
export type TaskGate = [TaskAction, Partial<TaskActionContext>]
/**
 * Approval passes on whether it also completes the task, read from the target role. Skipping a
 * failed completion needs the same permission as completing, but with the follow-up action turned
 * off.
 */
export function taskActionForAdvance({ kind, status, role }: TaskAdvanceAction, task: Task): TaskGate {
  const gates: Record<TaskAdvanceKind, TaskGate> = {
    move: ['move', { task, status }],
    approve: ['approve', { task, completes: role === 'done' }],
    complete: ['complete', { task }],
    withdraw: ['withdrawApproval', { task }],
    retryCompletion: ['retryCompletion', { task }],
    skipCompletion: ['complete', { task, runPostCompletion: false }],
    aiCommit: ['aiCommit', { task }],
  }
  return gates[kind]
}
