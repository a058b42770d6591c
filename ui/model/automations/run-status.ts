import type {
  AutomationDebugRun,
  AutomationDebugStep,
  AutomationExecutionStatus,
} from '@shared/automations/records.ts'
import type { StatusFaceMood } from '@/model/app/status-moods.ts'

export type NodeRunStatus = AutomationExecutionStatus | 'pending'

export const RUN_STATUS_LOOKS: Readonly<
  Record<NodeRunStatus, { word: string; mood: StatusFaceMood; text: string }>
> = {
  running: { word: 'Running', mood: 'running', text: 'text-primary' },
  succeeded: { word: 'Done', mood: 'done', text: 'text-success' },
  failed: { word: 'Failed', mood: 'failed', text: 'text-error' },
  canceled: { word: 'Canceled', mood: 'failed', text: 'text-warning' },
  pending: { word: 'Pending', mood: 'idle', text: 'text-dimmed' },
  skipped: { word: 'Skipped', mood: 'idle', text: 'text-dimmed' },
}

/** What to show of a node that ran several times: the running step, or else the last one. */
export function findRunStep(run: AutomationDebugRun, nodeId: string): AutomationDebugStep | undefined {
  const steps = run.steps.filter(step => step.nodeId === nodeId)
  const running = run.status === 'running' && steps.findLast(({ status }) => status === 'running')
  return running || steps.at(-1)
}
export function nodeRunStatus(run: AutomationDebugRun, nodeId: string): NodeRunStatus {
  const status = findRunStep(run, nodeId)?.status
  if (status) return status === 'running' && run.status === 'canceled' ? 'canceled' : status
  if (run.triggerNodeId === nodeId) return 'succeeded'
  return run.status === 'running' ? 'pending' : 'skipped'
}
export function formatRunDuration(ms: number): string {
  const whole = Math.max(0, Math.floor(ms))
  if (whole < 1000) return `${whole} ms`
  const seconds = Math.floor(whole / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
/** Whether a record tells less than the one that is known: replies and events may overtake each other. */
export function isStaleRun(known: AutomationDebugRun | undefined, run: AutomationDebugRun): boolean {
  if (!known || run.status !== 'running') return false
  if (known.status !== 'running') return true
  const finished = ({ steps }: AutomationDebugRun) =>
    steps.filter(({ status }) => status !== 'running').length
  return run.steps.length < known.steps.length || finished(run) < finished(known)
}
