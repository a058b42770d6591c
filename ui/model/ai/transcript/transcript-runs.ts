/*
 * Groups the messages of a transcript into runs of one author and derives what is shown around
 * them. `groupTranscriptRuns` cuts the runs and divides each into entries, `keepKnownRuns` can
 * then put back unchanged runs of the previous list, and `transcriptRunStatus` sums up a single
 * run. `turnFooterAnchors` needs the runs in transcript order, because it assigns an answer to the
 * last user message before it.
 */
import type { AiSessionStatus, TurnCompletionStats } from '@shared/ai/session-records.ts'
import { messageAuthorKey, type TranscriptView } from './authors.ts'
import type { PartEntry } from './message-render-items.ts'
import type { UiMessage } from '../ui-message.ts'
import { sameList } from '../../app/lists.ts'

/** A row of the transcript: a message, or consecutive messages that contain only steps. */
export type TranscriptEntry =
  | { kind: 'message'; id: string; message: UiMessage }
  | { kind: 'activity'; id: string; messages: UiMessage[]; parts: PartEntry[] }
/** Consecutive messages of one author under one heading. */
export interface TranscriptRun {
  id: string
  messages: UiMessage[]
  entries: TranscriptEntry[]
  showHeader: boolean
}

const STEPS = new Set(['reasoning', 'dynamic-tool', 'data-plan-snapshot'])
/**
 * The length is checked because `every` is true for an empty list; a message without parts gets an
 * entry of its own.
 */
const isActivityOnly = ({ parts, role }: UiMessage) =>
  role === 'assistant' && parts.length > 0 && parts.every(({ type }) => STEPS.has(type))

function groupRunEntries(messages: readonly UiMessage[]): TranscriptEntry[] {
  const entries: TranscriptEntry[] = []
  let pending: UiMessage[] = []
  const close = () => {
    const [first] = pending
    if (first)
      entries.push({
        kind: 'activity',
        id: first.id,
        messages: pending,
        parts: pending.flatMap(({ id, parts }) => parts.map(part => ({ part, turnId: id }))),
      })
    // A new array, because the entry just added holds the old one.
    pending = []
  }
  for (const message of messages) {
    if (isActivityOnly(message)) {
      pending.push(message)
      // The changed files are shown below the steps that changed them, so the group ends here.
      if (message.metadata.fileChanges) close()
      continue
    }
    close()
    entries.push({ kind: 'message', id: message.id, message })
  }
  // Steps at the end of a run have no message after them that would close their group.
  close()
  return entries
}

export function groupTranscriptRuns(messages: readonly UiMessage[], view: TranscriptView): TranscriptRun[] {
  const groups: UiMessage[][] = []
  let last: { key: string; model: string | undefined } | null = null
  for (const message of messages) {
    const { metadata, role } = message
    const model = metadata.completionStats?.model
    const key = role === 'assistant' ? messageAuthorKey(message, view) : null
    // The model is part of the comparison, so a message without stats, whose model is undefined,
    // doesn't join one whose model is known.
    if (last && key === last.key && model === last.model && !metadata.startsAgentRun) {
      groups.at(-1)!.push(message)
      continue
    }
    groups.push([message])
    // With null the next message can't join, so two user messages in a row become two runs.
    last = key === null ? null : { key, model }
  }
  return groups.map(group => {
    // The first message gives the run its id and alone decides about the heading. If it consists
    // only of `data-session-message` parts, the run has none.
    const { id, parts, role } = group[0]!
    const says = !parts.length || parts.some(({ type }) => type !== 'data-session-message')
    return { id, messages: group, entries: groupRunEntries(group), showHeader: role === 'assistant' && says }
  })
}

/** Reuses unchanged runs of the previous list, so that their components aren't drawn again. */
export function keepKnownRuns(
  before: readonly TranscriptRun[],
  runs: readonly TranscriptRun[],
): TranscriptRun[] {
  // The id of a run is that of its first message, so a run that now begins with another message
  // counts as new.
  const known = new Map(before.map(run => [run.id, run]))
  return runs.map(run => {
    const other = known.get(run.id)
    return other && sameList(other.messages, run.messages) ? other : run
  })
}

export interface TranscriptRunStatus {
  state: 'live' | 'failed' | 'stopped' | 'done' | 'idle'
  liveLabel: string | null
  /** The prompt isn't confirmed by the backend yet. */
  isSending?: boolean
  /**
   * True if the agent has reported nothing yet, not even thoughts. Its model may be thinking, or the model's maker doesn't answer.
   */
  isSilent?: boolean
  durationMs: number | null
  stats: TurnCompletionStats | null
  /** Why the run has failed. Missing if the thread shows its error below the answers. */
  error?: string
  /** Empty if the run used the thread's model. */
  modelLabel: string
  copyText: string
}

const PARTS_OF_TIME = ['toolCallsDurationMs', 'thinkingDurationMs', 'messageGenerationDurationMs'] as const
function mergeStats(all: readonly TurnCompletionStats[]): TurnCompletionStats | null {
  const last = all.at(-1)
  if (!last || all.length === 1) return last ?? null
  const sum = (key: 'durationMs' | 'inputTokens' | 'outputTokens' | 'costUsd') =>
    all.reduce((total, stats) => total + stats[key], 0)
  // What isn't summed, such as the model, comes from the last answer.
  const merged: TurnCompletionStats = {
    ...last,
    durationMs: sum('durationMs'),
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    costUsd: sum('costUsd'),
  }
  for (const key of PARTS_OF_TIME) {
    // Answers that don't report this time are skipped: 200, nothing and 300 give 500. If none
    // reports it, the value stays undefined, so that an unknown time isn't taken for zero.
    const known = all.flatMap(stats => stats[key] ?? [])
    merged[key] = known.length ? known.reduce((total, ms) => total + ms, 0) : undefined
  }
  return merged
}

export const isLiveStatus = (status: AiSessionStatus): boolean =>
  status === 'submitted' || status === 'streaming' || status === 'cancelling'

const THINKING = 'Thinking'
function liveLabel(
  status: AiSessionStatus,
  message: UiMessage | undefined,
  start: string | null | undefined,
): string {
  if (status === 'cancelling') return 'Stopping'
  // Only the newest part decides, so a finished tool call or text falls through to the last line.
  const part = message?.parts.at(-1)
  if (part?.type === 'dynamic-tool' && part.state.startsWith('input-')) return 'Working'
  if (part?.type === 'text' && part.state === 'streaming') return 'Writing'
  return start ?? THINKING
}

/**
 * Uses `||`, so an empty name also falls back to the model's id.
 */
const modelOfStats = (stats: TurnCompletionStats | undefined): string =>
  stats?.modelName || stats?.model || ''
export function threadModelOf(messages: readonly UiMessage[]): string {
  const last = messages.findLast(({ metadata, role }) => role === 'assistant' && metadata.completionStats)
  return modelOfStats(last?.metadata.completionStats)
}

export function transcriptRunStatus(
  { messages }: Pick<TranscriptRun, 'messages'>,
  context: {
    isLatest: boolean
    status: AiSessionStatus
    error?: string | null
    /**
     * The run's label is left empty if its model equals this one.
     */
    threadModel: string
    /** Status text until the agent's program runs, and null afterwards. */
    start?: string | null
  },
): TranscriptRunStatus {
  const { error, isLatest, start, status, threadModel } = context
  const answers = messages.filter(({ role }) => role === 'assistant')
  const last = answers.at(-1)
  const stats = mergeStats(answers.flatMap(({ metadata }) => metadata.completionStats ?? []))
  // The status and the error belong to the whole thread, so they apply only to its latest run. An
  // earlier run is judged by its own messages.
  const isLive = isLatest && isLiveStatus(status)
  const hasThreadError = isLatest && !!error
  const label = isLive ? liveLabel(status, last, start) : null
  const part = last?.parts.at(-1)
  // The label `Thinking` is also the fallback when no thought is streaming. This tells the two
  // cases apart, and only the fallback sets `isSilent`.
  const isThinking = part?.type === 'reasoning' && part.state === 'streaming'
  // Takes the newest answer that has stats, since the last one may still be without them.
  const model = modelOfStats(
    answers.findLast(({ metadata }) => metadata.completionStats)?.metadata.completionStats,
  )
  // The order of the cases matters: a live run stays `live` even if its last answer is marked as
  // failed, and a failure wins over a stop. `done` needs stats, so a run that ended without them
  // is `idle`.
  return {
    state: isLive
      ? 'live'
      : hasThreadError || last?.metadata.failed
        ? 'failed'
        : last?.metadata.stopped
          ? 'stopped'
          : stats
            ? 'done'
            : 'idle',
    liveLabel: label,
    ...(label === THINKING && !isThinking && { isSilent: true }),
    ...(isLive && last?.metadata.isSending && { isSending: true }),
    durationMs: stats?.durationMs ?? null,
    stats,
    ...(!isLive && !hasThreadError && last?.metadata.error && { error: last.metadata.error }),
    modelLabel: model === threadModel ? '' : model,
    copyText: answers.flatMap(({ metadata }) => metadata.copyText || []).join('\n\n'),
  }
}

/**
 * Maps the message under which a turn's summary is shown to the id of that turn: the last message of the last run that answered
 * it.
 */
export function turnFooterAnchors(
  runs: readonly TranscriptRun[],
  isOwnAgent: (message: UiMessage) => boolean,
): Map<string, string> {
  // The first message stands for the whole run, as all messages of an assistant's run share one
  // author key.
  const qualifies = ({ messages: [first], showHeader }: TranscriptRun) =>
    showHeader &&
    first!.role === 'assistant' &&
    !first!.metadata.turnId?.startsWith('agent-report:') &&
    isOwnAgent(first!)
  // A later run of the same turn replaces the earlier one. If two qualifying runs follow a prompt,
  // the summary goes below the last message of the second.
  const latest = new Map<string, string>()
  // Null until the first user message, so answers before it get no summary.
  let turn: string | null = null
  for (const run of runs) {
    const first = run.messages[0]!
    if (first.role === 'user') turn = first.id
    else if (turn !== null && qualifies(run)) latest.set(turn, run.messages.at(-1)!.id)
  }
  // Swaps keys and values, because the summary is looked up by message.
  return new Map([...latest].map(([turnId, messageId]) => [messageId, turnId]))
}
