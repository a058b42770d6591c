import type { Task, TaskStatus, TaskSummary } from '@shared/contract/task-records.ts'

const RECENT_MS = 7 * 24 * 60 * 60_000
const MAX_DONE = 50

export type MobileTaskNeedsYouReason =
  | 'completionFailed'
  | 'error'
  | 'stopped'
  | 'proposal'
  | 'input'
  | 'review'
export interface MobileTaskRowModel {
  task: Task
  reason?: MobileTaskNeedsYouReason
}
export interface MobileTaskGroups {
  needsYou: MobileTaskRowModel[]
  running: MobileTaskRowModel[]
  groups: { status: TaskStatus; rows: MobileTaskRowModel[] }[]
  done: MobileTaskRowModel[]
}
export type MobileTaskEntry =
  | {
      id: string
      kind: 'caption'
      key: string
      label: string
      count: number
      collapsible: boolean
      expanded: boolean
    }
  | { id: string; kind: 'row'; section: string; row: MobileTaskRowModel }

export const isTaskWorkflowActive = ({ workflow: { state } }: Pick<Task, 'workflow'>): boolean =>
  state === 'running' || state === 'queued'

type AskingTask = Pick<TaskSummary, 'status' | 'workflow'>
function mobileTaskNeedsYouReason(
  { workflow }: AskingTask,
  status: TaskStatus | undefined,
): MobileTaskNeedsYouReason | undefined {
  if (status?.role === 'done') return undefined
  if (workflow.completion?.state === 'failed') return 'completionFailed'
  // Nothing goes on by itself after Orvo was closed or somebody stopped the agent.
  if (workflow.state === 'error' || workflow.state === 'stopped') return workflow.state
  if (workflow.pendingProposalId) return 'proposal'
  if (workflow.state === 'awaitingInput') return 'input'
  return status?.role === 'humanReview' && workflow.completion?.state !== 'completing' ? 'review' : undefined
}
/** Whether a task needs the person's decision. Its agent's questions don't count, because they are shown with the thread. */
export function isTaskToDecideOn(task: AskingTask, status: TaskStatus | undefined): boolean {
  const reason = mobileTaskNeedsYouReason(task, status)
  return !!reason && reason !== 'input'
}
const countTasks =
  (isCounted: (task: AskingTask, status: TaskStatus | undefined) => unknown) =>
  (tasks: readonly AskingTask[], statuses: readonly TaskStatus[]): number => {
    const byId = new Map(statuses.map(status => [status.id, status]))
    return tasks.filter(task => isCounted(task, byId.get(task.status))).length
  }
export const countTasksNeedingYou = countTasks(mobileTaskNeedsYouReason)
export const countTasksToDecideOn = countTasks(isTaskToDecideOn)

const closedAt = ({ task }: MobileTaskRowModel) => task.closedAt ?? task.updatedAt
const byUpdate = (a: MobileTaskRowModel, b: MobileTaskRowModel) => b.task.updatedAt - a.task.updatedAt

/** Groups tasks by urgency: those that wait for the person, running tasks, then the rest. */
export function buildMobileTaskGroups({
  tasks,
  statuses,
  now,
}: {
  tasks: readonly Task[]
  statuses: readonly TaskStatus[]
  now: number
}): MobileTaskGroups {
  const byId = new Map(statuses.map(status => [status.id, status]))
  const needsYou: MobileTaskRowModel[] = []
  const running: MobileTaskRowModel[] = []
  const done: MobileTaskRowModel[] = []
  const others = new Map<string, MobileTaskRowModel[]>()
  for (const task of tasks) {
    const status = byId.get(task.status)
    const reason = mobileTaskNeedsYouReason(task, status)
    if (reason) needsYou.push({ task, reason })
    else if (status?.role === 'done') {
      if (closedAt({ task }) >= now - RECENT_MS) done.push({ task })
    } else if (isTaskWorkflowActive(task)) running.push({ task })
    else others.set(task.status, [...(others.get(task.status) ?? []), { task }])
  }
  return {
    needsYou: needsYou.toSorted(byUpdate),
    running: running.toSorted(byUpdate),
    groups: statuses.flatMap(status => {
      const rows = others.get(status.id)
      return rows && status.role !== 'done' ? [{ status, rows: rows.toSorted(byUpdate) }] : []
    }),
    done: done.toSorted((a, b) => closedAt(b) - closedAt(a)).slice(0, MAX_DONE),
  }
}

export function flattenMobileTaskEntries(
  { done, groups, needsYou, running }: MobileTaskGroups,
  expandedKeys: ReadonlySet<string>,
): MobileTaskEntry[] {
  const sections = [
    { key: 'needsYou', label: 'Needs you', rows: needsYou, collapsible: false },
    { key: 'running', label: 'Running', rows: running, collapsible: false },
    ...groups.map(({ rows, status }) => ({
      key: `status:${status.id}`,
      label: status.label,
      rows,
      collapsible: true,
    })),
    { key: 'done', label: 'Done', rows: done, collapsible: true },
  ]
  return sections.flatMap(({ collapsible, key, label, rows }): MobileTaskEntry[] => {
    if (!rows.length) return []
    const expanded = !collapsible || expandedKeys.has(key)
    const caption = { id: `caption:${key}`, kind: 'caption' as const, key, label, count: rows.length }
    return [
      { ...caption, collapsible, expanded },
      ...(expanded
        ? rows.map(row => ({ id: `row:${row.task.id}`, kind: 'row' as const, section: key, row }))
        : []),
    ]
  })
}
