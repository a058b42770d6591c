/*
 * Gathers the steps of a transcript into groups that can be shown under one heading each.
 * buildActivityGroups first splits the steps into runs of neighbours that belong together, then
 * closeGroup works out the title, line counts, duration and status of each complete run. Last,
 * mergeThreadGroups joins groups that send the same message even if they aren't neighbours, so it
 * works on finished groups and has to combine their durations and statuses again.
 */
import {
  type ActivityStep,
  isUndone,
  toolPartLineCounts,
  toolStepMs,
  type ToolStep,
} from './activity-steps.ts'
import { activityGroupTitle, type ActivityGroupKind, type ActivityTitle } from './activity-titles.ts'
import { recognizeAppTool } from '../tools/tool-classification.ts'
import { textOf, toolCallArguments } from '../tool-values.ts'

/** Consecutive steps of a similar kind under one heading. */
export interface ActivityGroup extends ActivityTitle {
  /**
   * The id of the first step, so it stays the same while steps are added at the end.
   */
  id: string
  kind: ActivityGroupKind
  /**
   * Never empty: the first step is read without a check when groups are closed and merged.
   */
  steps: ActivityStep[]
  additions: number
  deletions: number
  /** Null unless the durations of all steps are known. */
  durationMs: number | null
  status: 'running' | 'failed' | 'done'
}

/**
 * Kinds with the same value here share a group, so a read followed by a search becomes one
 * 'explore' group.
 */
const KINDS: Readonly<Record<ToolStep['presentation']['kind'], ActivityGroupKind>> = {
  app: 'app',
  thread: 'thread',
  read: 'explore',
  search: 'explore',
  think: 'explore',
  edit: 'edit',
  delete: 'edit',
  move: 'edit',
  execute: 'run',
  mcp: 'mcp',
  browser: 'browser',
  fetch: 'other',
  other: 'other',
}
/**
 * Reasoning has no presentation to look up; as 'explore' it joins the reads and searches around
 * it.
 */
function activityGroupKind(step: ActivityStep): ActivityGroupKind {
  return step.type === 'reasoning' ? 'explore' : KINDS[step.presentation.kind]
}

/**
 * Null means that the step isn't a message to a thread, which callers keep apart from a message's
 * text.
 */
function sentMessage(step: ActivityStep): string | null {
  if (
    step.type !== 'tool' ||
    recognizeAppTool(step.part.toolName, step.part.input)?.name !== 'message_thread'
  )
    return null
  return textOf(toolCallArguments(step.part.input).text)
}

/**
 * Decides whether a step continues a run of the same kind, comparing it only with the first step.
 * Kinds not named here always join; calls to one MCP server with different families don't.
 */
function joins(kind: ActivityGroupKind, first: ActivityStep, next: ActivityStep): boolean {
  if (kind !== 'thread' && kind !== 'mcp' && kind !== 'other') return true
  if (first.type !== 'tool' || next.type !== 'tool') return false
  const [a, b] = [first.presentation, next.presentation]
  if (kind === 'mcp') return a.server === b.server && a.family === b.family
  if (kind === 'other') return a.label === b.label
  const message = sentMessage(first)
  // Without the null check, two thread calls that send no message would count as equal.
  return message !== null && first.turnId === next.turnId && message === sentMessage(next)
}

/**
 * An outcome ends a call even if its state still says that input is awaited.
 */
const isRunning = (step: ActivityStep) =>
  step.type === 'reasoning'
    ? step.streaming
    : !step.part.outcome && (step.part.state === 'input-streaming' || step.part.state === 'input-available')

/**
 * Needs at least one step, whose id becomes the id of the group.
 */
function closeGroup(kind: ActivityGroupKind, steps: ActivityStep[]): ActivityGroup {
  const tools = steps.filter((step): step is ToolStep => step.type === 'tool')
  // Reasoning steps have no times and are left out. One unknown time makes the total null, and so
  // does a group without tool calls.
  const times = tools.map(({ part }) => toolStepMs(part))
  const counts = tools.map(step => (isUndone(step) ? null : toolPartLineCounts(step.part)))
  // A call that was declined or cancelled has an `outcome`; it didn't fail.
  const { outcome, state } = tools.at(-1)?.part ?? {}
  // Only the last call counts, so an earlier failure that was followed by a success doesn't mark
  // the group as failed.
  const failed = state === 'output-error' && !outcome
  return {
    id: steps[0]!.id,
    kind,
    steps,
    ...activityGroupTitle(kind, steps),
    additions: counts.reduce((sum, count) => sum + (count?.additions ?? 0), 0),
    deletions: counts.reduce((sum, count) => sum + (count?.deletions ?? 0), 0),
    durationMs:
      tools.length && !times.includes(null) ? times.reduce<number>((sum, ms) => sum + ms!, 0) : null,
    status: steps.some(isRunning) ? 'running' : failed ? 'failed' : 'done',
  }
}

/**
 * Returns a new group under the id of the first. A failure on either side marks the result as
 * failed, unless something is still running.
 */
function mergeGroups(first: ActivityGroup, more: ActivityGroup): ActivityGroup {
  const { durationMs, status, steps } = first
  const statuses = [status, more.status]
  return {
    ...first,
    steps: [...steps, ...more.steps],
    durationMs: durationMs === null || more.durationMs === null ? null : durationMs + more.durationMs,
    status: statuses.includes('running') ? 'running' : statuses.includes('failed') ? 'failed' : 'done',
  }
}
/** Merges calls that send the same message to several threads, also when there is text between them. */
export function mergeThreadGroups(groups: readonly ActivityGroup[], groupingKey?: string): ActivityGroup[] {
  const merged: ActivityGroup[] = []
  // Maps a message to its index in merged. The indexes stay valid because groups are only appended
  // or replaced in place.
  const places = new Map<string, number>()
  for (const group of groups) {
    const first = group.steps[0]!
    const message = group.kind === 'thread' ? sentMessage(first) : null
    // Equal messages merge only within one turn, unless a groupingKey takes the place of the turn
    // id. The JSON array keeps the two values apart.
    const key = message === null ? null : JSON.stringify([groupingKey ?? first.turnId, message])
    const place = key === null ? undefined : places.get(key)
    if (place !== undefined) merged[place] = mergeGroups(merged[place]!, group)
    else {
      if (key !== null) places.set(key, merged.length)
      merged.push(group)
    }
  }
  return merged
}

export function buildActivityGroups(steps: readonly ActivityStep[], groupingKey?: string): ActivityGroup[] {
  const runs: { kind: ActivityGroupKind; steps: ActivityStep[] }[] = []
  for (const step of steps) {
    const kind = activityGroupKind(step)
    const open = runs.at(-1)
    // Only the last run can grow, so read, edit, read gives three groups.
    if (open?.kind === kind && joins(kind, open.steps[0]!, step)) open.steps.push(step)
    else runs.push({ kind, steps: [step] })
  }
  return mergeThreadGroups(
    runs.map(run => closeGroup(run.kind, run.steps)),
    groupingKey,
  )
}
