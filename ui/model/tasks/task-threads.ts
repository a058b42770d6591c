/*
 * Groups a task's AI threads for display: by workflow phase, by whether they work on the task or
 * discuss it, and by workstream of its plan. Link data comes from the history entries or lookup
 * functions that the caller passes in, and no state is kept here. Threads that need no attention
 * are picked by their activity alone, without regard to a task.
 */
import type { AiSessionHistoryEntry, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { Task, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { TASK_WORKFLOW_PHASES } from '@shared/task-sizes.ts'

type Link = { kind: string; taskId?: string; step?: TaskWorkflowStep; workstream?: number }
/**
 * A missing entry and an entry without a link both become null. The cast checks nothing at run
 * time, so callers compare `kind`, `taskId` and `step` themselves.
 */
const linkOf = (entry: AiSessionHistoryEntry | null | undefined) => (entry?.link ?? null) as Link | null

export interface WorkflowThreadRow {
  step: TaskWorkflowStep
  threadId: string
  entry: AiSessionHistoryEntry | null
  /** The thread has moved on to another step. */
  completed: boolean
}
export function listWorkflowThreadRows(
  { workflow: { threads } }: Task,
  find: (threadId: string) => AiSessionHistoryEntry | null,
): WorkflowThreadRow[] {
  // Rows follow the phase order, and a thread listed under two phases gets a row in each.
  return TASK_WORKFLOW_PHASES.flatMap(step =>
    threads[step].map(threadId => {
      const entry = find(threadId)
      const current =
        linkOf(entry)?.step ?? TASK_WORKFLOW_PHASES.findLast(other => threads[other].includes(threadId))
      // The link's step decides where a thread is now; without one, the last phase that lists it
      // does. A thread listed under the first and third phases is then completed in the first row
      // and not in the third.
      return { step, threadId, entry, completed: current !== step }
    }),
  )
}

/** Separates threads that work on the task from those that only discuss it. */
export function splitTaskThreads(
  history: readonly AiSessionHistoryEntry[],
  taskId: string,
): { workflow: AiSessionHistoryEntry[]; discussion: AiSessionHistoryEntry[] } {
  const own = history.filter(entry => linkOf(entry)?.kind === 'task' && linkOf(entry)?.taskId === taskId)
  const ofStep = (has: boolean) => own.filter(entry => Boolean(linkOf(entry)?.step) === has)
  return { workflow: ofStep(true), discussion: ofStep(false) }
}

/** Idle threads without a pending request or error. */
export function threadsWithoutAttention(threads: readonly AiThreadSummary[]): AiThreadSummary[] {
  return threads.filter(
    ({ activity, archived, busy, pending }) =>
      !archived && !busy && !pending.length && (!activity || activity === 'completion'),
  )
}

export interface WorkstreamProgress {
  index: number
  title: string
  state: 'done' | 'current' | 'pending'
  threadIds: string[]
}
export function workstreamProgressStates(
  { plan, workflow }: Task,
  linkOfThread: (threadId: string) => unknown,
): WorkstreamProgress[] {
  const workstreams = plan?.workstreams ?? []
  const threads = workflow.threads.implementation.map(threadId => ({
    threadId,
    workstream: (linkOfThread(threadId) as Link | null)?.workstream,
  }))
  const isKnown =
    workflow.workstreamProgress !== null || threads.some(({ workstream }) => workstream !== undefined)
  if (!workstreams.length || !isKnown) return []
  // Counts finished workstreams from the front. With 1 of 3 finished, an active implementation
  // gives done, current, pending; an idle one gives done, pending, pending.
  const progress = workflow.workstreamProgress ?? 0
  const isActive = workflow.step === 'implementation' && workflow.state !== 'idle'
  return workstreams.map(({ title }, index) => ({
    index,
    title,
    state: index < progress ? 'done' : index === progress && isActive ? 'current' : 'pending',
    threadIds: threads.filter(({ workstream }) => workstream === index).map(({ threadId }) => threadId),
  }))
}
