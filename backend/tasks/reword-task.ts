import type { Task } from '@shared/contract/task-records.ts'
import { planText } from '@shared/tasks/plan-text.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import type { TaskEdit } from './task-records.ts'

/** Notes that a task's title or text has changed, for its history and for the agents that have read it before. */
export function noteReworded(edit: TaskEdit, taskId: string, before: Pick<Task, 'body' | 'title'>): void {
  const { body, plan, title, workflow } = edit.get(taskId)
  if (title !== before.title)
    edit.event(taskId, 'user', { kind: 'titleChanged', from: before.title, to: title })
  if (body !== before.body) edit.event(taskId, 'user', { kind: 'bodyChanged', from: before.body })
  if (title === before.title && body === before.body) return
  const isWorkedOn = isTaskAtWork(edit.get(taskId)) || workflow.threads.implementation.length > 0
  const earlierText = isWorkedOn ? 'work' : planText(plan).trim() ? 'plan' : null
  edit.update(taskId, { workflow: { ...workflow, earlierText } })
}
