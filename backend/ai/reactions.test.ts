/*
 * Checks that the note for the agent covers just the user's reactions to the newest finished
 * assistant turn.
 */
import { expect, test } from 'vitest'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { noteReactions, react } from './reactions.ts'

test("an agent hears of the person's reactions to its last answer, not of its own or older ones", () => {
  const view = createSessionView(createAiSession('agent', '/p', 'Thread', 't'))
  const turn = { role: 'assistant', items: [] } as const
  // Only 'new' is still streaming, so 'last' counts as the last answer and 'old' is too early.
  view.turns = ['old', 'last', 'new'].map(id => ({ ...turn, id, items: [], streaming: id === 'new' }))
  expect(noteReactions(view)).toBeNull()
  for (const [id, emoji] of [
    ['old', '👎'],
    ['last', '👍'],
    ['last', '🎉'],
  ] as const)
    view.messageReactions = react(view.messageReactions, id, emoji, true)
  // This entry has no actor of kind 'user', so the note leaves 👀 out.
  view.messageReactions = react(view.messageReactions, 'last', '👀', true, { kind: 'agent', name: 'Helper' })
  expect(noteReactions(view)).toBe('The person reacted to your last answer: 👍 🎉')
})
