import type { AiSessionView, MessageReaction } from '@shared/ai/session-records.ts'

type Actor = MessageReaction['actors'][number]
const PERSON: Actor = { kind: 'user', name: 'You' }

export function react(
  all: readonly MessageReaction[],
  turnId: string,
  emoji: string,
  active: boolean,
  actor = PERSON,
): MessageReaction[] {
  const isSame = (known: MessageReaction) => known.turnId === turnId && known.emoji === emoji
  const others = (all.find(isSame)?.actors ?? []).filter(({ kind }) => kind !== actor.kind)
  const person = others.filter(({ kind }) => kind === 'user')
  const rest = others.filter(({ kind }) => kind !== 'user')
  const actors = active ? [...person, actor, ...rest] : others
  return [...all.filter(known => !isSame(known)), ...(actors.length ? [{ turnId, emoji, actors }] : [])]
}

/**
 * Tells an agent with the next prompt how the person has reacted to its last answer. A reaction starts no turn by itself, because
 * nobody expects to pay for one.
 */
export function noteReactions({ messageReactions, turns }: AiSessionView): string | null {
  const answer = turns.findLast(({ role, streaming }) => role === 'assistant' && !streaming)
  const given = messageReactions.filter(
    ({ actors, turnId }) => turnId === answer?.id && actors.some(({ kind }) => kind === 'user'),
  )
  return given.length
    ? `The person reacted to your last answer: ${given.map(({ emoji }) => emoji).join(' ')}`
    : null
}
