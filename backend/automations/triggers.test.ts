import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationDebugRun } from '@shared/automations/records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { Backend } from '../service.ts'
import type { LastingRun } from './runs.ts'
import { Triggers } from './triggers.ts'

let isConnected: Promise<void>
vi.mock('../when-connected.ts', () => ({ whenConnected: () => isConnected }))

const stored = new Map<string, unknown>()
const documents = {
  get: (_kind: string, id: string) => stored.get(id),
  put: (_kind: string, id: string, body: unknown) => void stored.set(id, body),
}
const listeners = new Map<string, (payload: unknown) => void>()
const onEvent = (name: string, listener: (payload: unknown) => void) => void listeners.set(name, listener)
const backend = { database: { documents }, onEvent } as unknown as Backend
let fired: string[]
/** How often automations had set each other off before each start. */
let depths: number[]
let prompters: string[]
/** Schedules whose last run still goes on. */
const busy = new Set<string>()
/** Schedules whose last run waits for the person. */
const asking = new Set<string>()
let told: string[]
let automations: Automation[]
const all: Triggers[] = []

function open(launch: string): Triggers {
  process.env.ORVO_LAUNCH = launch
  const known = {
    automations: () => automations,
    projects: () => [{ id: 'p', name: 'p', path: '/p', scriptGroups: [] }],
    task: () => Promise.resolve(null),
    promptersOf: () => prompters,
    chainOf: () => undefined,
    chainOn: () => undefined,
    chainOfPage: () => undefined,
    isBusy: (_id: string, name: string) => busy.has(name),
    findRun: (_id: string, name: string) =>
      busy.has(name) ? { executionId: `run of ${name}`, isAsking: asking.has(name) } : undefined,
    tellMissed: (_automation: Automation, { executionId }: LastingRun) => void told.push(executionId),
    withdrawMissed: (id: string) => void told.push(`${id} was stopped`),
    hasRunSince: (_id: string, name: string, since: number) =>
      fired.some(one => one.startsWith(name) && Date.parse(one.split(' ')[1]!) >= since),
  }
  const triggers = new Triggers(backend, known, ({ chain, trigger }) => {
    fired.push(`${trigger.id} ${new Date().toISOString()}`)
    depths.push(chain.depth)
  })
  all.push(triggers)
  triggers.start()
  return triggers
}
const schedule = (name: string, cron: string) => startedBy('cronTrigger', name, { cron })
function startedBy(type: AutomationNodeType, name: string, data = {}): Automation {
  const node = createAutomationNode(type, { x: 0, y: 0 }, name)
  const nodes = [{ ...node, data: { ...node.data, ...data } }]
  const graph = { nodes, edges: [], viewport: null }
  return { id: name, projectId: 'p', name, enabled: true, graph, updatedAt: '' }
}
const at = (time: string) => new Date(`2026-05-04T${time}`).getTime()
const names = () => fired.map(one => one.split(' ')[0])

beforeEach(() => {
  vi.useFakeTimers({ now: at('08:50:00') })
  isConnected = Promise.resolve()
  fired = []
  told = []
  depths = []
  prompters = []
  stored.clear()
  automations = [
    schedule('nine', '0 9 * * *'),
    schedule('half', '30 9 * * *'),
    schedule('often', '*/10 * * * *'),
  ]
})
afterEach(() => {
  for (const triggers of all.splice(0)) triggers.close()
  delete process.env.ORVO_LAUNCH
  vi.useRealTimers()
})

it('starts missed schedules when the machine wakes up and has a network, each once', async () => {
  open('a')
  let connect!: () => void
  isConnected = new Promise(done => (connect = done))
  // While the computer sleeps, timers stand still. So the clock jumps ahead here.
  vi.setSystemTime(at('10:05:00'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(names()).toEqual([])
  connect()
  await vi.advanceTimersByTimeAsync(0)
  expect(names()).toEqual(['nine', 'half', 'often'])
  vi.advanceTimersByTime(5 * 60_000)
  expect(names()).toEqual(['nine', 'half', 'often', 'often'])
})
it('starts nothing twice when the clock is set back a little, and follows a larger change', () => {
  automations = [schedule('nine', '0 9 * * *')]
  open('a')
  vi.advanceTimersByTime(11 * 60_000)
  vi.setSystemTime(at('08:59:00'))
  vi.advanceTimersByTime(10 * 60_000)
  expect(names()).toEqual(['nine'])
  vi.setSystemTime(at('03:00:00'))
  vi.advanceTimersByTime(6.5 * 60 * 60_000)
  expect(names()).toEqual(['nine', 'nine'])
})
it('goes on at once when the clock is set back, with what is due then', () => {
  vi.setSystemTime(at('09:40:00'))
  open('a')
  vi.advanceTimersByTime(25_000)
  // The clock was 40 minutes fast when the computer was started.
  vi.setSystemTime(at('09:00:25'))
  vi.advanceTimersByTime(35 * 60_000)
  expect(names()).toEqual(['often', 'often', 'half', 'often'])
})
it('makes up once for a schedule whose run has waited for the person, and tells them', () => {
  automations = [schedule('often', '*/10 * * * *')]
  const triggers = open('a')
  busy.add('often')
  asking.add('often')
  vi.advanceTimersByTime(60 * 60_000)
  busy.clear()
  asking.clear()
  const run = { automationId: 'often', triggerNodeId: 'often', executionId: 'run of often' }
  const end: AutomationDebugRun = { ...run, status: 'succeeded', startedAtMs: 0, steps: [] }
  triggers.makeUp(end)
  triggers.makeUp(end)
  expect([names(), told]).toEqual([['often'], ['run of often']])
})
it('tells once that a run which never ends keeps the schedule of a certain hour from starting', async () => {
  automations = [schedule('nine', '0 9 * * *'), schedule('often', '*/10 * * * *')]
  const triggers = open('a')
  busy.add('nine').add('often')
  for (const day of [0, 1, 2]) {
    vi.setSystemTime(at('09:00:30') + day * 24 * 60 * 60_000)
    await vi.advanceTimersByTimeAsync(60_000)
  }
  expect([names(), told]).toEqual([[], ['run of nine']])
  busy.clear()
  const run = { automationId: 'nine', triggerNodeId: 'nine', executionId: 'run of nine' }
  triggers.makeUp({ ...run, status: 'canceled', startedAtMs: 0, steps: [] })
  expect([names(), told]).toEqual([[], ['run of nine', 'nine was stopped']])
})
it('starts a schedule again only when its last run has ended', () => {
  automations = [schedule('often', '*/10 * * * *'), schedule('half', '30 9 * * *')]
  open('a')
  busy.add('often')
  vi.advanceTimersByTime(60 * 60_000)
  expect(names()).toEqual(['half'])
  busy.clear()
  vi.advanceTimersByTime(10 * 60_000)
  expect(names()).toEqual(['half', 'often'])
})
it('starts an automation once that was due while Orvo was closed, unless it has run since', async () => {
  async function openBriefly(launch: string) {
    const triggers = open(launch)
    await vi.advanceTimersByTimeAsync(0)
    triggers.close()
  }
  await openBriefly('a')
  vi.setSystemTime(at('09:00:30'))
  await openBriefly('a')
  expect(names()).toEqual(['nine', 'often'])
  await openBriefly('a')
  vi.setSystemTime(at('09:31:00'))
  await openBriefly('b')
  expect(names()).toEqual(['nine', 'often', 'half', 'often'])
  vi.setSystemTime(at('09:00:30') + 3 * 24 * 60 * 60_000)
  await openBriefly('c')
  expect(names().slice(4)).toEqual(['nine', 'half', 'often'])
})
it("doesn't start an automation again that was due while its last run still worked", () => {
  automations = [schedule('often', '*/10 * * * *')]
  const triggers = open('a')
  busy.add('often')
  vi.advanceTimersByTime(15 * 60_000)
  triggers.close()
  busy.clear()
  open('b')
  expect(fired).toEqual([])
})
it('starts a new or changed schedule from now on', () => {
  automations = []
  const triggers = open('a')
  vi.advanceTimersByTime(60 * 60_000)
  triggers.runDue()
  automations = [schedule('nine', '0 9 * * *')]
  triggers.plan()
  vi.advanceTimersByTime(60_000)
  expect(fired).toEqual([])
})

it('continues with the automations of a project that was temporarily missing', () => {
  open('a')
  const own = automations
  automations = []
  vi.advanceTimersByTime(15 * 60_000)
  automations = own
  vi.advanceTimersByTime(10 * 60_000)
  expect(names()).toEqual(['often'])
})

it.each([
  [
    'the same one',
    'pullRequestChecksFailedTrigger',
    { kind: 'checksFailed', isOwn: true },
    [1, 1, 1],
    [0, 1, 0],
  ],
  [
    'another one',
    'pullRequestChecksFailedTrigger',
    { kind: 'checksFailed', isOwn: true },
    [2, 3, 4],
    [0, 0, 0],
  ],
  [
    'a new one of the person',
    'pullRequestOpenedTrigger',
    { kind: 'opened', isOwn: true },
    [5, 6, 7],
    [0, 1, 0],
  ],
  [
    'a new one of a colleague',
    'pullRequestOpenedTrigger',
    { kind: 'opened', isOwn: false },
    [8, 9, 10],
    [0, 0, 0],
  ],
] as const)(
  'knows if automations may have caused the news of a pull request: %s',
  (_, type, news, numbers, expected) => {
    automations = [startedBy(type, 'mend')]
    open('a')
    for (const [at, minutes] of [0, 50, 70].entries()) {
      vi.advanceTimersByTime(minutes * 60_000)
      const pullRequest = { number: numbers[at] }
      listeners.get('git:pull-request-news')!({ projectId: 'p', pullRequest, ...news })
    }
    expect(depths).toEqual(expected)
  },
)

it('lets an automation react to a thread, but not to its own prompts', () => {
  automations = [startedBy('aiThreadTrigger', 'answers'), startedBy('aiThreadTrigger', 'notifies')]
  open('a')
  const finishTurn = (end: Partial<AiThreadSummary> = {}) => {
    for (const busy of [true, false]) {
      // A thread in the project's own folder has no `projectRootPath`.
      const place = { cwd: '/p', projectRootPath: null }
      const summary = {
        threadId: 't',
        ...place,
        title: 'T',
        status: 'ready',
        pending: [],
        busy,
        ...end,
      }
      listeners.get('ai-thread-summary:changed')!({ summary })
    }
  }
  finishTurn()
  expect(names()).toEqual(['answers', 'notifies'])
  prompters = ['answers']
  finishTurn()
  expect(names()).toEqual(['answers', 'notifies', 'notifies'])
  // A turn that was stopped doesn't count as finished.
  finishTurn({ lastTurnStopped: true })
  // A turn that the person has interrupted with another prompt doesn't count as finished.
  finishTurn({ lastTurnSteered: true })
  expect(names()).toHaveLength(3)
})

it('starts an automation once for each request of an agent, also if Orvo is restarted before the answer', () => {
  automations = [startedBy('aiThreadTrigger', 'notifies', { event: 'needsInput', pending: 'permission' })]
  const ask = (runtimeSessionKey: string | null, ...keys: string[]) => {
    const pending = keys.map(key => ({ kind: 'permission', key }))
    const summary = {
      threadId: 't',
      cwd: '/p',
      projectRootPath: null,
      pending,
      busy: true,
      runtimeSessionKey,
    }
    listeners.get('ai-thread-summary:changed')!({ summary })
    return fired.length
  }
  open('a')
  expect([ask('s', 'one'), ask('s', 'one', 'two'), ask('s', 'two'), ask('s', 'three')]).toEqual([1, 2, 2, 3])
  open('b')
  expect([ask(null, 'three'), ask('s', 'three'), ask('s', 'four')]).toEqual([3, 3, 4])
})

it('starts nothing because closing Orvo ends a script', () => {
  automations = [startedBy('scriptStatusTrigger', 'mends', { scriptId: 's', status: 'stopped' })]
  const triggers = open('a')
  const stop = (displayStatus: string) =>
    listeners.get('pane-status:changed')!({ status: { key: 'script:s', displayStatus } })
  stop('stopped')
  expect(names()).toEqual(['mends'])
  stop('running')
  triggers.close()
  stop('stopped')
  expect(names()).toEqual(['mends'])
})
