/*
 * Turns the parts of a message into the items to draw. Tool calls and reasoning in a row are
 * collected as steps until a part of another kind, apart from agent runs, closes the run and makes
 * it one activity item. At the end, activity groups are merged across the items between them,
 * which can make an activity item disappear.
 */
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { type ActivityGroup, buildActivityGroups, mergeThreadGroups } from './activity-groups.ts'
import { type ActivityStep, toolPartPresentation, type ToolStep } from './activity-steps.ts'
import type {
  FilePart,
  PlanSnapshotPart,
  SessionMessagePart,
  TextPart,
  ToolPart,
  UiMessagePart,
} from '../ui-message.ts'

export interface PartEntry {
  part: UiMessagePart
  turnId: string
}
export type MessageRenderItem =
  | { kind: 'text'; part: TextPart }
  | { kind: 'file'; part: FilePart; attachment: AiAttachment }
  | { kind: 'plan'; part: PlanSnapshotPart }
  | { kind: 'session-message'; part: SessionMessagePart }
  | { kind: 'activity'; phases: ActivityGroup[] }

/** The last state of each call if some calls occur twice, else null. A repeated call stays at its first place. */
function lastOfRepeatedCalls(entries: readonly PartEntry[]): Map<string, ToolPart> | null {
  const latest = new Map<string, ToolPart>()
  let calls = 0
  for (const { part } of entries) {
    if (part.type !== 'dynamic-tool') continue
    calls++
    latest.set(part.toolCallId, part)
  }
  return latest.size < calls ? latest : null
}

/** Caches steps by part: while a turn streams, the steps of finished calls keep their identity and aren't drawn again. */
const toolSteps = new WeakMap<ToolPart, ToolStep>()
function toolStepOf(part: ToolPart, turnId: string): ToolStep {
  let step = toolSteps.get(part)
  // The presentation is worked out once per part object and turn, so a call whose state changes
  // must come as a new part to be shown anew.
  if (step?.turnId !== turnId) {
    step = { type: 'tool', id: part.toolCallId, part, presentation: toolPartPresentation(part), turnId }
    toolSteps.set(part, step)
  }
  return step
}

export function buildMessageRenderItems(
  entries: readonly PartEntry[],
  groupingKey: string | undefined,
  attachmentOf: (part: FilePart, index: number) => AiAttachment,
): MessageRenderItem[] {
  const lastReasoning = entries.findLastIndex(({ part }) => part.type === 'reasoning')
  const items: MessageRenderItem[] = []
  let run: ActivityStep[] = []
  let files = 0
  const closeRun = () => {
    if (run.length) items.push({ kind: 'activity', phases: buildActivityGroups(run, groupingKey) })
    run = []
  }
  const repeated = lastOfRepeatedCalls(entries)
  for (const [position, { part, turnId }] of entries.entries()) {
    if (part.type === 'dynamic-tool') {
      // For the calls a, b, a, the first a takes the last state and is then deleted from the map,
      // so the second a finds nothing and adds no step.
      const latest = repeated ? repeated.get(part.toolCallId) : part
      repeated?.delete(part.toolCallId)
      if (latest) run.push(toolStepOf(latest, turnId))
      continue
    }
    if (part.type === 'reasoning') {
      // A reasoning part that still says it is streaming is treated as finished once a later one
      // exists.
      const streaming = position === lastReasoning && part.state === 'streaming'
      run.push({
        type: 'reasoning',
        id: `reasoning:${turnId}:${position}`,
        text: part.text,
        streaming,
        turnId,
      })
      continue
    }
    // Doesn't close the run, so steps before and after it stay in one activity.
    if (part.type === 'data-agent-runs') continue
    // Must come before the item is added, or the steps would land after the part that followed
    // them.
    closeRun()
    if (part.type === 'data-session-message') items.push({ kind: 'session-message', part })
    else if (part.type === 'data-plan-snapshot') items.push({ kind: 'plan', part })
    else if (part.type === 'file') items.push({ kind: 'file', part, attachment: attachmentOf(part, files++) })
    else if (part.type === 'text' && part.text) items.push({ kind: 'text', part })
  }
  closeRun()
  return mergeAcrossItems(items, groupingKey)
}

function mergeAcrossItems(items: MessageRenderItem[], groupingKey?: string): MessageRenderItem[] {
  const groups = items.flatMap(item => (item.kind === 'activity' ? item.phases : []))
  const merged = mergeThreadGroups(groups, groupingKey)
  // Equal counts are taken to mean that nothing was merged.
  if (merged.length === groups.length) return items
  const kept = new Map(merged.map(group => [group.id, group]))
  return items.flatMap((item): MessageRenderItem[] => {
    if (item.kind !== 'activity') return [item]
    // A group that was merged into another has no entry under its id and drops out; the merged
    // group takes the place of the one whose id it kept.
    const phases = item.phases.flatMap(({ id }) => kept.get(id) ?? [])
    return phases.length ? [{ kind: 'activity', phases }] : []
  })
}
