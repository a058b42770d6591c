/*
 * Writes a task as Markdown for an AI prompt and wraps it in a pane context, together with the
 * task's identity and the pane it belongs to. The text is built once from the tasks loaded at that
 * moment.
 */
import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { type TaskSize, taskSizeLabel } from '@shared/task-sizes.ts'
import { planText } from '@shared/tasks/plan-text.ts'
import { createPaneContext } from '../ai/prompt/pane-contexts.ts'
import type { PaneAddress } from '../workspace/state.ts'
import type { TasksState } from './state.ts'
import { formatTaskRef } from './task-display.ts'

type Known = Pick<TasksState, 'statuses' | 'byProject'>

function formatTaskForAiContext(
  task: Task,
  { byProject, statuses }: Known,
  sizes: readonly TaskSize[],
): string {
  const all = byProject[task.projectId]?.byId ?? {}
  // Blockers that aren't loaded have no number to show and are left out. If none remains, the
  // facts below still say "Blocked".
  const blockers = task.facts.openBlockerIds.flatMap(id => (all[id] ? [`#${all[id].number}`] : []))
  const facts = [
    `Status: ${statuses.find(({ id }) => id === task.status)?.label ?? task.status}`,
    `Size: ${taskSizeLabel(task.size, sizes) ?? 'unsized'}`,
    ...(blockers.length ? [`Blocked by: ${blockers.join(', ')}`] : task.facts.blocked ? ['Blocked'] : []),
  ]
  const plan = planText(task.plan).trim()
  // Empty lines separate the parts. A missing body is stated, while a missing plan drops its
  // heading too.
  return [
    `# ${formatTaskRef(task)} ${task.title}`,
    facts.join(' · '),
    '## Body',
    task.body.trim() || 'No description.',
    ...(plan ? ['## Plan', plan] : []),
  ].join('\n\n')
}

export function createTaskAiContext(
  tasks: Known,
  task: Task,
  { paneId, tabId }: PaneAddress,
  sizes: readonly TaskSize[],
): PaneContext {
  const { id: taskId, number, projectId, title } = task
  return createPaneContext(
    formatTaskForAiContext(task, tasks, sizes),
    { kind: 'task', projectId, taskId, number, title, part: 'whole' },
    { tabId, paneId, projectId },
  )
}
