/*
 * Drives a goal keeper turn by turn against a stubbed thread record and a counted prompt callback,
 * with no agent process. The stub's change function applies the work to the view at once, so a
 * test can read the goal right after a call. Each test starts a goal, puts an assistant turn into
 * the view or reports an error, and then checks the goal's status and how often the agent was
 * asked.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import { toLimitError } from '@shared/ai/usage-limit.ts'
import { GoalKeeper } from './goal-keeper.ts'
import type { ThreadRecord } from './thread-record.ts'

// Makes the wait for a connection end at once, so that a due retry depends on the timers alone.
vi.mock('../when-connected.ts', () => ({ whenConnected: () => Promise.resolve() }))
afterEach(() => void vi.useRealTimers())

test('a goal that is never reached pauses after a number of turns, and gets as many more when it is resumed', () => {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Goal', 'thread', {}))
  // A turn with a tool call and no text, so the agent says nothing about the goal. The same turn
  // is judged again on each call.
  view.turns = [{ role: 'assistant', items: [{ kind: 'tool' }] } as AiTurn]
  const change = (work: (now: typeof view) => void) => work(view)
  let asked = 0
  const record = { view, details: {}, change } as unknown as ThreadRecord
  const keeper = new GoalKeeper(
    record,
    () => 0,
    () => asked++,
    () => false,
  )
  const work = () => {
    // Runs far more turns than the limit. Once the goal is paused, the remaining calls return
    // early and ask nothing.
    for (let turn = 0; turn < 100; turn++) keeper.continue()
    return asked
  }
  keeper.start('operation', 'notes')
  // Turns 1 to 24 each lead to another prompt, and turn 25 pauses the goal instead.
  expect(work()).toBe(24)
  expect(view.goal).toMatchObject({ status: 'paused', detail: expect.stringContaining('Resume') })
  keeper.change(view.goal!.id, 'resume')
  // Resuming drops the turn count and prompts once by itself. The next 24 turns prompt again,
  // which makes 25 more.
  expect(work()).toBe(24 + 25)
})

test('a blocked goal is completed when the agent reaches it after all', () => {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Goal', 'thread', {}))
  const change = (work: (now: typeof view) => void) => work(view)
  const record = { view, details: {}, change } as unknown as ThreadRecord
  const keeper = new GoalKeeper(
    record,
    () => 0,
    () => {},
    () => false,
  )
  const say = (text: string) => {
    const segment = { id: 's', text, streaming: false }
    view.turns = [{ id: 't', role: 'assistant', streaming: false, items: [{ kind: 'text', segment }] }]
    keeper.continue()
    return view.goal?.status
  }
  keeper.start('operation', 'notes')
  // The second answer doesn't complete the goal, so the keeper leaves the blocked one untouched.
  // Only the third changes it.
  const states = ['GOAL BLOCKED: the build runs.', 'The build has ended.', 'GOAL REACHED'].map(say)
  expect(states).toEqual(['blocked', 'blocked', 'completed'])
})

test('a goal waits for background commands, and a blocked goal asks the person', () => {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Goal', 'thread', {}))
  const change = (work: (now: typeof view) => void) => work(view)
  const record = { view, details: {}, change } as unknown as ThreadRecord
  let asked = 0
  const keeper = new GoalKeeper(
    record,
    () => 0,
    () => asked++,
    () => true,
  )
  const say = (text: string) => {
    const items = [{ kind: 'tool' }, { kind: 'text', segment: { id: 's', text, streaming: false } }]
    view.turns = [{ id: 't', role: 'assistant', items } as AiTurn]
    keeper.continue()
  }
  keeper.start('operation', 'Ship it')
  // The keeper is told that a background command runs, so this turn ends without a new prompt and
  // the goal stays active.
  say('The build runs. GOAL WAITING')
  expect([asked, view.goal!.status]).toEqual([0, 'active'])
  keeper.wake()
  expect(asked).toBe(1)
  // A blocked goal isn't active, so the count stays at 1, and the text after the marker becomes
  // the question to the person.
  say('GOAL BLOCKED: I need the password.')
  expect([asked, view.nextStep]).toMatchObject([1, { blocked: true, ask: 'I need the password.' }])
})

test('a goal waits for a used-up subscription, however often its turns have failed before', () => {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Goal', 'thread', {}))
  const record = { view, details: {}, change: (work: (now: typeof view) => void) => work(view) }
  // No retries are allowed here, so an ordinary failure ends the goal at once, while a usage limit
  // only sets the time of the next try.
  const keeper = new GoalKeeper(
    record as unknown as ThreadRecord,
    () => 0,
    () => {},
    () => false,
  )
  keeper.start('operation', 'notes')
  const resetsAtMs = Date.now() + 3 * 3_600_000
  keeper.retry(toLimitError(resetsAtMs, 'Codex could not finish: the usage limit is reached.'))
  expect(view.goal).toMatchObject({ status: 'active', nextRetryAtMs: resetsAtMs })
  keeper.retry('Codex could not finish: it crashed.')
  expect(view.goal?.status).toBe('error')
})

test('a goal goes on when the computer wakes up after the subscription is there again', async () => {
  vi.useFakeTimers()
  const view = createSessionView(createAiSession('scripted', '/shop', 'Goal', 'thread', {}))
  const record = { view, details: {}, change: (work: (now: typeof view) => void) => work(view) }
  const ask = vi.fn()
  const keeper = new GoalKeeper(
    record as unknown as ThreadRecord,
    () => 0,
    ask,
    () => false,
  )
  keeper.start('operation', 'notes')
  const hour = 3_600_000
  keeper.retry(toLimitError(Date.now() + 3 * hour, 'The usage limit is reached.'))
  // One of the three hours has passed, so the retry isn't due.
  await vi.advanceTimersByTimeAsync(hour)
  expect(ask).not.toHaveBeenCalled()
  // Timers stand still while a computer sleeps, and its clock doesn't.
  vi.setSystemTime(Date.now() + 9 * hour)
  // The clock now stands ten hours after the start, but the timers have only run for one. A single
  // timeout of three hours would still have almost two to go, so the due time must be checked
  // against the clock within a minute.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ask).toHaveBeenCalledOnce()
})
