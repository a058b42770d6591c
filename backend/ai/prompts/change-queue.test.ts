/*
 * Checks the order, joining and release of prompts that wait for an agent. The queue functions
 * return their result and don't change the queue they get, so the cases chain them or start
 * several times from one queue. Many cases turn on whether a steering prompt is ready: one that is
 * held back or being edited is neither joined nor moved along with others.
 */
import { STOPPED } from '@shared/ai/held-prompts.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { expect, test } from 'vitest'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import {
  changeQueue,
  enqueue,
  holdBack,
  joinSteers,
  removeBegun,
  releaseHeld,
  pickForTurn,
  toQueuedPrompt,
} from './change-queue.ts'
import { correctHistory } from '../transcript.ts'

test('steering prompts keep the order in which they were written', () => {
  const say = (prompt: string, queuePolicy: 'queue' | 'steer') =>
    toQueuedPrompt({ prompt, queuePolicy }, () => [])
  let queue = [say('later', 'queue')]
  for (const text of ['one', 'two']) queue = enqueue(queue, say(text, 'steer'))
  queue = enqueue(queue, say('now', 'steer'), true)
  expect(queue.map(({ text }) => text)).toEqual(['one', 'two', 'now', 'later'])
  // Whichever prompt is steered, the ready ones before it go first with it. Even `later`, which
  // becomes a steering prompt only here, stays last.
  for (const { id } of queue.slice(1))
    expect(changeQueue(queue, { kind: 'steer', id }, () => []).map(({ text }) => text)).toEqual([
      'one',
      'two',
      'now',
      'later',
    ])
  // Prompts move to the front together only if their modes are equal, so this one passes the
  // others alone.
  const planned = { ...say('plan it', 'steer'), mode: 'plan' as const }
  expect(enqueue(queue, planned, true)[0]).toBe(planned)
})

test('a queued prompt moves before another one or to the end, and to the front if the other was sent', () => {
  const queue = ['a', 'b', 'c'].map(id => ({ ...toQueuedPrompt({ prompt: id }, () => []), id }))
  const move = (id: string, beforeId: string | null) =>
    changeQueue(queue, { kind: 'move', id, beforeId }, () => []).map(({ text }) => text)
  expect(move('c', 'a')).toEqual(['c', 'a', 'b'])
  expect(move('a', 'c')).toEqual(['b', 'a', 'c'])
  expect(move('a', null)).toEqual(['b', 'c', 'a'])
  // No waiting prompt has the id `sent`. The moved one then goes behind the last steering prompt,
  // which is the front here, as all three are ordinary.
  expect(move('c', 'sent')).toEqual(['c', 'a', 'b'])
  expect(() => move('gone', 'a')).toThrow('already sent')
})

test('the history has a queued prompt as it was corrected', () => {
  const view = { promptHistory: ['fix @src/a.ts', 'then', 'fix @src/a.ts'] } as AiSessionView
  const before = toQueuedPrompt({ prompt: 'fix @src/a.ts', displayText: 'fix @a.ts' }, () => [])
  correctHistory(view, before, { ...before, text: 'fix it all', modelText: null })
  expect(view.promptHistory).toEqual(['fix @src/a.ts', 'then', 'fix it all'])
})

test("a steering prompt that its turn didn't take becomes an ordinary queued prompt with the next turn", () => {
  const say = (prompt: string) => ({
    ...toQueuedPrompt({ prompt, queuePolicy: 'steer' }, () => []),
    id: prompt,
  })
  // An empty `correction` still means that the prompt is being edited, since the code compares it
  // with undefined. `then` was never held back, so it stays a steering prompt.
  const held = holdBack([say('late'), { ...say('changed'), correction: '' }], 'It failed.')
  const queue = [...held, say('next'), say('then')]
  expect(removeBegun(queue, 'next').map(({ id, kind }) => [id, kind])).toEqual([
    ['late', 'queue'],
    // The person is editing this prompt. It keeps its place and kind, because its editor would close otherwise.
    ['changed', 'steer'],
    ['then', 'steer'],
  ])
})

test('steering prompts of one step are joined into one, so that none interrupts another', () => {
  const say = (prompt: string, more: Partial<AiPromptRequest> = {}) =>
    toQueuedPrompt({ prompt, queuePolicy: 'steer', ...more }, files => [...files])
  const [failed] = holdBack([say('failed')], 'It failed.')
  const later = say('later', { queuePolicy: 'queue' })
  const shown = say('`ls` and the note', { displayText: 'the note' })
  // `failed` is held back and stays apart. `one` has no model text of its own, so its shown text
  // stands in for it in the joined model text.
  const joined = joinSteers([failed!, say('one'), shown, later])
  expect(joined.map(({ text, modelText }) => [text, modelText])).toEqual([
    ['failed', null],
    ['one\n\nthe note', 'one\n\n`ls` and the note'],
    ['later', null],
  ])
  // `toBe` expects the very same array: with different modes, nothing is joined.
  const planned = [say('one'), say('two', { mode: 'plan' })]
  expect(joinSteers(planned)).toBe(planned)
  // Only prompts before the edited one may be joined. That leaves `A` alone, and `and C` can't
  // overtake the correction.
  const changed = [say('A'), { ...say('no, B'), correction: '' }, say('and C')]
  expect(joinSteers(changed)).toBe(changed)
})

test('after Stop, steering prompts are sent in their order, whichever is chosen, and the rest waits behind them', () => {
  const say = (prompt: string, mode?: 'plan') => ({
    ...toQueuedPrompt({ prompt, queuePolicy: 'steer', mode }, () => []),
    id: prompt,
  })
  // Held prompts have to be released first, or they wouldn't count as ready and `first` would be
  // left behind.
  const send = (queue: ReturnType<typeof holdBack>, id: string) => {
    const next = pickForTurn(
      changeQueue(releaseHeld(queue), { kind: 'steer', id }, () => []),
      id,
    )
    // The queue that `pickForTurn` returns still contains the chosen prompt.
    const rest = next.queue.filter(({ id }) => id !== next.prompt.id)
    return [next.prompt.text, ...rest.map(({ kind, text }) => `${kind} ${text}`)]
  }
  // The joined prompt keeps the id of `first`, so `corrected` is no longer found and the first
  // ready steering prompt is taken instead.
  expect(send(holdBack([say('first'), say('corrected')], STOPPED), 'corrected')).toEqual([
    'first\n\ncorrected',
  ])
  expect(send(holdBack([say('first'), say('planned', 'plan')], STOPPED), 'planned')).toEqual([
    'planned',
    'queue first',
  ])
})
