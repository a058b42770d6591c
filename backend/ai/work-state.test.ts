/*
 * Checks which state a thread is in, who may begin a turn in it, and when its work counts as over.
 * Each test builds a real WorkState over a minimal view, brings it into a situation by changing
 * the view, the flags or the work itself, and then reads the result. No agent runs: its answers
 * are texts put into the view.
 */
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import type { ThreadDetails } from './thread-store.ts'
import type { ThreadRecord } from './thread-record.ts'
import { type Starter, type ThreadState, WorkState } from './work-state.ts'

/** Opens a thread whose agent's last answer is the given text. */
function open(said = 'Done.', isAgentRunning = true) {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Thread', 'thread', {}))
  const segment = { id: 's', text: said, streaming: false }
  view.turns = [
    { id: 't', role: 'assistant', streaming: false, items: [{ kind: 'text', segment }] } as AiTurn,
  ]
  const details = {} as ThreadDetails
  // Only the view and the details exist here, so a WorkState that reads anything else from the
  // record finds undefined.
  const record = { view, details } as unknown as ThreadRecord
  // The callbacks read this object at each call, so a test can change a flag after the WorkState
  // was made.
  const around = { isAgentRunning, hasMonitors: false }
  const work = new WorkState(record, {
    isAgentRunning: () => around.isAgentRunning,
    hasMonitors: () => around.hasMonitors,
  })
  return { around, details, view, work }
}
type Open = ReturnType<typeof open>
const question = [{}] as unknown as AiSessionView['pendingPermissions']
const server = [{ state: 'running' }] as unknown as AiSessionView['backgroundTasks']
/**
 * Never settles, so a turn that is run with it is still running when the state is read.
 */
const forever = () => new Promise<never>(() => {})
const ALL: Starter[] = ['person', 'thread', 'agent', 'others']

// WAITING counts when it stands alone on the last line, bold or not. At the end of a sentence, as
// in "State of the pull request: WAITING", it leaves the thread at rest.
test.each<[what: string, ThreadState, Starter[], said: string, ((open: Open) => unknown)?]>([
  ['at rest', 'rests', ALL, 'Done.'],
  ['that has left a server running', 'rests', ALL, 'It runs.', o => (o.view.backgroundTasks = server)],
  ['that waits for its own build', 'waits', ALL, 'It builds.\n\n**WAITING**'],
  ['whose answer is about something that waits', 'rests', ALL, 'State of the pull request: WAITING'],
  ['whose turn runs', 'works', [], 'Done.', o => o.work.run(forever, forever)],
  ['that the person has stopped', 'stopped', ['person'], 'Done.', o => o.work.stop(true)],
  [
    'that the person has stopped while it waited for its build',
    'stopped',
    ['person'],
    'WAITING',
    o => o.work.stop(true),
  ],
  ['that another agent has stopped', 'halted', ['person', 'thread', 'others'], '', o => o.work.stop(false)],
  [
    'that another agent has stopped after the person',
    'stopped',
    ['person'],
    '',
    o => [true, false].map(isByPerson => o.work.stop(isByPerson)),
  ],
  [
    'with a question from before the restart',
    'asks',
    ['person', 'agent'],
    '',
    o => (o.view.pendingPermissions = question),
  ],
  [
    'in which the person has done something after they stopped it',
    'rests',
    ALL,
    '',
    o => [o.work.stop(true), o.work.release()],
  ],
])('in a thread %s, which %s, only these may begin a turn: %j', (_, state, starters, said, prepare) => {
  const opened = open(said)
  prepare?.(opened)
  const { work } = opened
  // The filter keeps the order of ALL, so the starters in each row must be listed in that order,
  // too.
  expect([work.state, ALL.filter(who => work.mayBegin(who))]).toEqual([state, starters])
})

test('work is over only when the agent no longer waits for its build', async () => {
  const { view, work } = open('It builds.\n\nWAITING')
  const ends: string[] = []
  void work.whenOver().then(end => ends.push(end))
  const answer = async () => void (view.turns = open('It is built.').view.turns)
  // Lets promise callbacks that are already due run first. Otherwise the list would be empty even
  // if the work had wrongly counted as over.
  await new Promise(setImmediate)
  expect(ends).toEqual([])
  work.run(answer, async () => {})
  await work.whenIdle()
  await new Promise(setImmediate)
  expect(ends).toEqual(['done'])
})

test('work of an agent that ends while it waits is unfinished', async () => {
  const { around, work } = open('WAITING')
  const over = work.whenOver()
  // The last answer still says WAITING, so only the agent's end can settle the promise.
  around.isAgentRunning = false
  work.look()
  expect(await over).toBe('stopped')
})
