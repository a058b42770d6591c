import type { SessionUpdate } from '@agentclientprotocol/sdk'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AgentTurns } from './agent-turns.ts'
import type { TurnUsage } from './turn-usage.ts'

const said = (text: string): SessionUpdate => ({
  sessionUpdate: 'agent_message_chunk',
  content: { type: 'text', text },
})
const usage = { sessionUpdate: 'usage_update', used: 1, size: 2 }

let isBusy: boolean
let asked: number
let turns: AgentTurns
beforeEach(async () => {
  vi.useFakeTimers()
  isBusy = false
  asked = 0
  turns = new AgentTurns(
    () => asked++,
    () => isBusy,
  )
  await turns.run(() => Promise.resolve({ reason: 'end_turn', usage: null }))
})
afterEach(() => void vi.useRealTimers())

test.each([
  ['Claude Code', { ...usage, _meta: { '_claude/origin': { kind: 'task-notification' } } }],
  ['Codex', { sessionUpdate: 'session_info_update', _meta: { codex: { threadStatus: { type: 'idle' } } } }],
  ["the protocol's draft", { sessionUpdate: 'state_update', state: 'idle' }],
])('work that an agent began by itself ends when it says so, as with %s', async (_, rest) => {
  const end = turns.run(() => turns.goOn())
  turns.hear(usage as SessionUpdate)
  expect(turns.isOpen).toBe(true)
  turns.hear(rest as SessionUpdate)
  expect(await end).toEqual({ reason: 'end_turn', usage: null })
})

test('a turn of Codex fails when it reports that, unless it recovers, although its answer ends as usual', async () => {
  const status = (type: string) =>
    turns.hear({ sessionUpdate: 'session_info_update', _meta: { codex: { threadStatus: { type } } } })
  const used = { inputTokens: 9000 } as TurnUsage
  const answer = (...told: (() => void)[]) =>
    turns.run(async () => {
      for (const tell of told) tell()
      return { reason: 'end_turn', usage: used }
    })
  const fail = () => status('systemError')
  const explain = () => turns.hear(said('429 Too Many Requests\n\n'))
  await expect(answer(fail, explain)).rejects.toMatchObject({ message: '429 Too Many Requests', usage: used })
  await expect(answer(fail, () => status('active'), explain)).resolves.toMatchObject({ reason: 'end_turn' })
  await expect(answer(explain)).resolves.toMatchObject({ reason: 'end_turn' })
})

test("without a word about the end, only a silence ends it, but not while a tool runs or a question's open", async () => {
  const end = turns.run(() => turns.goOn())
  isBusy = true
  await vi.advanceTimersByTimeAsync(300_000)
  expect(turns.isOpen).toBe(true)
  isBusy = false
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await end).toMatchObject({ isGuessed: true })
})

test('stopped work ends after its running step, and a sign of a sub-agent renews the silence', async () => {
  const end = turns.run(() => turns.goOn())
  await vi.advanceTimersByTimeAsync(9900)
  turns.awaitSilence()
  await vi.advanceTimersByTimeAsync(9900)
  isBusy = true
  turns.stop()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(turns.isOpen).toBe(true)
  isBusy = false
  await vi.advanceTimersByTimeAsync(3000)
  expect(await end).toMatchObject({ isGuessed: true })
})

test('a turn is over if an update that has waited for it fails', async () => {
  turns.take(said('a'), () => {
    throw new TypeError('Something is missing')
  })
  await expect(turns.run(() => turns.goOn())).rejects.toThrow('missing')
  expect(turns.isOpen).toBe(false)
})

test('work between two turns waits for the next one and keeps its order, while a greeting asks for none', async () => {
  const heard: string[] = []
  const hear = (text: string) => turns.take(said(text), () => heard.push(text))
  hear('a')
  turns.take(usage as SessionUpdate, () => heard.push('usage'))
  expect([heard, asked]).toEqual([[], 2])
  const end = turns.run(() => turns.goOn())
  hear('b')
  expect(heard).toEqual(['a', 'usage', 'b'])
  turns.stop()
  await vi.advanceTimersByTimeAsync(3000)
  await end

  const fresh = new AgentTurns(
    () => asked++,
    () => false,
  )
  fresh.take(said('Welcome!'), () => heard.push('greeting'))
  expect([heard.at(-1), asked]).toEqual(['greeting', 2])
})
