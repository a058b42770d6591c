/*
 * Converts a session's turns into the messages of a transcript, followed by the prompt that was
 * just sent and those still waiting. `threadToChatMessages` runs through the turns in order and
 * takes a finished turn's message from the cache when it can. The cache belongs to the caller and
 * is changed in place: entries are added, refreshed and removed on each call, so every thread
 * needs its own.
 */
import type { AiSession, AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import { type OptimisticSubmittedTurn, submittedTurnArrived } from './optimistic-turn.ts'
import { pendingPromptMessage, pendingPromptsOf } from './pending-prompts.ts'
import { turnRenderKey } from './turn-render-key.ts'
import {
  attachmentToFilePart,
  type MessageVariant,
  turnToUiMessage,
  type UiMessage,
  userBubbleUi,
} from './ui-message.ts'

/** Messages of finished turns, kept by whoever shows the thread. */
export type MessageCache = Map<string, { turn: AiTurn; context: string; key?: string; message: UiMessage }>

type Shown = Pick<AiSession, 'turns' | 'queuedPrompts' | 'status' | 'mode' | 'threadId'> &
  Partial<Pick<AiSessionView, 'dispatchingPrompts'>> & {
    optimisticSubmittedTurn?: OptimisticSubmittedTurn | null
  }

/** Whether the agent begins to work by itself here, not only goes on with what it began. */
function isAgentRunStart(turn: AiTurn, previous: AiTurn | undefined): boolean {
  if (turn.role !== 'assistant' || turn.initiatedBy !== 'agent') return false
  if (previous?.role !== 'assistant' || previous.initiatedBy !== 'agent') return true
  // After another turn that the agent began, a new run starts only if something else woke it, or
  // if the previous turn was completed or stopped.
  return previous.wokenBy !== turn.wokenBy || !!previous.completionStats || previous.stopped === true
}

/**
 * Stands in for a sent prompt until its turn arrives: the user's message and an empty answer, both
 * under the ids that the submission carries.
 */
function optimisticMessages(sent: OptimisticSubmittedTurn): UiMessage[] {
  const { assistantTurnId, attachments, displaySegments, displayText, mode, submittedAtMs, userTurnId } = sent
  return [
    {
      id: userTurnId,
      role: 'user',
      parts: [{ type: 'text', text: displayText }, ...attachments.map(file => attachmentToFilePart(file))],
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
      metadata: { turnId: assistantTurnId, copyText: '' },
    },
  ]
}

const isAnswer = (turn: AiTurn) =>
  turn.role === 'assistant' && turn.items.some(item => item.kind === 'text' && item.segment.text)

/**
 * What a transcript shows of a session. It is asked at every streamed piece: with a cache, a finished turn is converted
 * once and keeps its message as long as it looks the same.
 */
export function threadToChatMessages(
  session: Shown,
  cache?: MessageCache,
  variant: MessageVariant = 'parent',
): UiMessage[] {
  const { turns } = session
  // Without any answer this is -1, and no turn counts as lying before it.
  const lastAnswer = turns.findLastIndex(isAnswer)
  const messages: UiMessage[] = []
  const kept = new Set<string>()

  for (const [index, turn] of turns.entries()) {
    if (turn.role === 'user' && turn.source?.kind === 'reactionFeedback') continue
    const isBefore = index < lastAnswer
    const startsAgentRun = isAgentRunStart(turn, turns[index - 1])
    // Kept as a function so that a cache hit costs no conversion.
    const convert = () => {
      const message = turnToUiMessage(turn, variant, isBefore)
      if (turn.role === 'assistant' && turn.initiatedBy) {
        const { initiatedBy, wokenBy } = turn
        Object.assign(message.metadata, { initiatedBy, wokenBy, ...(startsAgentRun && { startsAgentRun }) })
      }
      return message
    }
    // A streaming turn still changes, so it bypasses the cache. It isn't added to `kept` either,
    // which removes any older entry of it below.
    if (!cache || turn.streaming) {
      messages.push(convert())
      continue
    }
    kept.add(turn.id)
    // Holds what the conversion depends on besides the turn's own content. A further input to
    // `convert` has to be added here, or the cache would return outdated messages.
    const context = `${variant}:${isBefore}:${turn.initiatedBy}:${turn.wokenBy}:${startsAgentRun}`
    const known = cache.get(turn.id)
    if (known?.context === context) {
      // A whole view brings copies of turns that didn't change.
      if (known.turn !== turn) {
        // Keys are only computed once a different object arrives for the same id. If they are
        // equal, the new object is remembered, so the next call passes on identity alone.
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
  // Drops turns that are gone or were skipped. A `Map` allows deleting while its keys are
  // iterated.
  if (cache) for (const id of cache.keys()) if (!kept.has(id)) cache.delete(id)

  const sent = session.optimisticSubmittedTurn
  if (sent && !submittedTurnArrived(sent, turns)) messages.push(...optimisticMessages(sent))
  if (variant === 'parent')
    messages.push(...pendingPromptsOf(session).map(waiting => pendingPromptMessage(session, waiting)))
  return messages
}
