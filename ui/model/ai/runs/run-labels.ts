/*
 * Translates the states of agent runs, subagents and background tasks into the labels, faces and
 * titles shown for them. Finished runs take both label and face from one table, while unfinished
 * ones are judged by whether they wait for the person. Grouping by turn and the choice between
 * list and grid are here too, so that the views share the same rules.
 */
import type { AiSubagent } from '@shared/ai/session-records.ts'
import type { AgentRun, AiBackgroundTask } from '@shared/ai/thread-work.ts'
import { formatDuration } from '../../app/texts/formats.ts'
import type { StatusFaceMood } from '../../app/status-moods.ts'
import type { AiRunTreeEntry } from './run-tree.ts'

export interface WorkFace {
  mood: StatusFaceMood
  colorClass: string
}
const face = (mood: StatusFaceMood, colorClass: string): WorkFace => ({ mood, colorClass })
const RUNNING = face('running', 'text-primary')
const DONE = face('done', 'text-success')
const WAITING = face('waiting', 'text-warning')
const FAILED = face('failed', 'text-error')
const STOPPED = face('idle', 'text-muted')

/**
 * These labels are also compared as text: run-list.ts looks for "failed", and subagent-digest.ts
 * for "failed", "stopped" and "timed out". Rewording one here without changing it there alters
 * sorting and counts.
 */
const OUTCOMES = {
  done: { label: 'reported back', face: DONE },
  failed: { label: 'failed', face: FAILED },
  stopped: { label: 'stopped', face: STOPPED },
  timedOut: { label: 'timed out', face: face('idle', 'text-error') },
}

type RunState = Pick<AgentRun, 'asks' | 'outcome' | 'statusLine'>
export function agentRunStatusText({ asks, outcome, statusLine }: RunState): string {
  // An outcome wins over an open question, so a run that is done but still has `asks` set reads
  // "reported back".
  if (outcome) return OUTCOMES[outcome].label
  return asks ? `needs you: ${asks}` : statusLine || 'working'
}
export function agentRunOutcomeFace({ asks, outcome }: RunState): WorkFace {
  if (outcome) return OUTCOMES[outcome].face
  return asks ? WAITING : RUNNING
}
/** How long an agent's run took. While it hasn't finished, `elapsedMs` is shown instead. */
export function agentRunDuration({ finishedAtMs, startedAtMs }: AgentRun, elapsedMs = 0): string {
  return formatDuration(finishedAtMs ? finishedAtMs - startedAtMs : elapsedMs)
}

export function subagentTitle(entry: { title?: string | null } | null | undefined, position: number): string {
  // `||` rather than `??`, so a title of spaces also falls back, for example to "Subagent 2".
  return entry?.title?.trim() || `Subagent ${position}`
}
/**
 * The order of the checks decides: waiting for input comes before all else, and a failure before a
 * cancellation. A missing state counts as unknown, not as idle.
 */
function subagentStateStatus(state: AiSubagent['state'], needsYou: boolean): WorkFace & { label: string } {
  if (needsYou || state?.kind === 'requiresAction') return { ...WAITING, label: 'needs you' }
  if (state?.kind === 'running') return { ...RUNNING, label: 'running' }
  if (state?.kind !== 'idle') return { ...STOPPED, label: 'unknown' }
  if (state.failed) return { ...FAILED, label: 'failed' }
  return state.stopReason === 'cancelled' ? { ...STOPPED, label: 'stopped' } : { ...DONE, label: 'idle' }
}
export function subagentEntryStatus(entry: AiRunTreeEntry, needsYou: boolean): WorkFace & { label: string } {
  const outcome = entry.run?.outcome
  // The outcome is used only when nothing waits for the person. It is more exact than the state: a
  // run that timed out has an idle state marked as failed, but is labelled "timed out" here.
  if (!outcome || needsYou || entry.state?.kind === 'requiresAction')
    return subagentStateStatus(entry.state, needsYou)
  return { ...OUTCOMES[outcome].face, label: OUTCOMES[outcome].label }
}

export function groupByAnchorTurn<T extends { anchorTurnId?: string }>(
  items: readonly T[],
): Map<string, T[]> {
  const groups = new Map<string, T[]>()
  for (const item of items) {
    // Items without an anchor turn are left out of the result, since there is no turn to show them
    // at.
    if (!item.anchorTurnId) continue
    const group = groups.get(item.anchorTurnId)
    if (group) group.push(item)
    else groups.set(item.anchorTurnId, [item])
  }
  return groups
}
/** Above this number, entries are shown as a grid of small cells. */
export const MAX_LIST_ROWS = 12
export function subagentListLayout(count: number): 'list' | 'grid' {
  // The limit itself still fits a list: 12 entries give a list, 13 a grid.
  return count > MAX_LIST_ROWS ? 'grid' : 'list'
}

export function backgroundTaskTitle({ command, description, name, taskType }: AiBackgroundTask): string {
  // The first text that isn't blank wins, in this order, and the task type is the last resort.
  return [command, name, description].map(text => text?.trim()).find(Boolean) ?? taskType
}
export function backgroundTaskFace({ state }: Pick<AiBackgroundTask, 'state'>): WorkFace {
  if (state === 'running') return RUNNING
  if (state === 'failed') return FAILED
  // Any state other than running, failed or completed is shown as stopped.
  return state === 'completed' ? DONE : STOPPED
}
export const BACKGROUND_TASK_STOP_UNSUPPORTED = "This agent can't stop background tasks from Orvo"
