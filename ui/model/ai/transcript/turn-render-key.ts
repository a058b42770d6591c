/*
 * Reduces a turn to a string that can be compared instead of the turn itself. `turnRenderKey`
 * joins the turn's own fields with one short key per item, and `itemKey` gives each known kind of
 * item its own leading letter. Whatever should cause a new rendering has to leave a trace in this
 * string.
 */
import type { AiTurn, AiTurnItem } from '@shared/ai/session-records.ts'

const ENDS = 16
const flag = (value: unknown) => (value ? 1 : 0)

function textSegmentKey(prefix: string, text: string, streaming: boolean): string {
  // A text of up to 32 characters goes in whole; one of 40 gives 40, its first 16 and its last 16
  // characters. The length reveals text that was added in the middle.
  const shown = text.length > 2 * ENDS ? text.slice(0, ENDS) + text.slice(-ENDS) : text
  return `${prefix}${text.length}:${flag(streaming)}:${shown}`
}
function outputLength(output: unknown): number {
  // -1 tells a missing output from an empty string, whose length is 0.
  if (output === null || output === undefined) return -1
  return typeof output === 'string' ? output.length : JSON.stringify(output).length
}
function itemKey(item: AiTurnItem): string {
  switch (item.kind) {
    case 'text':
    case 'reasoning':
      return textSegmentKey(item.kind === 'text' ? 't' : 'r', item.segment.text, item.segment.streaming)
    case 'tool': {
      const { call } = item
      const counts = [call.diffs, call.findings, call.images].map(list => list?.length ?? 0)
      const known = [
        call.id,
        call.name,
        call.displayName ?? '',
        call.success ?? '',
        outputLength(call.output),
      ]
      return `c${[...known, ...counts, call.kind ?? '', call.locations?.length ?? 0, call.locations?.[0]?.path ?? '', flag(call.streaming)].join(':')}`
    }
    case 'plan-snapshot':
      return `p${item.snapshot.entries.map(({ status }) => status[0]).join('')}`
    case 'session-message':
      return `m${JSON.stringify(item.message)}`
    case 'attachment':
      return `a${item.attachment.id}:${item.attachment.previewUrl ?? ''}`
    case 'agent-runs':
      return `g${JSON.stringify(item.runIds)}`
    default:
      return 'x'
  }
}

/**
 * Two copies of a turn with the same key look the same. Long texts are represented by their length and ends, to keep the
 * comparison cheap.
 */
export function turnRenderKey(turn: AiTurn): string {
  const { fileChanges } = turn
  // The paths change when the project's folder was renamed.
  const changes = fileChanges && [flag(fileChanges.reverted), ...fileChanges.fileList.map(({ path }) => path)]
  // `join` writes a missing `changes` as an empty string and a list as its entries separated by
  // commas.
  return [
    turn.role,
    JSON.stringify(turn.author),
    turn.items.length,
    turn.items.map(itemKey).join(','),
    flag(turn.completionStats),
    flag(turn.stopped),
    changes,
    turn.displaySegments?.length ?? -1,
    turn.mode ?? '',
    turn.submittedAtMs ?? '',
  ].join('|')
}
