/*
 * Decides whether a change of a task is worth a notification, and words it. The task before and
 * after the change is compared, so that a state is reported when it begins and not while it lasts.
 * The more specific moments come first, and a finished step is the fallback.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { plainFailure } from '@shared/errors.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { TaskNotifications } from '@shared/settings/notification-settings.ts'
import { isTaskAtWork, roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

type Moment = [rule: keyof TaskNotifications, body: string, isSo: (task: Task) => boolean]
/**
 * The first match wins, so the order decides which text is shown if several moments begin at once.
 */
const MOMENTS: readonly Moment[] = [
  ['needsInput', 'Needs your input', ({ workflow }) => workflow.state === 'awaitingInput'],
  ['workflowFailed', 'Workflow failed', ({ workflow }) => workflow.state === 'error'],
  ['slicePlanWaiting', 'Slice plan waiting', ({ workflow }) => workflow.reason === 'proposalPending'],
  [
    'humanReview',
    'Ready for human review',
    ({ status }) => roleOfStatus(TASK_STATUSES, status) === 'humanReview',
  ],
]
const MAX_BODY = 200

/**
 * A step also counts as finished if the task stays at work but goes on to another step. Failed,
 * stopped and queued tasks are left out.
 */
function hasFinishedStep(before: Task, task: Task): boolean {
  const isOver = !isTaskAtWork(task) || task.workflow.step !== before.workflow.step
  return isTaskAtWork(before) && isOver && !['error', 'stopped', 'queued'].includes(task.workflow.state)
}

/**
 * Returns the notification for a task that has changed. Null if there is nothing to report, or if the person doesn't want to
 * know.
 */
export function resolveTaskNotification(
  { notifications }: Partial<AppSettings>,
  before: Task,
  task: Task,
): { title: string; body: string } | null {
  const own = notifications?.projectOverrides?.[task.projectId]
  // Rules that a project has enabled replace the general ones entirely; the two aren't merged.
  const rules = own?.enabled ? own.tasks : notifications?.tasks
  // A moment is reported unless its rule is false, even without any settings, whereas a finished
  // step needs its rule turned on.
  const told = MOMENTS.find(([rule, , isSo]) => rules?.[rule] !== false && isSo(task) && !isSo(before))
  const step = rules?.stepFinished && hasFinishedStep(before, task) ? 'Step finished' : null
  const { error } = task.workflow
  const body = told?.[0] === 'workflowFailed' && error ? plainFailure(error) : (told?.[1] ?? step)
  return body ? { title: `#${task.number} ${task.title}`, body: body.slice(0, MAX_BODY) } : null
}
