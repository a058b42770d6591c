import type { MessageReaction } from '@shared/ai/session-records.ts'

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
