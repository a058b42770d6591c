/*
 * Keeps a prompt that was just sent in view until the backend's views contain it. When a new view
 * arrives, the prompt is taken from the held session and tested against that view, then carried
 * over or dropped. While it is carried, the status may be shown as "submitted"; the real one is
 * kept in `backendStatus`, from which it can be restored.
 */
import type { AiSession, AiSessionStatus, AiTurn } from '@shared/ai/session-records.ts'
import { isAiSessionView, type OptimisticSubmittedTurn, type PageAiSession } from '../page-session.ts'
import { turnAttachments, turnDisplayText } from '../ui-message.ts'

export function submittedTurnArrived(sent: OptimisticSubmittedTurn, turns: readonly AiTurn[]): boolean {
  return turns.some((turn, index) => {
    if (turn.id === sent.assistantTurnId || turn.id === sent.userTurnId) return true
    // An equal text before the submit position isn't a match: with `turnCountBeforeSubmit` 4, a
    // "yes" at index 2 is ignored and one at index 4 can count. The text decides only when the
    // turn has no time.
    if (turn.role !== 'user' || index < sent.turnCountBeforeSubmit) return false
    return turn.submittedAtMs === undefined
      ? turnDisplayText(turn) === sent.displayText
      : turn.submittedAtMs === sent.submittedAtMs
  })
}

type Overlaid = Pick<AiSession, 'status'> & { optimisticSubmittedTurn?: OptimisticSubmittedTurn | null }

/** The status last received from the backend, without the page's "submitted". */
export const backendStatusOf = (session: Overlaid): AiSessionStatus =>
  session.optimisticSubmittedTurn?.backendStatus ?? session.status
export function presentedSession<S extends Overlaid>(session: S): S {
  const status = backendStatusOf(session)
  return status === session.status ? session : { ...session, status }
}

/** Returns the prompt that a new session has just sent. It must stay visible when the first view from the backend arrives. */
function sentByPage(session: PageAiSession): OptimisticSubmittedTurn | null {
  if (isAiSessionView(session) || (session.status !== 'submitted' && session.status !== 'streaming'))
    return null
  // With fewer than two turns, at least one of these is undefined and the result is null.
  const [user, assistant] = session.turns.slice(-2)
  if (user?.role !== 'user' || assistant?.role !== 'assistant' || assistant.items.length) return null
  return {
    userTurnId: user.id,
    assistantTurnId: assistant.id,
    displayText: turnDisplayText(user),
    displaySegments: user.displaySegments,
    attachments: turnAttachments(user),
    mode: user.mode ?? session.mode,
    submittedAtMs: user.submittedAtMs ?? session.turnStartedAtMs ?? Date.now(),
    turnCountBeforeSubmit: session.turns.length - 2,
  }
}
export const optimisticSubmittedTurn = (session: PageAiSession): OptimisticSubmittedTurn | null =>
  session.optimisticSubmittedTurn ?? sentByPage(session)

function isOptimisticTurnPending(sent: OptimisticSubmittedTurn | null, view: AiSession): boolean {
  if (!sent || submittedTurnArrived(sent, view.turns)) return false
  // After a failed turn, views contain its error until the backend begins the next one.
  if ((view.status === 'error' || view.error) && sent.backendStatus !== 'error') return false
  if (view.queuedPrompts.some(({ text }) => text === sent.displayText)) return false
  // An assistant turn with content after the submit position ends the wait even if the prompt
  // wasn't recognised.
  return !view.turns
    .slice(sent.turnCountBeforeSubmit)
    .some(({ role, items }) => role === 'assistant' && items.length > 0)
}

/** Adds the submitted prompt to a new view from the backend until the views contain it themselves. */
export function carryOptimisticTurn<V extends AiSession>(
  held: PageAiSession | undefined,
  incoming: V,
): V & Pick<PageAiSession, 'optimisticSubmittedTurn'> {
  const sent = held ? optimisticSubmittedTurn(held) : null
  if (!sent || !isOptimisticTurnPending(sent, incoming)) return { ...incoming, optimisticSubmittedTurn: null }
  // The stored status tells an old error from a new one. A prompt sent after a failure has
  // `backendStatus` "error", so views that still show the error keep it; once a "streaming" view
  // has been stored, the next error drops it.
  return {
    ...incoming,
    optimisticSubmittedTurn:
      sent.backendStatus === incoming.status ? sent : { ...sent, backendStatus: incoming.status },
    turnStartedAtMs: incoming.turnStartedAtMs ?? held?.turnStartedAtMs ?? sent.submittedAtMs,
    status: incoming.status === 'ready' || incoming.status === 'error' ? 'submitted' : incoming.status,
    error: null,
  }
}
