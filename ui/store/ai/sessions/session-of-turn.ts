/*
 * Finds the first session with one of the given turns, also if that is the assistant turn
 * announced for a prompt just submitted; without ids it finds none.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'

export function findSessionOfTurns(
  { aiSessions }: Pick<AppState, 'aiSessions'>,
  turnIds: ReadonlySet<string>,
): PageAiSession | null {
  if (!turnIds.size) return null
  const holds = ({ optimisticSubmittedTurn: sent, turns }: PageAiSession) =>
    turns.some(({ id }) => turnIds.has(id)) || (!!sent && turnIds.has(sent.assistantTurnId))
  return Object.values(aiSessions).find(holds) ?? null
}
