/*
 * Sends prompts to an agent in the middle of its turn and checks where they end up: within the
 * running work, in a later turn, or back in the queue with an error. The tests first wait for some
 * output or a question, because a prompt that comes too early wouldn't meet running work.
 */
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { addSteeredAgent, backend, project } from '../support/agent-project.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

const open = async () => ThreadClient.open(backend, { cwd: project, agentId: await addSteeredAgent() })
const say = (view: AiSessionView) =>
  view.turns.flatMap(({ role }, at) => (role === 'user' ? textOfTurn(view, at) : []))

test('a prompt joins the work of an agent that takes it, and nothing is stopped', async () => {
  const thread = await open()
  await thread.send('tools 30')
  await thread.until(view => view.turns[1]!.items.length > 2)
  const reply = await thread.send('Привет, и тесты тоже', { queuePolicy: 'steer' })
  expect(reply.delivery).toBe('steered')
  const view = await thread.idle()
  expect(say(view)).toEqual(['tools 30', 'Привет, и тесты тоже'])
  const [, before, steer, after] = view.turns
  // The added prompt divides the agent's work into two turns, so the 30 calls are counted over
  // both, for example 10 before it and 20 after.
  const calls = [before, after].flatMap(turn => turn!.items.filter(({ kind }) => kind === 'tool'))
  expect(calls).toHaveLength(30)
  expect(calls.every(item => item.kind === 'tool' && item.call.success)).toBe(true)
  expect([steer!.queueKind, textOfTurn(view)]).toEqual(['steer', expect.stringMatching(/^Noted: Привет/)])
  expect([before!.stopped, before!.steered, after!.stopped]).toEqual([undefined, undefined, undefined])
  expect(view.dispatchingPrompts).toEqual([])
})

test('a prompt that the agent has not come to is never lost', async () => {
  const thread = await open()
  // The agent ends its turn with this answer, and forgets what was added.
  await thread.send('long 60')
  await thread.until(view => textOfTurn(view).length > 20)
  await thread.send('say next', { queuePolicy: 'steer' })
  expect(textOfTurn(await thread.until(view => say(view).length === 2 && view.status === 'ready'))).toBe(
    'next',
  )

  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 20)
  await thread.send('say first', { queuePolicy: 'steer' })
  // The first prompt must be on its way to the agent, but not taken up yet, when the interruption
  // comes.
  await thread.until(view => view.dispatchingPrompts.length === 1)
  await thread.send('say second', { queuePolicy: 'interrupt' })
  // Joining makes the check independent of whether the two prompts arrive as one turn or as two.
  // Their order still counts.
  expect(say(await thread.idle()).join('\n\n')).toMatch(/say first\n\nsay second$/)

  await thread.send('long')
  await thread.until(view => textOfTurn(view).length > 20)
  await thread.send('say third', { queuePolicy: 'steer' })
  await thread.until(view => view.dispatchingPrompts.length === 1)
  await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
  const { queuedPrompts } = await thread.until(({ status }) => status === 'ready')
  // After a stop, the prompt isn't sent by itself. It waits in the queue, with the reason beside
  // it.
  expect(queuedPrompts).toMatchObject([
    { text: 'say third', dispatchError: expect.stringContaining('stopped') },
  ])
})

test('a command waits for the end of the turn, and a prompt for the answer to a question', async () => {
  const thread = await open()
  await thread.send('long 60')
  await thread.until(view => textOfTurn(view).length > 20)
  await thread.send('/compact', { queuePolicy: 'steer' })
  expect(say(await thread.idle())).toEqual(['long 60', '/compact'])

  await thread.send('edit NOTES.md')
  const { pendingPermissions } = await thread.until(view => view.pendingPermissions.length > 0)
  const { requestId } = pendingPermissions[0]!
  // The prompt brings the answer "no" to the open question along, so the agent isn't left waiting
  // for it.
  const inPlaceOf = [{ requestId, optionId: 'no' }]
  await thread.send('say Use README.md', { queuePolicy: 'steer', inPlaceOf })
  expect(textOfTurn(await thread.idle())).toContain('Use README.md')
})
