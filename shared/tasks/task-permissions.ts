/*
 * Works out which permissions a task action needs and compares them with those of a paired device.
 * A rule adds up the keys for the action itself and for what it may set off: an agent starting on
 * this task, on tasks it unblocks or on its parent. The helpers return key lists that are merged
 * without duplicates, and they keep no state between calls. Where the settings or the project's
 * tasks are unknown, the helpers that need them mostly fall back to the AI workflow keys.
 */
import { isFullAccessModeValue } from '../ai-modes.ts'
import type {
  Task,
  TaskFacts,
  TaskOverrides,
  TaskStatus,
  TaskWorkflowStep,
} from '../contract/task-records.ts'
import {
  type RemoteControlPermission,
  remoteControlPermissionCatalog,
} from '../remote-control/permissions.ts'
import type { TaskStepMode } from '../task-sizes.ts'
import type { FlatTaskSettings } from './effective-settings.ts'
import {
  isDoneStatus,
  isTaskAtWork,
  runsPostCompletionGit,
  statusOfRole,
  stepModeOf,
  taskStepEffect,
  workflowStepForRole,
  writesPullRequestSummaryWithAi,
} from './workflow-rules.ts'

/** Actions with tasks that may be forbidden to a paired device. */
export type TaskAction =
  | 'open'
  | 'create'
  | 'edit'
  | 'comment'
  | 'setParent'
  | 'setEnv'
  | 'linkPullRequest'
  | 'createEnv'
  | 'setBlockers'
  | 'delete'
  | 'move'
  | 'stopStep'
  | 'retryStep'
  | 'decideProposal'
  | 'requestFixes'
  | 'overrides'
  | 'projectSettings'
  | 'customize'
  | 'discuss'
  | 'suggest'
  | 'approve'
  | 'withdrawApproval'
  | 'complete'
  | 'retryCompletion'
  | 'previewCompletion'
  | 'aiCommit'

export interface TaskAccess {
  /**
   * False lets all actions through, whatever the permissions say.
   */
  remote: boolean
  permissions: Readonly<Record<RemoteControlPermission, boolean>>
}
export interface TaskActionContext {
  statuses: readonly TaskStatus[]
  task?: Task | null
  /** The settings without the task's own, which the rules apply themselves. */
  project?: FlatTaskSettings | null
  /** Null if unknown. */
  projectTasks?: readonly Task[] | null
  /**
   * The id of the column to move to or create in.
   */
  status?: string
  size?: string | null
  /**
   * Null means no parent. When a parent is set, undefined means that the new one isn't known.
   */
  parentId?: string | null
  overrides?: TaskOverrides
  /**
   * If given, even as false, this replaces the comparison of the overrides in completionChange.
   */
  changesCompletion?: boolean
  /**
   * Makes an approval need the same permissions as a completion.
   */
  completes?: boolean
  /**
   * Only an explicit false leaves out the keys for git and the pull request summary.
   */
  runPostCompletion?: boolean
  /**
   * Only an explicit false leaves the sub-tasks out of a deletion.
   */
  deleteChildren?: boolean
}
type Keys = readonly RemoteControlPermission[]

const entryOf = (key: RemoteControlPermission) =>
  remoteControlPermissionCatalog.find(entry => entry.key === key)
/**
 * Adds the keys that the catalog entry itself requires. The requirements of those keys aren't
 * followed any further.
 */
const withRequired = (key: RemoteControlPermission): Keys => [key, ...(entryOf(key)?.requires ?? [])]

const READ = withRequired('allowTaskRead')
const WRITE = withRequired('allowTaskWrite')
const WORKFLOW = withRequired('allowTaskWorkflow')
const AI_WORKFLOW: Keys = [...WORKFLOW, 'allowAiGrantPermissions']
const AI_SESSIONS: Keys = ['allowAiSessions']
const GIT: Keys = ['allowGitMutations']

/**
 * The set keeps the first place of each key, so the order of the lists decides the order in which
 * missing permissions are named.
 */
const join = (...lists: Keys[]): RemoteControlPermission[] => [...new Set(lists.flat())]

/**
 * Returns a copy with one step's mode replaced. A null mode drops the step's entry, so that the
 * mode for the task's size applies again.
 */
export function withStepMode(
  overrides: TaskOverrides | undefined,
  step: TaskWorkflowStep,
  mode: TaskStepMode | null,
): TaskOverrides {
  const { [step]: _old, ...others } = overrides?.stepModes ?? {}
  return { ...overrides, stepModes: mode ? { ...others, [step]: mode } : others }
}

/** The permissions for starting a step. Without `step`, an agent is assumed to run it. */
function stepStart(context: TaskActionContext, task: Task, step?: TaskWorkflowStep): Keys {
  const { project } = context
  if (!project) return AI_WORKFLOW
  if (step && stepModeOf(project, task, step) === 'human') return WRITE
  // The implementation's mode counts whichever step starts. Planning thus needs the larger set too
  // if an agent with full access would implement the task.
  const hasFullAccess =
    stepModeOf(project, task, 'implementation') === 'ai' &&
    isFullAccessModeValue(project.implementationPermissionMode.value)
  return hasFullAccess ? AI_WORKFLOW : WORKFLOW
}
/**
 * The keys for a task entering or staying in a column. A column without a step needs only write
 * access; one with a step needs what starting that step needs.
 */
function statusMove(context: TaskActionContext, task: Task, statusId: string): Keys {
  const status = context.statuses.find(({ id }) => id === statusId)
  if (!status) return AI_WORKFLOW
  const step = workflowStepForRole(status.role)
  return step ? stepStart(context, task, step) : WRITE
}
/** Whether agents work on the task, or on a part of it if it was split. Moving the task may stop them. */
const hasAgents = ({ projectTasks }: TaskActionContext, task: Task) =>
  isTaskAtWork(task) ||
  !!projectTasks?.some(part => part.slice && part.parentId === task.id && isTaskAtWork(part))

/**
 * An edit counts as a move into the task's own column, since an agent may start there. If one is
 * at work already, its step is added without regard to who runs it.
 */
function taskEdit(context: TaskActionContext, task: Task | null | undefined): Keys {
  if (!task) return WRITE
  return join(statusMove(context, task, task.status), isTaskAtWork(task) ? stepStart(context, task) : [])
}
/** The permissions for tasks that continue once these are finished or deleted. */
function unblocked(context: TaskActionContext, finishing: readonly string[]): Keys {
  if (!context.projectTasks) return AI_WORKFLOW
  const freed = context.projectTasks.filter(({ id, facts: { openBlockerIds } }) => {
    // The length has to be checked, because "every" is true for an empty list and would count
    // tasks without blockers as freed. With blockers a and b, finishing only a frees nothing;
    // finishing both does.
    const waits = openBlockerIds.length > 0 && !finishing.includes(id)
    return waits && openBlockerIds.every(blocker => finishing.includes(blocker))
  })
  return join(...freed.map(task => statusMove(context, task, task.status)))
}

type ChildChange = { kind: 'added' | 'removed'; done: boolean } | { kind: 'closed' }
/**
 * Predicts the parent's counts without changing the task. From 3 sub-tasks with 1 done, removing
 * the done one gives 2 and 0, adding an open one gives 4 and 1, and closing one gives 3 and 2.
 */
function applyChildChange(facts: TaskFacts, change: ChildChange): TaskFacts {
  const { childTotal, childDone } = facts
  if (change.kind === 'closed') return { ...facts, childDone: Math.min(childDone + 1, childTotal) }
  const by = change.kind === 'added' ? 1 : -1
  return {
    ...facts,
    childTotal: Math.max(0, childTotal + by),
    childDone: Math.max(0, childDone + (change.done ? by : 0)),
  }
}
/**
 * Whether a change of sub-tasks can't start anything here: an agent is active, or the column has
 * no step. Waiting for children is tested first, as the last line would take it for busy.
 */
function isTaskBusy(task: Task, statuses: readonly TaskStatus[]): boolean {
  const { state } = task.workflow
  if (state === 'waitingOnChildren') return false
  const role = statuses.find(({ id }) => id === task.status)?.role
  return (state !== 'idle' && state !== 'queued') || !workflowStepForRole(role)
}
/** The permissions for the parent task, which may continue after a change of its sub-tasks. */
function parentEffect(
  context: TaskActionContext,
  parentId: string | null | undefined,
  change: ChildChange,
): Keys {
  if (!parentId) return []
  const { projectTasks, project = null, statuses } = context
  if (!projectTasks) return AI_WORKFLOW
  const parent = projectTasks.find(({ id }) => id === parentId)
  if (!parent || isTaskBusy(parent, statuses)) return []
  if (!project) return AI_WORKFLOW
  const facts = applyChildChange(parent.facts, change)
  if (parent.workflow.state === 'waitingOnChildren') {
    const review = statusOfRole(statuses, 'aiReviewing')
    // Without the first check, a parent whose last sub-task was removed would count as complete
    // with 0 of 0.
    const isComplete = facts.childTotal > 0 && facts.childDone === facts.childTotal
    return isComplete ? statusMove(context, parent, review?.id ?? '') : []
  }
  // Only a changed effect counts. If slices apply and a planned parent gets its first one, "held"
  // becomes "wait" and the keys for its column are needed; a second one leaves "wait" as it was.
  const before = taskStepEffect({ statuses, project }, parent, parent.facts)
  const after = taskStepEffect({ statuses, project }, parent, facts)
  const starts = (after === 'step' || after === 'wait') && after !== before
  return starts ? statusMove(context, parent, parent.status) : []
}

function statusChange(context: TaskActionContext, statusId: string | undefined): Keys {
  const { task, statuses } = context
  if (!task) return statuses.some(({ id }) => id === statusId) ? WRITE : AI_WORKFLOW
  const target = statusId ?? task.status
  // Moving a task that is done already frees no blocked tasks and doesn't count for its parent
  // again.
  const closes = isDoneStatus(statuses, target) && !isDoneStatus(statuses, task.status)
  return join(
    statusMove(context, task, target),
    hasAgents(context, task) ? stepStart(context, task) : [],
    closes ? unblocked(context, [task.id]) : [],
    closes ? parentEffect(context, task.parentId, { kind: 'closed' }) : [],
  )
}
function completion(context: TaskActionContext, isGitCertain = false): Keys {
  const { task, project = null, statuses, runPostCompletion } = context
  const done = statusOfRole(statuses, 'done')
  // False without a task, which is why the assertions below hold.
  const runs = runPostCompletion !== false && Boolean(task)
  return join(
    done ? statusChange(context, done.id) : AI_WORKFLOW,
    isGitCertain || (runs && runsPostCompletionGit(task!, project)) ? GIT : [],
    runs && writesPullRequestSummaryWithAi(task!, project) ? AI_SESSIONS : [],
  )
}
const COMPLETION_KEYS = [
  'autoCompleteOnApproval',
  'postCompletionAction',
  'noEnvPostCompletionAction',
] as const
/**
 * A missing override and a null one count as equal, so only a real difference from the task's
 * present values asks for git.
 */
function completionChange({ task, overrides, changesCompletion }: TaskActionContext): Keys {
  const differs = COMPLETION_KEYS.some(key => (overrides?.[key] ?? null) !== (task?.overrides?.[key] ?? null))
  return (changesCompletion ?? (overrides ? differs : false)) ? GIT : []
}
function parentChange(context: TaskActionContext): Keys {
  const { task, parentId, statuses } = context
  // Choosing the present parent again changes nothing for either parent, so write access is
  // enough.
  if (!task || (parentId !== undefined && (parentId ?? null) === (task.parentId ?? null))) return WRITE
  const done = isDoneStatus(statuses, task.status)
  return join(
    WRITE,
    parentEffect(context, task.parentId, { kind: 'removed', done }),
    parentEffect(context, parentId, { kind: 'added', done }),
  )
}
function deletion(context: TaskActionContext): Keys {
  const { task, projectTasks, deleteChildren, statuses } = context
  if (!task) return WRITE
  if (!projectTasks) return AI_WORKFLOW
  const going = new Set([task])
  // A set's loop also visits entries added while it runs, so this reaches sub-tasks at any depth.
  // It ends because a task is added only once.
  if (deleteChildren !== false)
    for (const { id } of going) for (const other of projectTasks) if (other.parentId === id) going.add(other)
  return join(
    WRITE,
    ...[...going].map(one => taskEdit(context, one)),
    unblocked(
      context,
      [...going].map(({ id }) => id),
    ),
    parentEffect(context, task.parentId, { kind: 'removed', done: isDoneStatus(statuses, task.status) }),
  )
}
function creation(context: TaskActionContext): Keys {
  const { status = 'backlog', size = null, parentId, statuses } = context
  // Holds just the fields that the step modes are read from. The cast hides the others, so
  // statusMove and stepStart must not read more from a task.
  const draft = { size, overrides: undefined } as Pick<Task, 'size' | 'overrides'> as Task
  return join(
    statusMove(context, draft, status),
    parentEffect(context, parentId, { kind: 'added', done: isDoneStatus(statuses, status) }),
  )
}
function overriding(context: TaskActionContext): Keys {
  const { task } = context
  if (!task) return AI_WORKFLOW
  // If the new overrides aren't known, the implementation is assumed to go to an agent, which
  // can't lead to the smaller set.
  const overrides = context.overrides ?? withStepMode(task.overrides, 'implementation', 'ai')
  return join(stepStart(context, { ...task, overrides }), completionChange(context))
}

/**
 * The record type demands a rule for each action, so a new action doesn't compile without one.
 */
const RULES: Record<TaskAction, (context: TaskActionContext) => Keys> = {
  open: () => READ,
  previewCompletion: () => READ,
  create: creation,
  edit: context => {
    const { task, size } = context
    // Checks the new size, as it can change who runs a step. Null is a size to set here; undefined
    // means unchanged.
    return taskEdit(context, task && size !== undefined ? { ...task, size } : task)
  },
  comment: context => taskEdit(context, context.task),
  setParent: parentChange,
  setEnv: () => WRITE,
  linkPullRequest: () => WRITE,
  withdrawApproval: () => WRITE,
  createEnv: () => [...WRITE, ...GIT],
  setBlockers: context =>
    context.task ? statusMove(context, context.task, context.task.status) : AI_WORKFLOW,
  delete: deletion,
  move: context => statusChange(context, context.status),
  stopStep: context => (context.task ? stepStart(context, context.task) : AI_WORKFLOW),
  retryStep: context => (context.task ? stepStart(context, context.task) : AI_WORKFLOW),
  decideProposal: context => (context.task ? stepStart(context, context.task) : AI_WORKFLOW),
  // Names the step, unlike the rules above, so write access is enough if a person implements the
  // task.
  requestFixes: context => (context.task ? stepStart(context, context.task, 'implementation') : AI_WORKFLOW),
  overrides: overriding,
  projectSettings: () => AI_WORKFLOW,
  customize: () => [...AI_WORKFLOW, 'allowAutomationManagement'],
  discuss: () => [...WRITE, ...AI_SESSIONS],
  suggest: () => [...READ, ...AI_SESSIONS],
  approve: context => (context.completes ? completion(context) : WRITE),
  complete: context => completion(context),
  // Asks for git even if the settings or the task name no git action.
  retryCompletion: context => completion(context, true),
  aiCommit: () => [...WRITE, ...GIT, ...AI_SESSIONS],
}

/** The permissions for an action. If something isn't known, the larger set is required. */
export function taskActionPermissions(
  action: TaskAction,
  context: TaskActionContext,
): RemoteControlPermission[] {
  // Also copies the list, so callers never get hold of the shared constants.
  return join(RULES[action](context))
}
/** Names of the missing permissions; always empty on the desktop. */
export function missingTaskActionPermissions(
  action: TaskAction,
  access: TaskAccess,
  context: TaskActionContext,
): string[] {
  if (!access.remote) return []
  return taskActionPermissions(action, context)
    .filter(key => !access.permissions[key])
    .map(key => entryOf(key)?.label ?? key)
}
export function isTaskActionAllowed(
  action: TaskAction,
  access: TaskAccess,
  context: TaskActionContext,
): boolean {
  return missingTaskActionPermissions(action, access, context).length === 0
}
export function formatMissingPermissions(labels: readonly string[]): string {
  return `Needs ${labels.join(', ')}`
}

const isGranted = ({ remote, permissions }: TaskAccess, keys: Keys) =>
  !remote || keys.every(key => permissions[key])
export const taskAccessCanRead = (access: TaskAccess): boolean => isGranted(access, READ)
export const taskAccessCanWrite = (access: TaskAccess): boolean => isGranted(access, WRITE)
