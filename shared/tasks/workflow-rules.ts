import type {
  PostCompletionAction,
  Task,
  TaskFacts,
  TaskStatus,
  TaskStatusRole,
  TaskWorkflowStep,
} from '../contract/task-records.ts'
import type { TaskStepMode } from '../task-sizes.ts'
import { type FlatTaskSettings, getStepModesForSize, usesTaskSlices } from './effective-settings.ts'

const STEP_OF_ROLE: Partial<Record<TaskStatusRole, TaskWorkflowStep>> = {
  todo: 'planning',
  planned: 'implementation',
  implementing: 'implementation',
  aiReviewing: 'review',
}
export function workflowStepForRole(role: TaskStatusRole | undefined): TaskWorkflowStep | null {
  return (role && STEP_OF_ROLE[role]) ?? null
}
/** The step that runs in a column. Planned tasks only wait for theirs. */
export function columnStepForRole(role: TaskStatusRole | undefined): TaskWorkflowStep | null {
  return role === 'planned' ? null : workflowStepForRole(role)
}

export const roleOfStatus = (statuses: readonly TaskStatus[], id: string) =>
  statuses.find(status => status.id === id)?.role
export const statusOfRole = (statuses: readonly TaskStatus[], role: TaskStatusRole) =>
  statuses.find(status => status.role === role)
const normalizeName = (text: string) => text.toLowerCase().replaceAll(/\s/g, '')
/** The column with this id or label, ignoring case and blanks. */
export const findStatusByName = (statuses: readonly TaskStatus[], text: string) =>
  statuses.find(({ id, label }) => [id, label].some(name => normalizeName(name) === normalizeName(text)))
export const isDoneStatus = (statuses: readonly TaskStatus[], id: string) =>
  roleOfStatus(statuses, id) === 'done'
/**
 * Whether agents leave the parts of a split task alone while the task itself is in this column. "Planned" doesn't count: a split
 * task waits there for its parts.
 */
export const isRestStatus = (statuses: readonly TaskStatus[], id: string) =>
  ['backlog', 'todo'].includes(roleOfStatus(statuses, id) ?? '')

/** Whether the move completes the task, so that its work has to be dealt with. */
export const isCompletion = (
  statuses: readonly TaskStatus[],
  { status }: Pick<Task, 'status'>,
  to: string,
): boolean => isDoneStatus(statuses, to) && !isDoneStatus(statuses, status)

/** Refuses a move if the task was moved since the person saw it, because a phone's request may arrive late. */
export function requireStillIn(
  statuses: readonly TaskStatus[],
  { number, status }: Pick<Task, 'number' | 'status'>,
  { from, to }: { from: string | undefined; to: string },
): void {
  if (from === undefined || status === from || status === to) return
  const now = statuses.find(({ id }) => id === status)?.label ?? status
  throw new Error(`#${number} was moved to ${now} meanwhile, and stays there.`)
}

type WithWorkflow = Pick<Task, 'workflow'>
/** Whether an agent works on the task, or waits there for an answer of the person. */
export const isTaskAtWork = ({ workflow: { state } }: WithWorkflow): boolean =>
  state === 'running' || state === 'awaitingInput'
/** Whether an agent works on the task, or begins as soon as the queue lets it. */
export const isTaskUnderWay = (task: WithWorkflow): boolean =>
  isTaskAtWork(task) || task.workflow.state === 'queued'

export function countRunningStepsByStep(tasks: Iterable<Task>): Record<TaskWorkflowStep, number> {
  const counts = { planning: 0, implementation: 0, review: 0 }
  for (const task of tasks) if (task.workflow.step && isTaskAtWork(task)) counts[task.workflow.step]++
  return counts
}

export function stepModeOf(
  settings: FlatTaskSettings,
  task: Pick<Task, 'size' | 'overrides'>,
  step: TaskWorkflowStep,
): TaskStepMode {
  return task.overrides?.stepModes?.[step] ?? getStepModesForSize(task, settings)[step].value
}

/** A top-level task in the project's own folder. */
export function isNoEnvTask({ envId, facts, parentId }: Pick<Task, 'envId' | 'facts' | 'parentId'>): boolean {
  return !facts.isPart && (envId ? !envId.startsWith('wt:') : !parentId)
}

interface WorkflowRules {
  statuses: readonly TaskStatus[]
  project: FlatTaskSettings | null
}
/**
 * The next action for a task in its current status: nothing, wait for a decision about its slices, wait for its sub-tasks, or
 * start an agent.
 */
export type TaskStepEffect = 'none' | 'held' | 'wait' | 'step'
export function taskStepEffect(
  { statuses, project }: WorkflowRules,
  task: Task,
  facts: TaskFacts,
): TaskStepEffect {
  const role = roleOfStatus(statuses, task.status)
  const step = workflowStepForRole(role)
  if (!step || !project) return 'none'
  if (step === 'planning' && task.workflow.pendingProposalId) return 'held'
  if (stepModeOf(project, task, step) === 'human' || task.facts.blocked) return 'none'
  if (step === 'implementation' && usesTaskSlices({ ...task, facts }, project, true)) {
    if (!facts.childTotal) return 'held'
    return role === 'implementing' && facts.childDone === facts.childTotal ? 'step' : 'wait'
  }
  return 'step'
}

/**
 * Whether a task in "Planned" waits until the person starts it. The project may let the implementation start automatically, and
 * slices were approved with the whole plan.
 */
export function awaitsStart({ statuses, project }: WorkflowRules, task: Task): boolean {
  const { state, step } = task.workflow
  if (roleOfStatus(statuses, task.status) !== 'planned' || state === 'queued') return false
  // Tasks that are waiting already don't start when the project's rule changes.
  const isHeld = step === 'planning' || (!task.facts.isPart && !!project?.reviewPlans.value)
  return isHeld && !usesTaskSlices(task, project)
}
/** The task as it is right after being moved to another column. */
export const putInto = (task: Task, status: string): Task => ({
  ...task,
  status,
  workflow: { ...task.workflow, state: 'idle', step: null },
})
/** Whether an agent starts working on the task in its current column. */
export const startsAgent = (rules: WorkflowRules, task: Task): boolean =>
  !awaitsStart(rules, task) && taskStepEffect(rules, task, task.facts) === 'step'

/** Whether agents have worked on the task or it has an environment. Before that it has no files. */
export const isBegun = ({ envId, workflow }: Pick<Task, 'envId' | 'workflow'>): boolean =>
  !!envId || Object.values(workflow.threads).flat().length > 0

/** The git action on completion: null for none, "unknown" while the settings aren't known. */
export function effectivePostCompletionAction(
  task: Task,
  settings: Partial<FlatTaskSettings> | null,
): PostCompletionAction | 'unknown' | null {
  if (isNoEnvTask(task) && settings?.noEnvOverrides?.value !== false) {
    const action = task.overrides?.noEnvPostCompletionAction ?? settings?.noEnvPostCompletionAction?.value
    if (settings?.noEnvOverrides?.value === undefined || !action) return 'unknown'
    return action === 'nothing' ? null : action
  }
  if (task.facts.isPart || !task.envId?.startsWith('wt:')) return null
  const action = task.overrides?.postCompletionAction ?? settings?.postCompletionAction?.value
  if (!action) return 'unknown'
  return action === 'nothing' ? null : action
}
export function runsPostCompletionGit(task: Task, settings: Partial<FlatTaskSettings> | null): boolean {
  return effectivePostCompletionAction(task, settings) !== null
}
export function writesPullRequestSummaryWithAi(
  task: Task,
  settings: Partial<FlatTaskSettings> | null,
): boolean {
  const action = effectivePostCompletionAction(task, settings)
  const opens = action === 'unknown' || action === 'openPullRequest'
  return opens && settings?.pullRequestBodyAiSummary?.value !== false
}
