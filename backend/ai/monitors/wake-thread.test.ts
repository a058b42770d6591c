import { listHeld, needsPerson, WOKEN_OFTEN } from '@shared/ai/held-prompts.ts'
import type { MonitorSource, MonitorWake } from '@shared/ai/monitors.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { expect, test, vi } from 'vitest'
import { isTooLong, lengthen, newChain, noteCause } from '../../chains.ts'
import { chainFrom } from '../prompts/from-agent.ts'
import type { ThreadRecord } from '../thread-record.ts'
import type { Threads } from '../threads.ts'
import { wakeThread } from './wake-thread.ts'

test('with a spent budget no agent is woken, and the latest event of each monitor is queued', () => {
  const view = { queuedPrompts: [] as QueuedPrompt[], turns: [] }
  const send = vi.fn()
  const agent = { account: 'scripted' }
  const change = (work: (known: typeof view) => void) => work(view)
  const thread = { send, agent, work: { findStop() {} }, record: { view, details: {}, change } }
  let spent: object | null = { windowId: 'budget:daily' }
  const threads = { find: () => thread, host: { findSpentBudget: () => spent } } as unknown as Threads
  const wake = (monitorId: string, label: string): MonitorWake => ({
    kind: 'fired',
    monitorId,
    label,
    source: { type: 'time' },
    condition: 'the prices',
  })
  wakeThread(threads, 't1', wake('a', 'first'))
  wakeThread(threads, 't1', wake('b', 'other'))
  wakeThread(threads, 't1', wake('a', 'second'))
  expect(send).not.toHaveBeenCalled()
  expect(view.queuedPrompts.map(({ text }) => text)).toEqual([
    'Your monitor fired: other',
    'Your monitor fired: second',
  ])
  expect(view.queuedPrompts[0]!.dispatchError).toBeTruthy()

  spent = null
  wakeThread(threads, 't1', wake('a', 'third'))
  expect(send.mock.calls[0]![0].prompt).toContain('third\n\nYou wanted to check: the prices')
})

const held: unknown[] = []
function openThread(threadId: string) {
  const view = { threadId, label: threadId, turns: [] as object[], queuedPrompts: [] as QueuedPrompt[] }
  const send = (_request: object, from: Pick<QueuedPrompt, 'author' | 'dispatchError'>) =>
    from.dispatchError ? held.push(from.dispatchError) : view.turns.push({ role: 'user', ...from })
  const change = (work: (known: typeof view) => void) => work(view)
  const record = { view, details: {}, change } as unknown as ThreadRecord
  return { send, agent: {}, work: { findStop() {} }, view, record }
}
const known = {
  one: openThread('one'),
  two: openThread('two'),
  three: openThread('three'),
  four: openThread('four'),
  five: openThread('five'),
}
function wake(
  threadId: keyof typeof known,
  source: MonitorSource,
  kind: MonitorWake['kind'] = 'fired',
): void {
  const host = { findSpentBudget: () => null }
  const threads = { find: (id: keyof typeof known) => known[id], host } as unknown as Threads
  wakeThread(threads, threadId, { kind, monitorId: 'm', label: 'done', source })
}
const turnOf = (threadId: string) => ({ type: 'threadTurn', threadId, kind: 'finished' }) as const

test('monitors wake an agent thirty times, and again after the next word from the person', () => {
  const { view } = known.four
  const turn = (from: object) => view.turns.push({ role: 'user', ...from })
  const countUntilHeld = () => {
    const before = view.turns.length
    for (let n = 0; n < 40; n++) wake('four', { type: 'time' })
    return view.turns.length - before
  }
  turn({})
  for (let n = 0; n < 10; n++) wake('four', { type: 'time' })
  turn({ source: { kind: 'automation', chain: newChain() } })
  turn({ author: { kind: 'thread', threadId: 'one', agentId: 'a', chain: newChain() } })
  expect(countUntilHeld()).toBe(20)
  // Of the events that came since, only the latest waits.
  const [event, ...others] = view.queuedPrompts
  expect([event!.dispatchError, others]).toEqual([WOKEN_OFTEN, []])
  expect(needsPerson(event!) && listHeld([event!])).toEqual([event])

  turn({})
  expect(countUntilHeld()).toBe(30)
  // The person sends the event that waits.
  turn({ author: view.queuedPrompts[0]!.author })
  expect(countUntilHeld()).toBe(30)
})
test('an agent is woken again although what it did the last time waits for the person', () => {
  const { record, view } = known.five
  wake('five', { type: 'time' })
  let chain = chainFrom(record)
  while (!isTooLong(chain)) chain = lengthen(chain, { name: 'Again' })
  wake('five', { type: 'time' })
  expect([view.turns.length, held]).toEqual([2, []])
})
test('an agent hears only from the person that its monitor was paused', () => {
  wake('one', { type: 'time' }, 'paused')
  expect(held.splice(0)).toHaveLength(1)
})
test('threads that wake each other wait for the person after a few turns', () => {
  // A thread whose prompts the person writes may wake another one as often as they like.
  for (let n = 0; n < 20; n++) wake('two', turnOf('one'))
  expect(held).toEqual([])
  for (let n = 0; n < 10; n++) {
    wake('one', turnOf('two'))
    wake('two', turnOf('one'))
  }
  expect(held.splice(0)).not.toEqual([])
})
test('a thread that wakes at the end of an automation, and starts it again, waits for the person at last', () => {
  for (let n = 0; n < 10; n++) {
    noteCause('lint', lengthen(chainFrom(known.three.record), { name: 'Lint' }))
    wake('three', { type: 'automation', automationId: 'lint', kind: 'finished' })
  }
  expect(held.splice(0)).not.toEqual([])
})
