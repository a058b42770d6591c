/*
 * Runs ThreadAgent against a small Node program that speaks the agent's protocol over its standard
 * input and output. makeAgent builds a thread with a view in memory and starts that program with
 * the given environment, by which a test chooses how it behaves. The tests about idle agents put a
 * stub in the place of the session instead and start no program. What is checked is mostly the
 * view, the session's options and whether the session was closed.
 */
import { tmpdir } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import type { AgentSession } from '../agents/agent-session.ts'
import { TestRepository } from '../git/test-repository.ts'
import { askAboutFilesBy, requireTrustedFiles } from '../git/trust.ts'
import { ThreadAgent } from './thread-agent.ts'
import type { ThreadRecord } from './thread-record.ts'

/**
 * A program that plays an agent. It refuses the permission mode "yolo" (full access), unless it was started in a trusted folder.
 */
const AGENT = `
const { LEFT_AT, OPENCODE_PERMISSION, PROGRAM } = process.env
const modes = { currentModeId: LEFT_AT ?? (PROGRAM === 'OpenCode' && !OPENCODE_PERMISSION ? 'yolo' : 'ask'), availableModes: ['ask', 'yolo', 'plan', 'stuck'].map(id => ({ id, name: id })) }
const answers = {
  initialize: { protocolVersion: 1, agentCapabilities: { loadSession: true }, agentInfo: { name: PROGRAM ?? 'unknown', version: '1' } },
  'session/load': { modes },
  'session/new': { sessionId: 's', modes },
}
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  if (params?.modeId === 'stuck') return
  const isSet = method === 'session/set_mode' && (process.env.TRUSTED || params.modeId !== 'yolo')
  const result = isSet ? {} : answers[method]
  const error = { code: -32603, message: 'This folder is not trusted.' }
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, ...(result ? { result } : { error }) }))
})`

function makeAgent(env: Record<string, string> = {}) {
  const view = createSessionView(createAiSession('a', tmpdir(), 'Thread', 't'))
  const record = {
    view,
    details: {},
    // Changes go straight to the same view object that the test holds, so a test sees them at once
    // and may also set fields itself before it opens the agent.
    change: (work: (now: typeof view) => void) => work(view),
  } as unknown as ThreadRecord
  const [program, args] = [process.execPath, ['-e', AGENT]]
  // Each launch hands out the same env object. A test can thus change a variable between two calls
  // of open, and the next program starts with it.
  const launch = () => ({ id: 'a', name: 'Agent', program, args, env, startMs: 20_000 })
  const source = { launch, accountIn: (id: string) => id, mcpServers: async () => [] }
  // Plays the part of whoever listens to the agent. Only updates of the options matter here: they
  // are copied to the view, together with a note of which session was current.
  const event = (event: AiSessionEvent) => {
    if (event.kind !== 'config-options-update') return
    view.configOptions = event.configOptions
    heardFrom.push(agent.session)
  }
  /** The agent's session at each change of its options. Undefined while the agent starts. */
  const heardFrom: (AgentSession | undefined)[] = []
  const agent = new ThreadAgent(record, source, { event })
  return { view, agent, heardFrom }
}

test("an agent that never confirms a turn's settings can be stopped", async () => {
  const { agent, view } = makeAgent()
  const session = await agent.open()
  // The program never answers a request for the mode "stuck", so this stays pending until the
  // agent is cancelled. The handler is attached at once and turns the rejection into its message.
  const settled = session.apply({ ...view, permissionMode: 'stuck' }).catch((error: Error) => error.message)
  agent.cancel()
  expect(await settled).toContain('did not stop')
  expect(agent.isRunning).toBe(false)
})

test('a thread says why its agent ignores full access, until the agent accepts it', async () => {
  // TRUSTED isn't set at first, so the program answers the request for "yolo" with an error.
  const env: Record<string, string> = {}
  const { agent, view } = makeAgent(env)
  view.permissionMode = 'yolo'
  const { options } = await agent.open()
  // Opening succeeds despite the refusal. The wish stays in the view with the program's own
  // reason, to be tried again at a restart.
  expect(view.pendingSettings).toEqual({
    permissionMode: 'yolo',
    appliesAt: 'restart',
    error: expect.stringContaining('not trusted'),
  })
  // Leaving plan mode sets the refused permission level again.
  await options.apply({ ...view, mode: 'plan' })
  expect(options.list[0]!.currentValue).toBe('plan')
  // The view still wishes for "yolo", which is refused once more. The callback takes the error, so
  // apply doesn't reject, and the mode ends at "ask" instead of staying at "plan".
  await options.apply(view, ({ message }) => agent.noteLevel(message))
  expect(options.list[0]!.currentValue).toBe('ask')
  await agent.close()
  // Takes effect only with a new program, hence the close before and the open after it.
  env.TRUSTED = 'yes'
  await agent.open()
  expect(view.pendingSettings).toBeNull()
  await agent.close()
})

test('full access is withdrawn from a resumed session that still has it', async () => {
  const env: Record<string, string> = { TRUSTED: 'yes' }
  const { agent, view } = makeAgent(env)
  view.permissionMode = 'yolo'
  // Keeps the options as they were with full access, as a thread would have them from its earlier
  // run.
  view.configOptions = (await agent.open()).options.list
  await agent.close()
  // Makes the program report "yolo" as its current mode from the start, like a session that was
  // left that way.
  env.LEFT_AT = 'yolo'
  // This is the id that the program gives to new sessions, so the thread now has a session to
  // resume.
  view.cliSessionId = 's'
  const { options } = await agent.open()
  // No permission mode is wished for any more. The mode left over must not simply stay, so "ask"
  // is expected.
  await options.apply({ ...view, permissionMode: null })
  expect(options.list[0]!.currentValue).toBe('ask')
  await agent.close()
})

// As OpenCode, the program starts in "yolo" unless OPENCODE_PERMISSION is set; under the other
// name it starts in "ask". Both must end in "ask".
test.each(['scripted-agent', 'OpenCode'])(
  'a thread that asks first also does so after a change of its agent to %s',
  async PROGRAM => {
    const { agent, view } = makeAgent({ PROGRAM })
    // The program has no mode of this name. It stands for a level chosen with another agent, and
    // opening has to replace it in the view.
    view.permissionMode = 'read-only'
    const { options } = await agent.open()
    expect(view.permissionMode).toBe(ASKS_FIRST)
    expect(options.list[0]!.currentValue).toBe('ask')
    expect(await agent.open()).toBe(agent.session)
    await agent.close()
  },
)

test('a new key restarts the agent with the next prompt, unless a background task runs', async () => {
  const env: Record<string, string> = { KEY: 'old' }
  const { agent, heardFrom, view } = makeAgent(env)
  const first = await agent.open()
  expect(await agent.open()).toBe(first)
  env.KEY = 'new'
  // A restart would end the running task with its program, so the session with the old key is kept
  // for now.
  view.backgroundTasks = [{ state: 'running' }] as typeof view.backgroundTasks
  expect(await agent.open()).toBe(first)
  view.backgroundTasks = []
  expect(await agent.open()).not.toBe(first)
  // The replaced session is closed, and no update of the options came while it was still the
  // current one.
  expect([first.isOpen, heardFrom.includes(first)]).toEqual([false, false])
  await agent.close()
})

// The eight agents have separate records, so idle ones must be counted across all instances. Index
// 0 has been idle for longest but has a running sub-agent, which makes index 1 the one to end.
test('many idle agents end the one that was unused for longest, but none with a sub-agent at work', () => {
  const ended: number[] = []
  for (let index = 0; index < 8; index++) {
    const { agent, view } = makeAgent()
    if (!index) view.subagents = [{ state: { kind: 'running' } }] as typeof view.subagents
    // The stub notes its index when it is closed, so the list shows which sessions were ended and
    // in what order.
    agent.session = { close: () => Promise.resolve(ended.push(index)) } as unknown as AgentSession
    agent.closeWhenIdle()
  }
  expect(ended).toEqual([1])
})

test("an agent can be stopped while the person is asked whether they trust a fork's files", async () => {
  const repo = new TestRepository()
  onTestFinished(() => repo.remove())
  repo.commit('first')
  await requireTrustedFiles(repo.cwd)
  repo.receive('refs/heads/fix')
  repo.git('switch', '-q', 'fix')
  // Git keeps the heads of GitHub pull requests under such refs, so the branch counts as one from
  // a fork and its files lead to the question.
  repo.git('config', 'branch.fix.merge', 'refs/pull/12/head')
  const asked = new Promise<void>(done =>
    askAboutFilesBy(() => {
      done()
      // Never settles, like a person who doesn't answer. Only closing the agent can end the start.
      return new Promise(() => {})
    }),
  )
  const { agent, view } = makeAgent()
  view.cwd = repo.cwd
  // The handler is attached before the question comes up, so the rejection is caught whenever it
  // happens.
  const opened = agent.open().catch((error: Error) => error.constructor.name)
  // Closing earlier would stop the start before it has reached the question, and the test would
  // miss its case.
  await asked
  await agent.close()
  expect(await opened).toBe('StartStopped')
})

test('an agent that says that it waits is ended after a while if nothing runs that could wake it', async () => {
  // Must come before closeWhenIdle, or its timer would be a real one that the test can't move
  // forward.
  vi.useFakeTimers()
  const { agent, view } = makeAgent()
  // The last answer consists of this word alone, by which the agent says that it waits. The view
  // has no running task or sub-agent that could wake it.
  const segment = { id: 's', text: 'WAITING', streaming: false }
  view.turns = [
    { id: 't', role: 'assistant', streaming: false, items: [{ kind: 'text', segment }] } as AiTurn,
  ]
  const close = vi.fn()
  agent.session = { close } as unknown as AgentSession
  agent.closeWhenIdle()
  // Lets an hour pass. The test fixes only that the agent is closed once within it, not when.
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  // Restored before the check, so that a failure doesn't leave the fake clock to later tests.
  vi.useRealTimers()
  expect(close).toHaveBeenCalledOnce()
})
