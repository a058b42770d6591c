/*
 * Works out what happens to waiting tasks when the task that blocks them goes away or comes back.
 * Before a task is finished or deleted, the first two functions find the tasks it would set going
 * and put them into words. When it is restored, `bringBack` compares the blocked tasks before and
 * after, and reports which agents stopped and which still work.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { flattenEffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { isTaskAtWork, startsAgent } from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { listWords } from '@/model/app/texts/formats.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { tasksBlockedBy } from '@/model/tasks/task-relations.ts'
import type { TaskCommands } from './task-commands.ts'

/** Returns the tasks that are only blocked by this one. When this task is done or deleted, agents start working on them. */
export async function findReleasedTasks(
  { tasks }: AppState,
  commands: Pick<TaskCommands, 'getEffectiveProjectTaskSettings'>,
  task: Task,
): Promise<Task[]> {
  // One open blocker is not enough; it must be this task. A task with the open blockers [5, 8]
  // stays blocked when 5 is done, so it is left out.
  const waiting = tasksBlockedBy(task, tasks.byProject[task.projectId]?.byId ?? {}).filter(
    ({ facts }) => facts.openBlockerIds.length === 1 && facts.openBlockerIds[0] === task.id,
  )
  if (!waiting.length) return []
  // Fetched only when something waits. A failed request doesn't reject: the check goes on with
  // what flattening null gives.
  const settings = await commands.getEffectiveProjectTaskSettings(task.projectId).catch(() => null)
  const of = { statuses: tasks.statuses, project: flattenEffectiveTaskSettings(settings) }
  return waiting.filter(one => {
    // The stored facts still name this task as a blocker, so the check runs on facts that describe
    // the time after it is gone.
    const facts = { ...one.facts, blocked: false, openBlockerIds: [] }
    return startsAgent(of, { ...one, facts })
  })
}

const nameTasks = (tasks: readonly Task[]) => listWords(tasks.map(({ number }) => `#${number}`))
export function describeReleasedTasks(released: readonly Task[]): string {
  const [waits, starts] = released.length > 1 ? ['wait', 'start'] : ['waits', 'starts']
  return `${nameTasks(released)} ${waits} for it and ${starts} now`
}

/**
 * Restores a task, which blocks others again. Returns a message about agents that had started on those meanwhile, or an empty
 * text.
 */
export async function bringBack(
  { tasks }: AppState,
  task: Task,
  bring: () => Promise<unknown>,
): Promise<string> {
  // Must be collected before the restore, because a task whose agent stops then could no longer be
  // told from one that never started.
  const begun = tasksBlockedBy(task, tasks.byProject[task.projectId]?.byId ?? {}).filter(isTaskAtWork)
  await bring()
  // Looks the tasks up again to see their state after the restore; those no longer loaded drop
  // out.
  const now = begun.flatMap(({ id }) => findTaskById(tasks, id) ?? [])
  const [going, waiting] = [now.filter(isTaskAtWork), now.filter(one => !isTaskAtWork(one))]
  return [
    ...(waiting.length
      ? [`${nameTasks(waiting)} ${waiting.length > 1 ? 'wait' : 'waits'} for it again.`]
      : []),
    ...(going.length ? [`An agent still works on ${nameTasks(going)}.`] : []),
  ].join(' ')
}
