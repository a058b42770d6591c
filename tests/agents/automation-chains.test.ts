import { mkdirSync, mkdtempSync, rmdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, ThreadClient } from '../support/thread-client.ts'

let folder: string
let project: string
let projectId: string
let backend: BackendClient
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-chains-'))
  project = join(folder, 'project')
  mkdirSync(project)
  backend = await startAgentBackend(join(folder, 'data'), { HOME: folder })
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  await backend.invoke('save_settings', { settings: { ...settings, defaultAiProvider: 'scripted' } })
  const [added] = (await backend.invoke('add_project', { path: project })).projects as [Project]
  projectId = added.id
  await backend.invoke('notify_automation_frontend_ready', null)
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

type Step = readonly [type: AutomationNodeType, data: object]
async function automate(name: string, ...steps: Step[]): Promise<void> {
  const nodes = steps.map(([type, data], at) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, `${name}${at}`)
    return { ...node, data: { ...node.data, ...data } }
  })
  const edges = nodes.slice(1).map(({ id: target }, at) => {
    return { id: `to-${target}`, source: `${name}${at}`, target, sourceHandle: null }
  })
  const graph = { nodes, edges, viewport: null }
  const automation = { id: name, projectId, name, enabled: true, graph, updatedAt: '' }
  await backend.invoke('add_automation', { automation })
}
const questions = () =>
  backend.events.flatMap(({ event, payload }) => {
    const { chainId } = payload as { chainId?: string }
    return event === 'automation:notification' && chainId ? [chainId] : []
  })
/** Waits long enough for anything that would still start. */
const settle = () => new Promise(done => setTimeout(done, 1500))

test('tasks that are created after every turn of an agent wait for the person after a few, also after a restart, and continue when confirmed', async () => {
  const turnFinished = ['aiThreadTrigger', { event: 'turnFinished' }] as const
  const thread = await ThreadClient.open(backend, { cwd: project })
  // Runs that the person triggers never need a confirmation.
  await automate('count', turnFinished, ['setVariableAction', { name: 'n', value: '1' }])
  for (let turn = 0; turn < 5; turn++) {
    await thread.send('say hello')
    await thread.idle()
  }
  await settle()
  expect(questions()).toEqual([])

  await automate('again', turnFinished, ['createTaskAction', { projectId, title: 'say on', status: 'todo' }])
  await thread.send('say hello')
  const countTasks = async () => (await backend.invoke('list_tasks', { projectId })).length
  await expect.poll(questions).toHaveLength(1)
  await settle()
  const before = await countTasks()
  await settle()
  expect([questions().length, await countTasks()]).toEqual([1, before])

  const asked = questions()
  await backend.end('SIGKILL')
  backend = await startAgentBackend(join(folder, 'data'), { HOME: folder })
  // The window is loaded twice.
  for (let n = 0; n < 2; n++) await backend.invoke('notify_automation_frontend_ready', null)
  expect(questions()).toEqual(asked)
  await backend.invoke('continue_automation_chain', { chainId: questions()[0]! })
  await expect.poll(countTasks).toBeGreaterThan(before)
})

function defineAgents(name: string): void {
  const agents = join(folder, '.config/orvo/agents')
  mkdirSync(agents, { recursive: true })
  const rules = 'tools: {"app":{"*":"allow"},"agents":{"*":"allow"}}\ncalling: {"callableBy":"any"}'
  for (const handle of ['ping', 'pong'])
    writeFileSync(join(agents, `${handle}.md`), `---\nname: ${name}\n${rules}\n---\n`)
}
/** Opens a thread whose agent may call others without asking. */
const openFree = () => ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })

test('an agent may have another one do many things in turn, until the person is asked once', async () => {
  // The report of a called agent begins with its name, so that its caller calls it again.
  defineAgents('again call_agent say hello')
  const thread = await openFree()
  await thread.send('again call_agent say hello')
  const { agentRuns } = await thread.until(({ pendingAgentCalls }) => pendingAgentCalls.length > 0, 250_000)
  expect(agentRuns.length).toBeGreaterThan(25)
  await settle()
  const { agentRuns: later, pendingAgentCalls } = thread.follow()
  expect([later.length, pendingAgentCalls.length]).toEqual([agentRuns.length, 1])
})
test.each(['message_thread', 'create_thread', 'call_agent'])(
  'agents that set each other off by %s wait for the person',
  async tool => {
    defineAgents('Ping')
    const [one, two] = [await openFree(), await openFree()]
    await two.send('say hello')
    await two.idle()
    await one.send(`again ${tool}`)
    let turns = 0
    const hasEnded = async () => {
      const threads = await backend.invoke('list_ai_thread_summaries', null)
      const before = turns
      turns = threads.reduce((sum, { turnCount }) => sum + turnCount, 0)
      return turns === before && threads.some(({ pending }) => pending.length)
    }
    await expect.poll(hasEnded, { interval: 1500 }).toBe(true)
    expect(turns).toBeLessThan(20)
  },
)

test('two automations that trigger each other through their threads wait for the person', async () => {
  const [one, two] = [
    await ThreadClient.open(backend, { cwd: project }),
    await ThreadClient.open(backend, { cwd: project }),
  ]
  const answer = (name: string, { threadId }: ThreadClient) =>
    automate(
      name,
      ['aiThreadTrigger', { event: 'turnFinished' }],
      ['setVariableAction', { name: 'other', value: threadId }],
      ['continueAiThreadAction', { sessionVariable: 'other', prompt: 'say heard' }],
    )
  await answer('first', two)
  await answer('second', one)
  await one.send('say hello')
  await expect.poll(questions).toHaveLength(1)
  await settle()
  const turns = one.follow().turns.length + two.follow().turns.length
  expect(turns).toBeLessThan(20)
  expect(questions()).toHaveLength(1)
})

test('work that was planned in a folder begins nowhere else, if a branch now has a link there', async () => {
  const inner = join(project, 'inner')
  for (const path of [join(project, '.git'), inner]) mkdirSync(path)
  const thread = await ThreadClient.open(backend, { cwd: inner })
  await thread.send('say hello')
  await thread.idle()
  const prompt = { agentId: 'scripted', prompt: 'say hello', target: 'path', cwd: inner }
  await automate('later', ['manualTrigger', {}], ['runAiPromptAction', prompt])
  rmdirSync(inner)
  symlinkSync(folder, inner)

  await thread.send('say hello')
  const refusal = expect.stringContaining('/inner to ')
  expect(await thread.idle()).toMatchObject({ status: 'error', error: refusal })
  const fire = { automationId: 'later', triggerNodeId: 'later0', focus: null }
  await backend.invoke('fire_automation_trigger', fire)
  const { run } = await backend.event('automation:debug:run-updated', one => one.run.status === 'failed')
  expect(run.error).toEqual(refusal)
})

test('a step fails if its prompt reaches no thread, also when it waits for no answer', async () => {
  const prompt = { sessionVariable: 'gone', prompt: 'say hello', waitForCompletion: false }
  const name = ['setVariableAction', { name: 'gone', value: 'deleted-thread' }] as const
  await automate('late', ['manualTrigger', {}], name, ['continueAiThreadAction', prompt])
  await backend.invoke('fire_automation_trigger', {
    automationId: 'late',
    triggerNodeId: 'late0',
    focus: null,
  })
  const { run } = await backend.event('automation:debug:run-updated', one => !!one.run.finishedAtMs)
  expect(run).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('This conversation no longer exists'),
  })
})
