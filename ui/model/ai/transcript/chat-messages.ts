/*
 * Builds the list of messages that a transcript shows from a session's turns. Agent reports are
 * first merged into the turns, then each turn is converted or its message is taken from the cache.
 * Last come the optimistic pair of a prompt that hasn't arrived and, for the parent variant, the
 * pending prompts. The caller owns the cache, which is changed in place: a call drops the entries
 * of turns it didn't keep, so a cache belongs to one session.
 */
import type { AiSession, AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import type { AgentRun } from '@shared/ai/thread-work.ts'
import { submittedTurnArrived } from './optimistic-turn.ts'
import type { OptimisticSubmittedTurn } from '../page-session.ts'
import { pendingPromptMessage, pendingPromptsOf } from './pending-prompts.ts'
import { turnRenderKey } from './turn-render-key.ts'
import {
  attachmentToFilePart,
  type MessageVariant,
  turnToUiMessage,
  type UiMessage,
  userBubbleUi,
} from '../ui-message.ts'

/** Converted messages of finished turns by turn id. */
export type MessageCache = Map<string, { turn: AiTurn; context: string; key?: string; message: UiMessage }>

type Shown = Pick<AiSession, 'turns' | 'queuedPrompts' | 'status' | 'mode' | 'threadId'> &
  Partial<Pick<AiSessionView, 'agentRuns' | 'dispatchingPrompts'>> & {
    optimisticSubmittedTurn?: OptimisticSubmittedTurn | null
  }

/** Whether the turn begins new work that the agent started by itself, rather than continuing it. */
function isAgentRunStart(turn: AiTurn, previous: AiTurn | undefined): boolean {
  if (turn.role !== 'assistant' || turn.initiatedBy !== 'agent') return false
  if (previous?.role !== 'assistant' || previous.initiatedBy !== 'agent') return true
  // Agent turns in a row count as the same work until `wokenBy` changes or the earlier turn has
  // completion stats or was stopped.
  return previous.wokenBy !== turn.wokenBy || !!previous.completionStats || previous.stopped === true
}

function optimisticMessages(sent: OptimisticSubmittedTurn): UiMessage[] {
  const { assistantTurnId, attachments, displaySegments, displayText, mode, submittedAtMs, userTurnId } = sent
  return [
    {
      id: userTurnId,
      role: 'user',
      parts: [{ type: 'text', text: displayText }, ...attachments.map(attachmentToFilePart)],
      metadata: {
        timestampMs: submittedAtMs,
        copyText: displayText,
        attachments: attachments.length ? attachments : undefined,
        displaySegments,
      },
      ui: userBubbleUi(mode),
    },
    {
      id: assistantTurnId,
      role: 'assistant',
      parts: [],
      metadata: { turnId: assistantTurnId, copyText: '', isSending: true },
    },
  ]
}

const runOf = ({ author }: Pick<AiTurn, 'author'>) => (author?.kind === 'agent' ? author.runId : undefined)
const textItems = (text: string): AiTurn['items'] => [
  { kind: 'text', segment: { id: 'report', text, streaming: false } },
]
/**
 * The id comes from the run, so the cache finds the report again although each call builds a new
 * turn object; the render key then tells whether its content changed.
 */
function reportTurn({ agent, report, runId }: AgentRun): AiTurn {
  const { id: agentId, ...named } = agent
  const author = { kind: 'agent' as const, agentId, ...named, runId }
  return {
    id: `agent-report:${runId}`,
    role: 'assistant',
    streaming: false,
    author,
    items: textItems(report ?? ''),
  }
}
/**
 * Inserts the reports of custom agents as messages of their own. If an agent called the custom agent, the report is already in
 * the turns as a prompt, which is replaced; reports of runs that the person started are inserted by time.
 */
function turnsWithReports({ agentRuns = [], queuedPrompts, turns }: Shown): readonly AiTurn[] {
  if (!agentRuns.length) return turns
  // Queued prompts count too, so a report that waits in the queue isn't shown a second time.
  const handedOn = new Set([...turns, ...queuedPrompts].map(runOf))
  const timeOf = ({ finishedAtMs }: AgentRun) => finishedAtMs ?? 0
  const waiting = agentRuns
    .filter(({ outcome, report, runId }) => outcome === 'done' && report && !handedOn.has(runId))
    .toSorted((a, b) => timeOf(a) - timeOf(b))
  // Relies on the ascending order: the number of due runs is also the length of the prefix to
  // remove. With runs finished at 10, 20 and 30 and a prompt at 25, the first two are taken and
  // the third stays for later.
  const takeUntil = (time: number) => {
    const { length: due } = waiting.filter(run => timeOf(run) < time)
    return waiting.splice(0, due).map(reportTurn)
  }
  const shown = turns.flatMap((turn): AiTurn[] => {
    if (turn.role !== 'user') return [turn]
    const before = takeUntil(turn.submittedAtMs ?? 0)
    const runId = runOf(turn)
    if (!runId) return [...before, turn]
    // The full report replaces the text items, and other items stay. Without a report, the turn
    // keeps its items and changes only its role.
    const report = agentRuns.find(run => run.runId === runId)?.report
    const others = turn.items.filter(({ kind }) => kind !== 'text')
    return [
      ...before,
      { ...turn, role: 'assistant', items: report ? [...textItems(report), ...others] : turn.items },
    ]
  })
  // Reports left over wait while the last turn streams, so that turn stays at the end.
  return turns.at(-1)?.streaming ? shown : [...shown, ...takeUntil(Infinity)]
}

const isAnswer = (turn: AiTurn) =>
  turn.role === 'assistant' && turn.items.some(item => item.kind === 'text' && item.segment.text)

/**
 * The messages of a session's transcript. This runs for every streamed piece of text, so finished turns are converted only once
 * when a cache is given.
 */
export function threadToChatMessages(
  session: Shown,
  cache?: MessageCache,
  variant: MessageVariant = 'parent',
): UiMessage[] {
  const turns = turnsWithReports(session)
  // Is -1 without an answer, which makes `isBefore` false for all turns.
  const lastAnswer = turns.findLastIndex(isAnswer)
  const messages: UiMessage[] = []
  const kept = new Set<string>()

  for (const [index, turn] of turns.entries()) {
    if (turn.role === 'user' && turn.source?.kind === 'reactionFeedback') continue
    const isBefore = index < lastAnswer
    const startsAgentRun = isAgentRunStart(turn, turns[index - 1])
    const convert = () => {
      const message = turnToUiMessage(turn, variant, isBefore)
      if (turn.role === 'assistant' && turn.initiatedBy) {
        const { initiatedBy, wokenBy } = turn
        Object.assign(message.metadata, { initiatedBy, wokenBy, ...(startsAgentRun && { startsAgentRun }) })
      }
      return message
    }
    if (!cache || turn.streaming) {
      messages.push(convert())
      continue
    }
    kept.add(turn.id)
    // Holds what can change a message besides the turn's content. When a newer answer turns
    // `isBefore` from false to true, the older turn is converted again even if its object is the
    // same.
    const context = `${variant}:${isBefore}:${turn.initiatedBy}:${turn.wokenBy}:${startsAgentRun}`
    const known = cache.get(turn.id)
    if (known?.context === context) {
      // When the backend sends the whole session again, turns are new objects. Those with the same content keep their messages.
      if (known.turn !== turn) {
        // Keys are built only when a different object arrives. Storing the new object lets the
        // next call match by identity.
        known.key ??= turnRenderKey(known.turn)
        const key = turnRenderKey(turn)
        if (known.key === key) known.turn = turn
        else Object.assign(known, { turn, key, message: convert() })
      }
      messages.push(known.message)
      continue
    }
    const message = convert()
    cache.set(turn.id, { turn, context, message })
    messages.push(message)
  }
  if (cache) for (const id of cache.keys()) if (!kept.has(id)) cache.delete(id)

  const sent = session.optimisticSubmittedTurn
  // Checks the session's own turns, because inserted reports would shift the indexes that are
  // compared with `turnCountBeforeSubmit`.
  if (sent && !submittedTurnArrived(sent, session.turns)) messages.push(...optimisticMessages(sent))
  if (variant === 'parent')
    messages.push(...pendingPromptsOf(session).map(waiting => pendingPromptMessage(session, waiting)))
  return messages
}
