import type { Task } from '@shared/contract/task-records.ts'
import { flattenEffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { taskStepEffect } from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { tasksBlockedBy } from '@/model/tasks/task-relations.ts'
import type { TaskCommands } from './task-commands.ts'
import { WORD_LIST } from './unsaved-words.ts'

/** What waits for this task alone begins as soon as it is done or gone. */
export async function findReleasedTasks(
  { tasks }: AppState,
  commands: Pick<TaskCommands, 'getEffectiveProjectTaskSettings'>,
  task: Task,
): Promise<Task[]> {
  const waiting = tasksBlockedBy(task, tasks.byProject[task.projectId]?.byId ?? {}).filter(
    ({ facts }) => facts.openBlockerIds.length === 1 && facts.openBlockerIds[0] === task.id,
  )
  if (!waiting.length) return []
  const settings = await commands.getEffectiveProjectTaskSettings(task.projectId).catch(() => null)
  const of = { statuses: tasks.statuses, project: flattenEffectiveTaskSettings(settings) }
  return waiting.filter(one => {
    const facts = { ...one.facts, blocked: false, openBlockerIds: [] }
    return taskStepEffect(of, { ...one, facts }, facts) === 'step'
  })
}

export function describeReleasedTasks(released: readonly Task[]): string {
  const [waits, starts] = released.length > 1 ? ['wait', 'start'] : ['waits', 'starts']
  return `${WORD_LIST.format(released.map(({ number }) => `#${number}`))} ${waits} for it and ${starts} now`
}
