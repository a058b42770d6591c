/*
 * Arranges the parts of a message into the pieces of its body. Tool calls and reasoning in
 * succession are collected as a run and become one activity item, which other visible content
 * ends. Repeated calls are removed before that, and at the end activity groups may be merged even
 * across the text between them.
 */
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { type ActivityGroup, buildActivityGroups, mergeThreadGroups } from './activity-groups.ts'
import { type ActivityStep, toolPartPresentation } from './activity-steps.ts'
import type {
  FilePart,
  PlanSnapshotPart,
  SessionMessagePart,
  TextPart,
  ToolPart,
  UiMessagePart,
} from './ui-message.ts'

/** A part with the turn that it belongs to. */
export interface PartEntry {
  part: UiMessagePart
  turnId: string
}
/** One piece of a message's body. */
export type MessageRenderItem =
  | { kind: 'text'; part: TextPart }
  | { kind: 'file'; part: FilePart; attachment: AiAttachment }
  | { kind: 'plan'; part: PlanSnapshotPart }
  | { kind: 'session-message'; part: SessionMessagePart }
  | { kind: 'activity'; phases: ActivityGroup[] }

type Placed = PartEntry & { position: number }

/** A call that is told twice stands where it began, as it was told last. */
function withoutRepeatedCalls(entries: readonly PartEntry[]): Placed[] {
  const latest = new Map<string, ToolPart>()
  let repeats = false
  for (const { part } of entries) {
    if (part.type !== 'dynamic-tool') continue
    repeats ||= latest.has(part.toolCallId)
    latest.set(part.toolCallId, part)
  }
  // The position is the index in the original entries. It has to be set before repeats are
  // removed, because `lastReasoning` counts in the same way and the ids of reasoning steps contain
  // it.
  const placed = entries.map((entry, position) => ({ ...entry, position }))
  if (!repeats) return placed
  return placed.flatMap(entry => {
    if (entry.part.type !== 'dynamic-tool') return [entry]
    // The first entry of a call takes the latest part and removes it from the map, so later ones
    // find nothing and vanish. A call at positions 0 and 3 ends up at 0 with the part from 3.
    const part = latest.get(entry.part.toolCallId)
    latest.delete(entry.part.toolCallId)
    return part ? [{ ...entry, part }] : []
  })
}

function toStep({ part, position, turnId }: Placed, canStream: boolean): ActivityStep | null {
  if (part.type === 'dynamic-tool')
    return { type: 'tool', id: part.toolCallId, part, presentation: toolPartPresentation(part), turnId }
  if (part.type !== 'reasoning') return null
  // Only the last reasoning part may stream; an earlier one still marked as streaming is shown as
  // finished.
  const streaming = canStream && part.state === 'streaming'
  return { type: 'reasoning', id: `reasoning:${turnId}:${position}`, text: part.text, streaming, turnId }
}

export function buildMessageRenderItems(
  entries: readonly PartEntry[],
  groupingKey: string | undefined,
  attachmentOf: (part: FilePart, index: number) => AiAttachment,
): MessageRenderItem[] {
  const lastReasoning = entries.findLastIndex(({ part }) => part.type === 'reasoning')
  const items: MessageRenderItem[] = []
  let run: ActivityStep[] = []
  // Counts file parts only, so `attachmentOf` gets 0 for the first file wherever it stands.
  let files = 0
  const closeRun = () => {
    if (run.length) items.push({ kind: 'activity', phases: buildActivityGroups(run, groupingKey) })
    run = []
  }
  for (const entry of withoutRepeatedCalls(entries)) {
    const { part } = entry
    const step = toStep(entry, entry.position === lastReasoning)
    if (step) {
      run.push(step)
      continue
    }
    // Skipped before the run is closed, so that this part doesn't split the activity around it. An
    // empty text does end the run, though it adds no item.
    if (part.type === 'data-agent-runs') continue
    closeRun()
    if (part.type === 'data-session-message') items.push({ kind: 'session-message', part })
    else if (part.type === 'data-plan-snapshot') items.push({ kind: 'plan', part })
    else if (part.type === 'file') items.push({ kind: 'file', part, attachment: attachmentOf(part, files++) })
    else if (part.type === 'text' && part.text) items.push({ kind: 'text', part })
  }
  // A message may end with activity, which no later part would close.
  closeRun()
  return mergeAcrossItems(items, groupingKey)
}

function mergeAcrossItems(items: MessageRenderItem[], groupingKey?: string): MessageRenderItem[] {
  const groups = items.flatMap(item => (item.kind === 'activity' ? item.phases : []))
  const merged = mergeThreadGroups(groups, groupingKey)
  // An equal count means that nothing was merged, and the items can stay as they are.
  if (merged.length === groups.length) return items
  const kept = new Map(merged.map(group => [group.id, group]))
  return items.flatMap((item): MessageRenderItem[] => {
    if (item.kind !== 'activity') return [item]
    // A merged group appears in the item that holds its id, and groups whose id is gone disappear.
    // If g2 is merged into g1 across a text, the result is g1 and the text, without an empty
    // activity item behind it.
    const phases = item.phases.flatMap(({ id }) => kept.get(id) ?? [])
    return phases.length ? [{ kind: 'activity', phases }] : []
  })
}
