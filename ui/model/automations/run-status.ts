/*
 * Derives what the interface shows from the record of a run: a state for each node, marks for a
 * list, the edges that lead into running steps, and a duration text. Each function only reads the
 * run it is given and leaves it unchanged. When a node has several steps, the lookups pick one,
 * and the state of nodes and edges follows from it. The staleness check stands apart: it compares
 * two records of a run before one replaces the other.
 */
import { isTriggerNode } from '@shared/automations/graph.ts'
import type {
  AutomationDebugRun,
  AutomationDebugStep,
  AutomationExecutionStatus,
  AutomationNode,
} from '@shared/automations/records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { StatusFaceKind, StatusFaceMood } from '@/model/app/status-moods.ts'

/**
 * `pending` is derived below from a node without a step. No function here returns `waiting`, so a
 * caller has to decide on it.
 */
export type NodeRunStatus = AutomationExecutionStatus | 'pending' | 'waiting'

/**
 * The record type demands an entry for each status, so a status added to the union doesn't compile
 * until it has a look. `pending` and `skipped` differ only in their word.
 */
export const RUN_STATUS_LOOKS: Readonly<
  Record<NodeRunStatus, { word: string; mood: StatusFaceMood; kind?: StatusFaceKind; text: string }>
> = {
  running: { word: 'Running', mood: 'running', text: 'text-primary' },
  waiting: { word: 'Needs you', mood: 'waiting', text: 'text-warning' },
  succeeded: { word: 'Done', mood: 'done', text: 'text-success' },
  failed: { word: 'Failed', mood: 'failed', text: 'text-error' },
  canceled: { word: 'Canceled', mood: 'idle', kind: 'cancelled', text: 'text-warning' },
  pending: { word: 'Pending', mood: 'idle', text: 'text-dimmed' },
  skipped: { word: 'Skipped', mood: 'idle', text: 'text-dimmed' },
}

/** The step to show for a node that ran several times: the running one, or else the last. */
export function findRunStep(run: AutomationDebugRun, nodeId: string): AutomationDebugStep | undefined {
  const steps = run.steps.filter(step => step.nodeId === nodeId)
  // Once the run has ended, a step still recorded as running gets no preference, and the last one
  // counts.
  const running = run.status === 'running' && steps.findLast(({ status }) => status === 'running')
  return running || steps.at(-1)
}
/** Like `findRunStep`, for all nodes at once: a long run has thousands of steps. */
export function mapRunSteps(run: AutomationDebugRun): Map<string, AutomationDebugStep> {
  const last = run.steps.map(step => [step.nodeId, step] as const)
  const running = run.status === 'running' ? last.filter(([, { status }]) => status === 'running') : []
  // A Map keeps the last value given for a key. Later steps thus replace earlier ones, and the
  // running ones, appended at the end, replace both.
  return new Map([...last, ...running])
}
/**
 * Pass null for a node known to have no step; leaving the argument out, or passing undefined,
 * searches the steps again.
 */
export function nodeRunStatus(
  run: AutomationDebugRun,
  nodeId: string,
  step: AutomationDebugStep | null = findRunStep(run, nodeId) ?? null,
): NodeRunStatus {
  // A canceled run can still hold a step recorded as running, which would otherwise look active
  // forever.
  if (step) return step.status === 'running' && run.status === 'canceled' ? 'canceled' : step.status
  if (run.triggerNodeId === nodeId) return 'succeeded'
  return run.status === 'running' ? 'pending' : 'skipped'
}
export function stepThreadId({ output }: AutomationDebugStep): string | null {
  const value = output?.value
  if (!isPlainRecord(value)) return null
  // The thread of a nested session takes precedence over one directly in the value.
  const id = (isPlainRecord(value.session) && value.session.threadId) || value.threadId
  return typeof id === 'string' ? id : null
}
/** Id of the thread for which a running step waits. That thread shows its agent's questions. */
export const askingThreadId = (step: AutomationDebugStep): string | null =>
  step.status === 'running' ? stepThreadId(step) : null
export function formatRunDuration(ms: number): string {
  const whole = Math.max(0, Math.floor(ms))
  if (whole < 1000) return `${whole} ms`
  // 65400 ms become 65 seconds and then "1:05". Minutes aren't carried into hours, so an hour
  // reads "60:00".
  const seconds = Math.floor(whole / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
/** Whether a record is older than the known one. Replies and events can arrive in the wrong order. */
export function isStaleRun(known: AutomationDebugRun | undefined, run: AutomationDebugRun): boolean {
  // A record of an ended run is accepted whatever is known; a running one can't replace it
  // afterwards.
  if (!known || run.status !== 'running') return false
  if (known.status !== 'running') return true
  // Omitted steps are included, so a shortened list doesn't make a record look older.
  const count = ({ omittedSteps = 0, steps }: AutomationDebugRun) => omittedSteps + steps.length
  const running = ({ steps }: AutomationDebugRun) => steps.filter(({ status }) => status === 'running').length
  const finished = (one: AutomationDebugRun) => count(one) - running(one)
  // With three steps each, a record with two still running is older than one with a single running
  // step. Equal counts aren't stale.
  return count(run) < count(known) || finished(run) < finished(known)
}

export function findRunningEdges(
  run: AutomationDebugRun,
  edges: readonly { id: string; source: string; sourceHandle: string | null; target: string }[],
): Set<string> {
  if (run.status !== 'running') return new Set()
  const steps = mapRunSteps(run)
  const running = edges.filter(({ source, sourceHandle, target }) => {
    if (steps.get(target)?.status !== 'running') return false
    const step = steps.get(source)
    const hasLeft = step?.status === 'succeeded' || source === run.triggerNodeId
    // An edge without a handle fits any outcome; one with a handle must match the exit that the
    // source step took.
    return hasLeft && (!sourceHandle || sourceHandle === step?.outHandle)
  })
  return new Set(running.map(({ id }) => id))
}

export interface StepMark {
  id: string
  label: string
  status: NodeRunStatus
}
/** The executed steps, followed by nodes that the run hasn't reached. */
export function listStepMarks(run: AutomationDebugRun, nodes: readonly AutomationNode[]): StepMark[] {
  const visited = new Set(run.steps.map(({ nodeId }) => nodeId))
  // A node that ran three times gives three marks with step ids. An unvisited node gives one mark
  // with its node id.
  return [
    ...run.steps.map(({ label, nodeType, status, stepId }) => ({
      id: stepId,
      label: label || nodeType,
      status: status === 'running' && run.status === 'canceled' ? ('canceled' as const) : status,
    })),
    ...nodes
      .filter(node => !isTriggerNode(node) && !visited.has(node.id))
      .map(({ data, id }) => ({ id, label: data.label, status: nodeRunStatus(run, id) })),
  ]
}
