import { parsePlanText, workstreamText } from '@shared/tasks/plan-text.ts'
import type { TaskEdit } from './task-records.ts'

/** Stores a plan that the person has edited. Finished workstreams count as finished only up to the first new or changed one. */
export function editPlan(edit: TaskEdit, taskId: string, text: string): void {
  const { plan, workflow } = edit.get(taskId)
  const { markdown, workstreams } = parsePlanText(text)
  const finished = plan?.workstreams.slice(0, workflow.workstreamProgress ?? 0).map(workstreamText) ?? []
  const first = workstreams.findIndex(one => !finished.includes(workstreamText(one)))
  const progress = first < 0 ? workstreams.length : first
  edit.update(taskId, {
    plan: text.trim() ? { markdown, workstreams } : null,
    workflow: {
      ...workflow,
      earlierText: workflow.earlierText === 'plan' ? null : workflow.earlierText,
      workstreamProgress: workflow.workstreamProgress === null ? null : progress,
    },
  })
}
