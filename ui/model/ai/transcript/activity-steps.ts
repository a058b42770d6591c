/*
 * Defines the steps of a transcript and derives what is shown for a single tool call: its status,
 * duration, arguments, presentation and changed lines. Most functions compute their result from
 * the part each time. The presentation and the line counts are instead worked out on first use and
 * kept per part object, so repeated calls with the same part return the same result. Grouping and
 * titles build on these values, and both use isUndone to treat declined, cancelled and failed
 * calls alike.
 */
import { countLineChanges, type LineCounts } from '@shared/line-diff.ts'
import { formatDuration } from '../../app/texts/formats.ts'
import type { StatusFaceKind, StatusFaceMood } from '../../app/status-moods.ts'
import { classifyToolCall, type ToolCallPresentation } from '../tools/tool-classification.ts'
import { isEmptyToolValue, isRecord } from '../tool-values.ts'
import type { ToolPart } from '../ui-message.ts'

/**
 * The presentation describes the same call as the part, so grouping can read its kind, target and
 * label without classifying the call again.
 */
export interface ToolStep {
  type: 'tool'
  id: string
  part: ToolPart
  presentation: ToolCallPresentation
  turnId: string
}
export interface ReasoningStep {
  type: 'reasoning'
  id: string
  text: string
  streaming: boolean
  turnId: string
}
export type ActivityStep = ToolStep | ReasoningStep

export type ToolStepStatus = 'running' | 'success' | 'error' | 'cancelled' | 'declined' | 'interrupted'

/** The status of a tool call. Without a result, it is running if the message still streams (`live`), else interrupted. */
export function toolStepStatus(
  { outcome, state }: Pick<ToolPart, 'outcome' | 'state'>,
  live: boolean,
): ToolStepStatus {
  // The outcome goes first because a declined call can also have the state 'output-error', which
  // would otherwise show it as failed.
  if (outcome) return outcome
  if (state === 'output-error') return 'error'
  if (state === 'output-available') return 'success'
  return live ? 'running' : 'interrupted'
}

/** Whether the call was declined, cancelled or failed, so that it changed nothing. */
export const isUndone = ({ part }: ToolStep): boolean =>
  part.outcome !== undefined || part.state === 'output-error'

/**
 * The face kind is set only for calls that ended without success or error; the mood alone covers
 * the others.
 */
export interface StepStatusLook {
  label: string
  icon: string
  tone: string
  mood: StatusFaceMood
  kind?: StatusFaceKind
}
/**
 * Calls that ended this way share a muted tone and an idle mood, and differ in label, icon and
 * face.
 */
const ended = (label: string, icon: string, kind: StatusFaceKind): StepStatusLook => ({
  label,
  icon,
  tone: 'text-muted',
  mood: 'idle',
  kind,
})
/**
 * The record type demands a look for every status, so a new status doesn't compile until it has
 * one here.
 */
export const stepStatusLooks: Readonly<Record<ToolStepStatus, StepStatusLook>> = {
  running: { label: 'Running', icon: 'i-lucide-loader-circle', tone: 'text-dimmed', mood: 'running' },
  success: { label: 'Done', icon: 'i-lucide-check', tone: 'text-dimmed', mood: 'done' },
  error: { label: 'Failed', icon: 'i-lucide-x', tone: 'text-error', mood: 'failed' },
  cancelled: ended('Cancelled', 'i-lucide-circle-slash', 'cancelled'),
  declined: ended('Declined', 'i-lucide-ban', 'declined'),
  interrupted: ended('Interrupted', 'i-lucide-circle-pause', 'interrupted'),
}

type Timed = Pick<ToolPart, 'startedAtMs' | 'completedAtMs'>
export function toolStepMs({ completedAtMs, startedAtMs }: Timed): number | null {
  // A missing or zero time gives null, meaning unknown. If the end lies before the start, the
  // result is 0 instead of a negative duration.
  return startedAtMs && completedAtMs ? Math.max(0, completedAtMs - startedAtMs) : null
}
export function toolStepDuration(part: Timed): string | undefined {
  const ms = toolStepMs(part)
  // Compares with null because 0 ms is a known duration and still gets a text.
  return ms === null ? undefined : formatDuration(ms)
}

export function firstErrorLine(text: string): string {
  // Only the first 50 lines are searched, which bounds the work for long outputs. Blank lines are
  // skipped, so '\n  Error: x\nmore' gives 'Error: x'; without any text the result is empty.
  const line = text.split('\n', 50).find(candidate => candidate.trim())
  return line?.trim().slice(0, 120) ?? ''
}
export function isShortSingleLine(text: string): boolean {
  // The limit is inclusive, and a line break at the very end already makes the text too long for
  // one line.
  return text.length <= 100 && !/[\r\n]/.test(text)
}

/** Arguments with simple values, for a table of names and values. */
export function toolArgRows(input: unknown): [name: string, value: string][] {
  if (!isRecord(input)) return []
  return Object.entries(input).flatMap(([name, value]): [string, string][] => {
    if (typeof value === 'string') return value ? [[name, value]] : []
    // Numbers and booleans are kept even if they are 0 or false; null, arrays and objects get no
    // row.
    return typeof value === 'number' || typeof value === 'boolean' ? [[name, String(value)]] : []
  })
}
/**
 * A prepared display text wins over the raw input. A string is returned as it is, since JSON would
 * add quotes and escape its line breaks.
 */
export function toolArgsText({ displayInput, input }: Pick<ToolPart, 'displayInput' | 'input'>): string {
  if (displayInput) return displayInput
  if (isEmptyToolValue(input)) return ''
  return typeof input === 'string' ? input : JSON.stringify(input, null, 2)
}

// Caches what is shown for a tool call, by its part of the message. A changed call gets a new part, so entries never get stale.
const presentations = new WeakMap<ToolPart, ToolCallPresentation>()
/**
 * Null is a stored result here, for a part without diffs, so a lookup has to test for undefined to
 * find out whether the work was done.
 */
const counts = new WeakMap<ToolPart, LineCounts | null>()

export function toolPartPresentation(part: ToolPart): ToolCallPresentation {
  let presentation = presentations.get(part)
  if (!presentation) {
    const { diffs, displayInput = null, input, kind = null, output, title, toolName } = part
    // Some agents name the changed files only in the diffs, so their paths are taken from there.
    const isNamedByDiffs = !part.locations.length && /^(?:edit|delete|move)$/.test(kind ?? '')
    // Locations given by the call itself win; the paths of the diffs only fill in when there are
    // none and the kind changes files.
    const locations = isNamedByDiffs ? diffs.map(({ path }) => ({ path })) : part.locations
    // The classifier gets the input as text: a string unchanged, anything else as JSON, and '{}'
    // if there is none.
    presentation = classifyToolCall({
      name: toolName,
      displayName: title,
      kind,
      input: typeof input === 'string' ? input : JSON.stringify(input ?? {}),
      displayInput,
      locations,
      output,
    })
    presentations.set(part, presentation)
  }
  return presentation
}
export function toolPartLineCounts(part: ToolPart): LineCounts | null {
  let sum = counts.get(part)
  if (sum === undefined) {
    // Null says that there is nothing to count, unlike zeros, which stand for diffs without
    // changed lines.
    sum = part.diffs.length ? { additions: 0, deletions: 0 } : null
    for (const diff of sum ? part.diffs : []) {
      const shown = countLineChanges(diff.oldText, diff.newText)
      // Counts that come with the diff take precedence over those computed from its texts,
      // separately for additions and deletions.
      sum!.additions += diff.additions ?? shown.additions
      sum!.deletions += diff.deletions ?? shown.deletions
    }
    counts.set(part, sum)
  }
  return sum
}
