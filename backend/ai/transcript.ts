import { listSelectOptions } from '@shared/ai/agent-options.ts'
import { newAttachmentId, newMessageId, newSegmentId } from '@shared/ai/ids.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import {
  cutTurn,
  dropCompletedPlanEntries,
  finishTurnItems as finishItems,
  reduceSessionEvent,
} from '@shared/ai/reduce-session-event.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionView, AiTurn, QueuedPrompt, TurnFileChanges } from '@shared/ai/session-records.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import { finishTurnTiming, startTurnTiming } from '@shared/ai/turn-timing.ts'
import type { TurnEnd } from '../agents/agent-turns.ts'
import { removeBegun } from './prompts/change-queue.ts'
import type { ThreadRecord } from './thread-record.ts'

const MAX_PROMPT_HISTORY = 100

export type TurnStart = Pick<
  AiPromptRequest,
  'turnIds' | 'submittedAtMs' | 'historyText' | 'recordHistory'
> & {
  queueKind?: QueuedPrompt['kind']
  /** Notes that the agent gets with the prompt, and that aren't shown. */
  notes?: string
}
function toUserTurn(prompt: QueuedPrompt, start: TurnStart, mode: AiTurn['mode'], now: number): AiTurn {
  const { text, attachments, displaySegments, author, source } = prompt
  return {
    id: start.turnIds?.userTurnId ?? newMessageId(),
    role: 'user',
    streaming: false,
    mode,
    submittedAtMs: now,
    ...(displaySegments && { displaySegments }),
    ...(author && { author }),
    ...(source && { source }),
    ...(start.queueKind && { queueKind: start.queueKind }),
    items: [
      { kind: 'text', segment: { id: newSegmentId(), text, streaming: false } },
      ...attachments.map(attachment => ({
        kind: 'attachment' as const,
        attachment: { ...attachment, id: newAttachmentId(), previewUrl: null },
      })),
    ],
  }
}

/** Adds a text to the history of prompts, which the arrow keys bring back in the input field. */
export function recordHistory(view: AiSessionView, said: string): void {
  if (said.trim() && view.promptHistory.at(-1) !== said)
    view.promptHistory = [...view.promptHistory, said].slice(-MAX_PROMPT_HISTORY)
}
export function correctHistory(view: AiSessionView, before: QueuedPrompt, after: QueuedPrompt): void {
  const [said, now] = [before, after].map(({ modelText, text }) => modelText ?? text)
  const at = view.promptHistory.lastIndexOf(said!)
  if (at >= 0 && now!.trim()) view.promptHistory = view.promptHistory.with(at, now!)
}
const modelName = ({ configOptions }: AiSessionView): string | undefined => {
  const option = configOptions.find(({ category }) => category === 'model')
  return listSelectOptions(option).find(({ value }) => value === option?.currentValue)?.name
}

/**
 * Returns the text that the person typed, without the terminal output or diffs that were put before it. Used as the thread's
 * title.
 */
function askedIn({ text, displaySegments = [] }: QueuedPrompt): string {
  let asked = text.trim()
  for (const segment of displaySegments) {
    if (segment.kind === 'paneContext' && asked.startsWith(segment.label))
      asked = asked.slice(segment.label.length).trim()
    else if (segment.kind !== 'text' || segment.text.trim()) break
  }
  return asked || text
}
/** A command alone, such as "/plan", names many threads alike, so the first prompt after it takes its place. */
function noteFirstPrompt({ details }: ThreadRecord, prompt: QueuedPrompt): void {
  const known = details.firstPrompt
  if (!known || /^\/[\w:-]+$/.test(known)) details.firstPrompt = askedIn(prompt)
}

/** Adds a prompt to the transcript that is answered by custom agents, and not by the thread's own agent. */
export function addPrompt(record: ThreadRecord, prompt: QueuedPrompt, start: TurnStart): AiTurn {
  const now = start.submittedAtMs ?? Date.now()
  const turn = toUserTurn(prompt, start, prompt.mode ?? record.view.mode, now)
  record.change(view => {
    view.turns.push(turn)
    view.nextStep = null
    if (start.recordHistory !== false)
      recordHistory(view, start.historyText?.trim() ? start.historyText : prompt.text)
  })
  noteFirstPrompt(record, prompt)
  record.details.updatedAtMs = now
  return turn
}

/** Moves a prompt from the queue into the transcript, followed by an empty answer. Returns the answer's id. */
export function beginTurn(record: ThreadRecord, prompt: QueuedPrompt, start: TurnStart): string {
  const now = start.submittedAtMs ?? Date.now()
  const id = start.turnIds?.assistantTurnId ?? newMessageId()
  const said = start.historyText?.trim() ? start.historyText : prompt.text
  record.change(view => {
    view.queuedPrompts = removeBegun(view.queuedPrompts, prompt.id)
    dropCompletedPlanEntries(view)
    view.turns.push(toUserTurn(prompt, start, prompt.mode ?? view.mode, now))
    view.status = 'submitted'
    view.unreadBadge = null
    view.nextStep = null
    view.recoveredContextMode = 'none'
    beginAnswer(record, { id }, now)
    if (start.recordHistory !== false) recordHistory(view, said)
  })
  noteFirstPrompt(record, prompt)
  record.details.updatedAtMs = now
  return id
}

/**
 * Shows a prompt that the agent has taken within its running turn. What the agent does from now on stands below it, and keeps the id
 * of the answer: the turn's files and costs are listed there when it ends.
 */
export function continueTurn(record: ThreadRecord, prompt: QueuedPrompt): void {
  const answer = record.view.turns.at(-1)!
  const mode = prompt.mode ?? record.view.mode
  const asked = toUserTurn(prompt, { queueKind: 'steer' }, mode, prompt.queuedAtMs ?? Date.now())
  // Calls that still run move below the prompt with the answer's id, because the agent reports their end to the last answer.
  const running = answer.items.filter(item => item.kind === 'tool' && item.call.success === null)
  const items = answer.items.filter(item => !running.includes(item))
  const before = items.length ? [{ ...finishItems({ ...answer, items }), id: newMessageId() }] : []
  record.change(view => {
    view.turns.splice(-1, 1, ...before, asked, { ...answer, items: running })
    view.dispatchingPrompts = view.dispatchingPrompts.filter(one => one !== prompt)
  })
}

/** Begins a turn that no prompt has asked for. Returns its id. */
export function beginOwnTurn(record: ThreadRecord): string {
  const id = newMessageId()
  const now = Date.now()
  record.change(view => {
    const last = view.turns.at(-1)
    // The agent had only been silent for a while, so this continues what it did before.
    const isSame = last?.initiatedBy && !last.completionStats && !last.stopped
    view.status = hasPendingInput(view) ? 'awaiting-input' : 'streaming'
    beginAnswer(record, { id, initiatedBy: 'agent', ...(isSame && { wokenBy: last.wokenBy }) }, now)
  })
  record.details.updatedAtMs = now
  return id
}
function beginAnswer(record: ThreadRecord, turn: Pick<AiTurn, 'id' | 'initiatedBy'>, now: number): void {
  const { view } = record
  view.turns.push({ ...turn, role: 'assistant', streaming: true, items: [] })
  view.error = null
  // Lists leave out archived threads, so nobody would see what the agent does and costs there.
  view.archived = false
  view.turnStartedAtMs = now
  startTurnTiming(view, now)
  record.costBeforeTurn = view.totalCostUsd
}

/** Ends the running turn. Records its result, what it has cost and which files it has changed. */
export function finishTurnItems(
  record: ThreadRecord,
  event: Extract<AiSessionEvent, { kind: 'done' | 'error' }>,
  {
    usage,
    isGuessed,
    fileChanges,
    cutBy,
  }: Omit<TurnEnd, 'reason'> & { fileChanges: TurnFileChanges | null; cutBy: 'stop' | 'steer' | null },
): void {
  const now = Date.now()
  const isCut = event.kind === 'error' || event.reason === 'cancelled'
  record.change(view => {
    const startedAt = view.turnStartedAtMs ?? now
    const name = modelName(view)
    const { inputTokens = 0, outputTokens = 0 } = usage ?? {}
    reduceSessionEvent(view, { kind: 'turn-complete', inputTokens, outputTokens, costUsd: 0 })
    view.totalThoughtTokens += usage?.thoughtTokens ?? 0
    view.totalCachedReadTokens += usage?.cachedReadTokens ?? 0
    view.totalCachedWriteTokens += usage?.cachedWriteTokens ?? 0
    reduceSessionEvent(view, event)
    const timing = finishTurnTiming(view, now)
    // Without stats, the page shows the agent's next turn as the same piece of work.
    const stats: AiSessionEvent = {
      kind: 'turn-stats',
      durationMs: Math.max(0, now - startedAt),
      inputTokens,
      outputTokens,
      costUsd: Math.max(0, view.totalCostUsd - record.costBeforeTurn),
      completedAtMs: now,
      ...timing,
      provider: view.provider,
      ...(view.model && { model: view.model }),
      ...(name && { modelName: name }),
    }
    if (!isGuessed) reduceSessionEvent(view, stats)
    const last = view.turns.findLastIndex(({ role }) => role === 'assistant')
    const turn = view.turns[last]!
    view.turns[last] = {
      ...(isCut ? cutTurn(turn) : turn),
      ...(fileChanges && { fileChanges }),
      ...(cutBy === 'stop' && { stopped: true }),
      ...(cutBy === 'steer' && { steered: true }),
      ...(!cutBy && event.kind === 'error' && { failed: true, error: event.message }),
    }
    view.turnStartedAtMs = null
  })
  Object.assign(record.details, { updatedAtMs: now, lastTurnCompletedAtMs: now })
}
