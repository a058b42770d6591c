import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { createAutomationNode, newAutomation } from '@shared/automations/new-automation.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { quoteWord } from '@system/shells.ts'
import { toRealPath } from '@system/places.ts'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

let folder: string
let project: string
let backend: BackendClient
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-runs-'))
  project = join(toRealPath(folder), 'project')
  mkdirSync(project)
  backend = await startAgentBackend(join(folder, 'data'), { HOME: folder })
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

const definition: AgentDefinition = {
  id: '',
  scope: { kind: 'global' },
  name: 'Reviewer',
  handle: 'reviewer',
  description: 'Finds: bugs',
  avatar: { icon: 'eye', color: 'blue' },
  promptMode: 'append',
  instructions: 'Look at {{project.name}}.\n\n---\n\nBe short.',
  skills: [],
  runtimeSkills: true,
  tools: {
    read: 'allow',
    edit: 'allow',
    execute: 'ask',
    web: 'off',
    executeAllow: [],
    app: {},
    mcp: {},
    agents: {},
  },
  calling: {
    mention: true,
    onMention: 'beside',
    callableBy: 'any',
    callers: [],
    askFirst: false,
    whenToCall: '',
  },
  run: { worksIn: 'caller', report: 'summary', maxParallel: 1, timeoutMinutes: 5 },
  enabled: true,
  source: 'orvo',
  extraFrontmatter: { team: 'core' },
}

test('custom agents are files that people can also write by hand', async () => {
  const saved = await backend.invoke('save_agent_definition', { definition })
  const path = join(folder, '.config/orvo/agents/reviewer.md')
  expect(saved).toEqual({ ...definition, id: saved.id, path, version: saved.version })
  const again = { ...definition, name: 'Other' }
  await expect(backend.invoke('save_agent_definition', { definition: again })).rejects.toThrow(
    "handle 'reviewer' already exists",
  )
  await backend.invoke('save_agent_definition', { definition: { ...saved, handle: 'critic' } })
  expect(existsSync(path)).toBe(false)
  const byHand = '---\nname: Writer\nskills:\n  - docs\n  - style\n---\nWrite.\n'
  writeFileSync(join(folder, '.config/orvo/agents/writer.md'), byHand)
  writeFileSync(join(folder, '.config/orvo/agents/notes.md'), 'No agent')
  const { agents, issues } = await backend.invoke('list_agent_definitions', null)
  expect(agents.map(({ handle }) => handle)).toEqual(['critic', 'writer'])
  expect(agents[1]).toMatchObject({ name: 'Writer', skills: ['docs', 'style'], instructions: 'Write.' })
  expect(issues).toHaveLength(1)
  await backend.invoke('delete_agent_definition', { id: saved.id })
  expect((await backend.invoke('list_agent_definitions', null)).agents).toHaveLength(1)
})

test('an agent run follows its rules in a thread of its own, and reports to its caller', async () => {
  const { id: agentId } = await backend.invoke('save_agent_definition', { definition })
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('say hello')
  await thread.idle()
  await backend.invoke('start_agent_run', { threadId, agentId, brief: 'edit NOTES.md from a run' })
  const { agentRuns, turns } = await thread.until(view => view.agentRuns[0]?.outcome !== undefined)
  const [run] = agentRuns
  expect(run).toMatchObject({ outcome: 'done', anchorTurnId: turns[0]!.id, agent: { handle: 'reviewer' } })
  expect(turns[0]!.items.at(-1)).toEqual({ kind: 'agent-runs', runIds: [run!.runId] })
  // The file was written without asking.
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('from a run\n')
  expect(await backend.invoke('list_agent_runs', { agentId, limit: 5 })).toMatchObject([
    { id: run!.threadId, caller: { threadId }, outcome: 'done' },
  ])

  // A prompt from the person resumes the run, which can be stopped again.
  const { runId, threadId: ownId } = run!
  await backend.invoke('send_ai_session_prompt', { threadId: ownId, request: { prompt: 'long' } })
  const resumed = await thread.until(view => !view.agentRuns[0]!.outcome)
  expect(resumed.agentRuns[0]).toMatchObject({ runId, statusLine: 'resumed by you' })
  await backend.invoke('stop_agent_run', { threadId, runId })
  await thread.until(view => view.agentRuns[0]!.outcome === 'stopped')

  await backend.invoke('start_agent_run', { threadId, agentId, brief: 'long' })
  const busy = { threadId, agentId, brief: 'say more' }
  await expect(backend.invoke('start_agent_run', busy)).rejects.toThrow('at work in 1 threads already')
  const { agentRuns: two } = await thread.until(view => view.agentRuns.length === 2)
  await backend.invoke('stop_agent_run', { threadId, runId: two[1]!.runId })
  await thread.until(view => view.agentRuns[1]!.outcome === 'stopped')
  await backend.invoke('retry_agent_run', { threadId, runId: two[1]!.runId })
  const { agentRuns: three } = await thread.until(view => view.agentRuns.length === 3)
  expect(three[2]).toMatchObject({ retryOf: two[1]!.runId, anchorTurnId: turns[0]!.id })
})

test('the caller of an agent sees what it does and what it asks the person', async () => {
  const careful = { ...definition, tools: { ...definition.tools, edit: 'ask' as const } }
  const { id: agentId } = await backend.invoke('save_agent_definition', { definition: careful })
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('say hello')
  await thread.idle()
  const start = (brief: string) => backend.invoke('start_agent_run', { threadId, agentId, brief })
  await start('edit a.md hello')
  const { agentRuns } = await thread.until(view => !!view.agentRuns[0]?.asks)
  expect(agentRuns).toMatchObject([{ asks: 'Edit a.md', statusLine: 'Write the notes' }])
  const summaries = async () => {
    const all = await backend.invoke('list_ai_thread_summaries', null)
    return all.find(summary => summary.threadId === threadId)?.subagents
  }
  await expect.poll(summaries).toEqual({ total: 1, running: 0, needsYou: 1 })
  await (await ThreadClient.open(backend, { cwd: project, threadId: agentRuns[0]!.threadId })).answer()
  await thread.until(({ agentRuns: [run] }) => !run!.asks && run!.outcome === 'done')

  // A conversation that the person began with the agent is listed with its runs, and ends like these.
  const own = await ThreadClient.open(backend, { cwd: project, agentDefinitionId: agentId })
  const runs = () => backend.invoke('list_agent_runs', { agentId, limit: 1 })
  await own.send('long')
  await expect.poll(async () => (await runs())?.[0]).toMatchObject({ id: own.threadId })
  expect((await runs())![0]!.outcome).toBeUndefined()
  await backend.invoke('stop_ai_session_thread', { threadId: own.threadId })
  await expect.poll(async () => (await runs())![0]!.outcome).toBe('stopped')
})

test(`"Stop" also ends agents that the thread's agent has started`, async () => {
  await backend.invoke('save_agent_definition', { definition })
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  await thread.send('use call_agent {"handle": "reviewer", "message": "long"}')
  const called = await thread.until(view => view.agentRuns.length === 1 && view.status === 'ready')
  await backend.invoke('stop_ai_session_thread', { threadId })
  const stopped = await thread.until(view => !!view.agentRuns[0]!.outcome)
  expect([stopped.agentRuns[0]!.outcome, stopped.turns.length]).toEqual(['stopped', called.turns.length])
  expect([stopped.nextStep, stopped.queuedPrompts]).toEqual([null, []])
})

test('an agent whose called agent the person stops goes on only with their next prompt', async () => {
  await backend.invoke('save_agent_definition', { definition })
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  await thread.send('use call_agent {"handle": "reviewer", "message": "long"}')
  const { agentRuns } = await thread.until(view => view.agentRuns.length === 1 && view.status === 'ready')
  await backend.invoke('stop_ai_session_thread', { threadId: agentRuns[0]!.threadId })
  const { nextStep, turns } = await thread.until(view => view.nextStep !== null)
  expect([turns.length, nextStep!.ask]).toEqual([2, expect.stringContaining('You stopped Reviewer.')])
  await thread.send('say hello')
  expect((await thread.idle()).turns).toHaveLength(4)
})

test('a run respects its permissions from the start, and ends with the backend', async () => {
  const readonly = { ...definition, run: { ...definition.run, worksIn: 'readonly' as const } }
  const { id: agentId } = await backend.invoke('save_agent_definition', { definition: readonly })
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  await thread.send('say hello')
  await thread.idle()
  const start = (brief: string) => backend.invoke('start_agent_run', { threadId, agentId, brief })
  const both = await Promise.allSettled([start('long'), start('long')])
  expect(both.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
  const { agentRuns } = await thread.until(view => view.agentRuns.length === 1)
  const runThread = agentRuns[0]!.threadId
  await backend.event('ai-thread-summary:changed', ({ summary }) => summary.threadId === runThread)
  // Waits until the calling thread has been saved, which happens while it is idle.
  await new Promise(done => setTimeout(done, 2500))

  await backend.end('SIGKILL')
  backend = await startAgentBackend(join(folder, 'data'), { HOME: folder })
  const again = await ThreadClient.open(backend, { cwd: project, threadId })
  await again.until(view => view.agentRuns[0]!.outcome === 'stopped')
  expect(await backend.invoke('list_agent_runs', { agentId, limit: 5 })).toMatchObject([
    { id: runThread, outcome: 'stopped' },
  ])
  // A read-only run can't write, although the agent's rules allow editing.
  await backend.invoke('start_agent_run', { threadId, agentId, brief: 'edit NOTES.md no' })
  await again.until(view => view.agentRuns[1]?.outcome !== undefined)
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
})

test('an agent that is the first in a new worktree works there, and fails if none can be created', async () => {
  const save = async (worksIn: 'caller' | 'worktree') => {
    const run = { ...definition.run, worksIn }
    const named = { ...definition, name: worksIn, handle: worksIn, run }
    return (await backend.invoke('save_agent_definition', { definition: named })).id
  }
  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  const start = async (agentId: string) =>
    backend.invoke('start_agent_run', { threadId: thread.threadId, agentId, brief: 'edit NOTES.md there' })
  const [beside, apart] = [await save('caller'), await save('worktree')]
  await expect(start(apart)).rejects.toThrow('A worktree needs a commit')
  expect(thread.follow().agentRuns).toEqual([])

  const author = ['-c', 'user.name=T', '-c', 'user.email=t@t']
  execFileSync('git', ['init', '-q'], { cwd: project })
  execFileSync('git', [...author, 'commit', '-qm', 'first', '--allow-empty'], { cwd: project })
  await backend.invoke('trust_git_repository', { cwd: project })
  await start(beside)
  const { cwd } = await thread.until(view => view.agentRuns[0]?.outcome !== undefined)
  expect([project, cwd].map(path => existsSync(join(path, 'NOTES.md')))).toEqual([false, true])
})

test('an agent that is called while the worktree is being created works there, even if the thread is stopped meanwhile', async () => {
  const run = { ...definition.run, worksIn: 'caller' as const }
  const { id: agentId } = await backend.invoke('save_agent_definition', {
    definition: { ...definition, run },
  })
  const author = ['-c', 'user.name=T', '-c', 'user.email=t@t']
  execFileSync('git', ['init', '-q'], { cwd: project })
  execFileSync('git', [...author, 'commit', '-qm', 'first', '--allow-empty'], { cwd: project })
  const [begun, goOn] = [join(folder, 'begun'), join(folder, 'go-on')]
  const hook = `#!/bin/sh\ntouch ${quoteWord(begun)}\nuntil [ -e ${quoteWord(goOn)} ]; do sleep 0.05; done\n`
  writeFileSync(join(project, '.git/hooks/post-checkout'), hook, { mode: 0o755 })

  const place = { cwd: project, projectRootPath: project, target: 'newWorktree' } as const
  const thread = await ThreadClient.open(backend, place)
  const { threadId } = thread
  await thread.send('say here')
  await expect.poll(() => existsSync(begun)).toBe(true)
  const called = backend.invoke('start_agent_run', { threadId, agentId, brief: 'edit NOTES.md there' })
  // This reply shows that the earlier call has arrived and is waiting.
  await backend.invoke('get_ai_session_view', { threadId })
  await backend.invoke('stop_ai_session_thread', { threadId })
  await thread.idle()
  writeFileSync(goOn, '')
  await called
  const { cwd } = await thread.until(view => view.agentRuns[0]?.outcome !== undefined)
  expect([project, cwd].map(path => existsSync(join(path, 'NOTES.md')))).toEqual([false, true])
})

test('the changes of an agent in its own worktree are merged or deleted with it', async () => {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' })
  writeFileSync(join(project, 'a.md'), 'before\n')
  git('init', '-qb', 'main')
  git('config', 'user.name', 'Jane Doe')
  git('config', 'user.email', 'jane@example.com')
  git('add', '.')
  git('commit', '-qm', 'Begin')
  const run = { ...definition.run, worksIn: 'worktree' as const }
  const { id: agentId } = await backend.invoke('save_agent_definition', {
    definition: { ...definition, run },
  })
  const thread = await ThreadClient.open(backend, { cwd: project })
  const { threadId } = thread
  const work = async (brief: string, index: number) => {
    await backend.invoke('start_agent_run', { threadId, agentId, brief })
    const { agentRuns } = await thread.until(view => view.agentRuns[index]?.outcome !== undefined)
    return agentRuns[index]!
  }

  const first = await work('edit NOTES.md kept', 0)
  expect(first.worktree).toMatchObject({ status: 'active' })
  const merge = (worktreePath: string) =>
    backend.invoke('merge_git_worktree', {
      projectCwd: project,
      worktreePath,
      targetBranch: 'main',
      message: 'Take the notes',
      autoStageAll: true,
      keepWorktree: false,
    })
  await merge(first.worktree!.path)
  await thread.until(view => view.agentRuns[0]!.worktree!.status === 'merged')
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('kept\n')

  const { runId, worktree } = await work('edit MORE.md dropped', 1)
  await backend.invoke('discard_agent_run_worktree', { threadId, runId })
  await thread.until(view => view.agentRuns[1]!.worktree!.status === 'discarded')
  expect([existsSync(worktree!.path), git('branch', '--list', worktree!.branch)]).toEqual([false, ''])
  await expect(backend.invoke('discard_agent_run_worktree', { threadId, runId })).rejects.toThrow(
    'no worktree',
  )

  const third = await work('edit LATE.md kept', 2)
  const saved = join(third.worktree!.path, 'saved.txt')
  mkdirSync(join(project, '.git', 'hooks'), { recursive: true })
  // Simulates a person who saves a file in the worktree during the merge.
  const hook = `#!/bin/sh\necho late > ${quoteWord(saved)}\n`
  writeFileSync(join(project, '.git', 'hooks', 'post-merge'), hook, { mode: 0o755 })
  await merge(third.worktree!.path)
  expect(readFileSync(saved, 'utf8')).toBe('late\n')

  writeFileSync(join(project, '.git', 'hooks', 'post-merge'), '#!/bin/sh\n')
  const { path } = (await work('edit SHARED.md kept', 3)).worktree!
  const other = await ThreadClient.open(backend, { cwd: path })
  await other.send('edit SHARED.md more')
  await other.until(view => view.pendingPermissions.length > 0)
  expect((await merge(path)).kept).toBe('“edit SHARED.md more” works in it')
  expect(existsSync(path)).toBe(true)
})

test('a thread with a custom agent follows its instructions and rules', async () => {
  const { id: agentDefinitionId } = await backend.invoke('save_agent_definition', { definition })
  const spec = { agentId: 'scripted', cwd: project, threadId: 'own', label: 'Own', agentDefinitionId }
  await backend.invoke('ensure_ai_session_view', { spec })
  const thread = await ThreadClient.open(backend, { cwd: project, threadId: 'own' })
  expect(thread.view).toMatchObject({ agent: { handle: 'reviewer' } })
  // The rules allow editing without a question.
  await thread.send('edit NOTES.md alone')
  await thread.idle()
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('alone\n')
})

test('a custom agent works as an automation step by its own rules', async () => {
  const { id } = await backend.invoke('save_agent_definition', {
    definition: { ...definition, runtime: 'scripted' },
  })
  const [{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
  const automation = { ...newAutomation(projectId), name: 'Review', enabled: true }
  const [trigger, action] = automation.graph.nodes
  const step = createAutomationNode('runAiPromptAction', { x: 360, y: 120 }, action!.id)
  Object.assign(step.data, { agentId: `agent:${id}`, projectId, prompt: 'edit NOTES.md reviewed' })
  automation.graph.nodes = [trigger!, step]
  await backend.invoke('add_automation', { automation })
  const triggerNodeId = trigger!.id
  await backend.invoke('fire_automation_trigger', { automationId: automation.id, triggerNodeId, focus: null })
  await backend.event('ai-thread-summary:changed', ({ summary }) => summary.turnCount > 0 && !summary.busy)
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8')).toBe('reviewed\n')
  expect(await backend.invoke('list_agent_runs', { agentId: id, limit: 5 })).toMatchObject([
    { caller: { title: 'An automation' }, outcome: 'done' },
  ])
})

test('automation steps can use a thread that was just created, and send notifications from it', async () => {
  const [{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
  const automation = { ...newAutomation(projectId), name: 'Look', enabled: true }
  const trigger = automation.graph.nodes[0]!
  const prompt = { agentId: 'scripted', projectId, prompt: 'json', sessionVariable: 'talk' }
  const steps = [
    ['runAiPromptAction', prompt],
    ['sendNotificationAction', { title: 'Begun', threadVariable: 'talk' }],
    ['waitForAiSessionAction', { sessionVariable: 'talk', responseVariable: 'said' }],
    [
      'sendNotificationAction',
      { title: 'Done', body: '{{ said }}', urgency: 'high', threadVariable: 'talk' },
    ],
  ] as const
  const nodes = steps.map(([type, data]) => {
    const node = createAutomationNode(type, { x: 0, y: 0 })
    return { ...node, data: { ...node.data, ...data } }
  })
  const edges = nodes.map(({ id }, index) => {
    return { id, source: (nodes[index - 1] ?? trigger).id, target: id, sourceHandle: null }
  })
  automation.graph = { ...automation.graph, nodes: [trigger, ...nodes], edges }
  await backend.invoke('add_automation', { automation })
  const start = { automationId: automation.id, triggerNodeId: trigger.id, focus: null }
  await backend.invoke('fire_automation_trigger', start)
  await backend.event('automation:execution:finished')

  const told = backend.events.flatMap(({ event, payload }) => {
    const { event: news } = (event === 'ai-session:event' ? payload : {}) as { event?: AiSessionEvent }
    return news?.kind === 'agent-notification' ? [news.notification] : []
  })
  const [thread] = await backend.invoke('list_ai_thread_summaries', null)
  const { id } = thread!.agentNotification!
  expect(told).toMatchObject([
    { title: 'Begun', urgency: 'normal' },
    { id, title: 'Done', body: expect.stringContaining('Here it is'), urgency: 'high' },
  ])
  const isBanner = ({ event }: { event: string }) => event === 'automation:notification'
  expect(backend.events.some(isBanner)).toBe(false)

  // With inbox notifications disabled, a banner is shown anyway.
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  await backend.invoke('save_settings', { settings: { ...settings, aiAgentNotifications: false } })
  await backend.invoke('fire_automation_trigger', start)
  await expect.poll(() => backend.events.filter(isBanner).length).toBe(2)
})

test('a custom agent reviews tasks, and can report its result although all other tools are disabled', async () => {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project })
  git('init', '-q', '-b', 'main')
  git('-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '--allow-empty', '-qm', 'first')
  const tools = { ...definition.tools, edit: 'off', execute: 'off', app: { tasks: 'off' } } as const
  const { id } = await backend.invoke('save_agent_definition', {
    definition: { ...definition, tools, runtime: 'scripted', model: 'large' },
  })
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const tasks = { generateReviewRecap: false }
  const choice = { defaultAiProvider: 'scripted', taskReviewProvider: `agent:${id}`, tasks }
  await backend.invoke('save_settings', { settings: { ...settings, ...choice } as unknown as AppSettings })
  const [{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
  const draft = { title: 'Notes', body: '', status: 'todo', size: 'm', parentId: null, attachments: [] }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const read = async () => (await backend.invoke('get_task', { taskId }))!.task
  await expect.poll(async () => (await read()).status).toBe('planned')
  const place = { beforeTaskId: null, afterTaskId: null }
  await backend.invoke('move_task', { taskId, status: 'implementing', ...place })
  await expect.poll(async () => (await read()).status).toBe('humanReview')
  const { review } = (await read()).workflow.threads
  const view = await backend.invoke('get_ai_session_view', { threadId: review.at(-1)! })
  expect([view?.agent?.handle, view?.model]).toEqual(['reviewer', 'large'])
})

test.each(['settings', 'thread'])(
  'the thread of a small task goes on with the agent that the person chooses in the %s after the first one has failed',
  async place => {
    const choose = async (defaultAiProvider: string) => {
      const settings = (await backend.invoke('get_settings', null)) as AppSettings
      await backend.invoke('save_settings', { settings: { ...settings, defaultAiProvider } })
    }
    await choose('lame')
    const [{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
    const more = { body: '', status: 'implementing', size: 's', parentId: null, attachments: [] }
    const { id: taskId } = await backend.invoke('create_task', {
      projectId,
      draft: { title: 'Notas', ...more },
    })
    const read = async () => (await backend.invoke('get_task', { taskId }))!.task
    await expect.poll(async () => (await read()).workflow.state).toBe('error')
    const threadId = (await read()).workflow.threads.implementation[0]!
    if (place === 'settings') await choose('scripted')
    else await backend.invoke('update_ai_session_settings', { threadId, update: { provider: 'scripted' } })
    await backend.invoke('retry_task_step', { taskId })
    await expect.poll(async () => (await read()).status).toBe('humanReview')
    const { implementation, review } = (await read()).workflow.threads
    expect(new Set([...implementation, ...review])).toEqual(new Set([threadId]))
  },
)

test('a sub-agent has its own transcript with what it was asked and changed, and its report is a message', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('delegate')
  const view = await thread.idle()
  const [child] = view.subagents
  const { sessionId: peerSessionId } = child!
  expect(view.turns[1]!.items).toMatchObject([
    { message: { peerSessionId, direction: 'received', segment: { text: 'I found it.' } } },
    { segment: { text: 'It is there.' } },
  ])
  expect(view.turns[1]!.fileChanges!.filesChanged).toBe(1)
  expect(child).toMatchObject({
    title: 'Look around',
    state: { kind: 'idle' },
    anchorTurnId: view.turns[0]!.id,
  })
  expect(child!.transcript!.turns[0]).toMatchObject({
    items: [
      { message: { direction: 'received', segment: { text: 'Find the cart, and note it in CART.md.' } } },
      { call: { displayName: 'Write CART.md' } },
      { segment: { text: 'I found it.' } },
    ],
    fileChanges: { fileList: [{ kind: 'created', additions: 1 }] },
  })
})

test.each([
  ['that asks first', true, 'fullAccess'],
  ['that may do more than itself', false, 'ask'],
])("an agent calls one %s with the person's permission, and gets its report", async (_, askFirst, mode) => {
  const calling = { ...definition.calling, askFirst }
  await backend.invoke('save_agent_definition', { definition: { ...definition, calling } })
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: mode })
  const { threadId } = thread
  await thread.send('use list_agents')
  expect(textOfTurn(await thread.idle())).toContain('"handle":"reviewer"')
  await thread.send('use call_agent {"handle": "reviewer", "message": "say too much"}')
  const { pendingAgentCalls } = await thread.until(view => view.pendingAgentCalls.length > 0)
  const [call] = pendingAgentCalls
  expect(call).toMatchObject({ callee: { handle: 'reviewer' }, message: 'say too much' })
  const decision = { decision: 'allow', message: 'say enough' } as const
  await backend.invoke('respond_agent_call', { threadId, requestId: call!.requestId, ...decision })
  const view = await thread.until(({ turns }) => turns.some(({ author }) => author?.kind === 'agent'))
  const reported = view.turns.findIndex(({ author }) => author?.kind === 'agent')
  expect(textOfTurn(view, reported)).toBe('Reviewer reported back:\n\nenough')
})

test('an agent is woken by its monitors, and can only reach threads of its own project', async () => {
  const open = (cwd: string) => ThreadClient.open(backend, { cwd, permissionMode: 'fullAccess' })
  const [one, two, stranger] = [await open(project), await open(project), await open(folder)]
  await Promise.all([one, two, stranger].map(thread => thread.send('say hello')))
  await Promise.all([one, two, stranger].map(thread => thread.idle()))
  const source = { type: 'threadTurn', threadId: two.threadId, kind: 'finished' }
  await one.send(`use create_monitor ${JSON.stringify({ label: 'the other', source })}`)
  await one.idle()
  expect(await backend.invoke('list_monitors', null)).toMatchObject([
    { label: 'the other', status: 'active' },
  ])
  const message = (thread: ThreadClient) => JSON.stringify({ threadId: thread.threadId, text: 'say heard' })
  await one.send(`use message_thread ${message(stranger)}`)
  expect(textOfTurn(await one.idle())).toContain('no other thread of that id')
  await one.send(`use message_thread ${message(two)}`)
  const woken = await one.until(({ turns }) => turns.some(({ author }) => author?.kind === 'monitor'))
  expect(woken.turns.find(({ author }) => author?.kind === 'monitor')).toMatchObject({
    author: { wakes: [{ kind: 'fired', payload: { lastAssistantText: 'heard' } }] },
  })
  expect((await two.idle()).turns[2]).toMatchObject({ author: { kind: 'thread', threadId: one.threadId } })
  expect(await backend.invoke('list_monitors', null)).toMatchObject([{ status: 'fired', fires: 1 }])

  const assistant = await ThreadClient.open(backend, { cwd: project, purpose: 'orvo' })
  await assistant.send(`use message_thread ${message(two)}`)
  // It waits for the person, because the assistant must ask for what that thread's agent may do.
  const { queuedPrompts } = await two.until(view => view.queuedPrompts.length === 1)
  const { threadId } = assistant
  expect(queuedPrompts).toMatchObject([{ author: { kind: 'orvo', threadId, onBehalfOfUser: true } }])
})

const wakesIn = (view: AiSessionView) =>
  view.turns.flatMap(({ author }) => (author?.kind === 'monitor' ? (author.wakes ?? []) : []))
async function watch(thread: ThreadClient, label: string, source: object): Promise<string> {
  await thread.send(`use create_monitor ${JSON.stringify({ label, source })}`)
  return textOfTurn(await thread.idle())
}
/** The wake-ups of a thread by monitor name. */
async function wakesOf(thread: ThreadClient, count: number): Promise<object> {
  const wakes = wakesIn(await thread.until(view => wakesIn(view).length === count))
  return Object.fromEntries(wakes.map(({ kind, label, payload }) => [label, { kind, ...payload }]))
}

test("an agent is woken by a script's output and by its end", async () => {
  const lines = `echo ${'a'.repeat(40)}b\nprintf '|\\033[1GListening on 4321\\n'\nsleep 0.4\nexit 3\n`
  writeFileSync(join(project, 'server.sh'), lines)
  writeFileSync(join(project, 'package.json'), JSON.stringify({ scripts: { server: 'sh server.sh' } }))
  const [{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
  await backend.invoke('scan_project', { projectId })
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  expect(await watch(thread, 'other', { type: 'process', paneKey: 'serve' })).toContain('but: server')
  await watch(thread, 'endless', { type: 'output', paneKey: 'server', pattern: '(a+)+$' })
  await watch(thread, 'ready', { type: 'output', paneKey: 'server', pattern: '^listening on \\d+' })
  await watch(thread, 'end', { type: 'process', paneKey: 'server' })

  const binding = { kind: 'script', scriptId: `${projectId}:node::server` } as const
  await backend.invoke('ensure_terminal_pane', { request: { paneId: 'p', binding } })
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  expect(await wakesOf(thread, 3)).toMatchObject({
    end: { kind: 'fired', exitCode: 3 },
    endless: { kind: 'failed' },
    ready: { kind: 'fired', line: 'Listening on 4321' },
  })
})

test('an agent is woken by a task, an automation and a message to another thread', async () => {
  const [{ id: projectId }] = (await backend.invoke('add_project', { path: project })).projects as [Project]
  const draft = {
    title: 'Sell pears',
    body: '',
    status: 'backlog',
    size: 'm',
    parentId: null,
    attachments: [],
  }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const automation = { ...newAutomation(projectId), name: 'Deploy', enabled: true }
  await backend.invoke('add_automation', { automation })
  const open = () => ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const [thread, other] = [await open(), await open()]
  await other.send('say hello')
  await other.idle()

  await watch(thread, 'task', { type: 'task', taskId: 1, to: 'todo' })
  await watch(thread, 'run', { type: 'automation', automationId: 'deploy' })
  await watch(thread, 'message', { type: 'threadMessage', threadId: other.threadId })
  const place = { beforeTaskId: null, afterTaskId: null }
  await backend.invoke('move_task', { taskId, status: 'todo', ...place })
  const triggerNodeId = automation.graph.nodes[0]!.id
  await backend.invoke('fire_automation_trigger', { automationId: automation.id, triggerNodeId, focus: null })
  await other.send('say more')
  expect(await wakesOf(thread, 3)).toMatchObject({
    task: { number: 1, from: 'Backlog', to: 'Todo' },
    run: { automationId: automation.id, status: expect.stringMatching(/succeeded|failed/) },
    message: { from: { kind: 'user' }, text: 'say more' },
  })
})

test("the person sees and can stop an agent's background work", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  await thread.send('team')
  const { subagents } = await thread.until(view => view.subagents.length === 2)
  await backend.invoke('stop_ai_subagent_thread', { threadId, subagentSessionId: subagents[0]!.sessionId })
  const states = (view: AiSessionView) => view.subagents.map(({ state }) => state?.kind)
  const one = await thread.until(view => states(view).includes('idle'))
  expect([one.status, states(one)]).toEqual(['streaming', ['idle', 'running']])
  await backend.invoke('stop_ai_session_thread', { threadId })
  expect(states(await thread.idle())).toEqual(['idle', 'idle'])
  if (process.platform !== 'linux') return

  await thread.send('serve')
  const { backgroundTasks } = await thread.until(view => !!view.backgroundTasks[0]?.outputTail)
  const taskId = backgroundTasks[0]!.id
  const { text } = await backend.invoke('get_ai_background_task_output', { threadId, taskId })
  expect(text).toContain('localhost:4321')
  await backend.invoke('stop_ai_background_task', { threadId, taskId })
  await thread.until(view => view.backgroundTasks[0]?.state === 'stopped')
  await expect(backend.invoke('stop_ai_background_task', { threadId, taskId })).rejects.toThrow(
    'ended already',
  )
})

test.runIf(process.platform === 'linux')(
  "a background command's end is told as far as it is known",
  async () => {
    const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
    const last = ({ backgroundTasks }: AiSessionView) => backgroundTasks.at(-1)
    async function endOf(prompt: string, end: (pid: number) => void) {
      await thread.send(prompt)
      const { id } = last(await thread.until(view => last(view)?.state === 'running'))!
      end(Number(id.split('-')[1]))
      return last(await thread.until(view => last(view)?.state !== 'running'))
    }
    const mayEnd = join(project, 'may-end')
    const wait = `until [ -e ${quoteWord(mayEnd)} ]; do sleep 0.05; done`
    expect(await endOf(`serve ${wait}; exit 3`, () => writeFileSync(mayEnd, ''))).toMatchObject({
      state: 'unknown',
      endedAtMs: expect.any(Number),
    })
    // The agent tells how this one ended.
    expect(await endOf(`abandon 62.${process.pid}`, pid => process.kill(pid))).toMatchObject({
      state: 'failed',
    })
    // The agent's report of this end comes in another turn, so the call's own turn has to be found.
    await thread.send(`abandon 63.${process.pid}`)
    const { id } = last(await thread.until(view => last(view)?.state === 'running'))!
    await thread.idle()
    await thread.send('say hello')
    await thread.idle()
    process.kill(Number(id.split('-')[1]))
    const callOf = ({ turns }: AiSessionView) =>
      turns
        .flatMap(({ items }) => items)
        .flatMap(item => (item.kind === 'tool' ? item.call : []))
        .at(-1)
    await thread.until(view => callOf(view)?.success === false)
  },
)

test.runIf(process.platform === 'linux')(
  'a command that outlives its turn is listed, and ends if the turn is stopped',
  async () => {
    const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
    const { threadId } = thread
    // These durations are unlike those of other tests that run meanwhile.
    const [left, stopped] = [`60.${process.pid}`, `61.${process.pid}`]
    const isRunning = (seconds: string) => spawnSync('pgrep', ['-fx', `sleep ${seconds}`]).status === 0
    await thread.send(`abandon ${left}`)
    const { backgroundTasks } = await thread.until(view => view.backgroundTasks.length > 0)
    expect(backgroundTasks).toMatchObject([
      { command: `sleep ${left}`, state: 'running', toolCallId: `sleep ${left}` },
    ])

    await thread.send(`abandon ${stopped} stopped`)
    await expect.poll(() => isRunning(stopped)).toBe(true)
    await backend.invoke('stop_ai_session_thread', { threadId })
    await thread.idle()
    expect([isRunning(left), isRunning(stopped)]).toEqual([true, false])
  },
)

test("an agent that must ask for permission can't bypass that through another agent", async () => {
  const open = (permissionMode: string) => ThreadClient.open(backend, { cwd: project, permissionMode })
  const [careful, free, asking] = [await open('ask'), await open('fullAccess'), await open('ask')]
  await asking.send('edit a.md hello')
  const { pendingPermissions } = await asking.until(view => view.pendingPermissions.length > 0)
  const { requestId } = pendingPermissions[0]!
  const answer = JSON.stringify({ threadId: asking.threadId, requestId, optionId: 'yes' })
  await careful.send(`use respond_thread_permission ${answer}`)
  expect(textOfTurn(await careful.idle())).toContain('Only the person can allow this')
  await free.send(`use respond_thread_permission ${answer}`)
  await free.idle()
  await asking.idle()
  expect(readFileSync(join(project, 'a.md'), 'utf8')).toBe('hello\n')

  // An agent can't get around this by a message, which the person has to send first, nor by editing one of the person's.
  const { threadId } = free
  await careful.send(`use message_thread ${JSON.stringify({ threadId, text: 'edit b.md hello' })}`)
  expect(textOfTurn(await careful.idle())).toContain('"delivered":"held"')
  const { queuedPrompts } = await free.until(view => view.queuedPrompts.length === 1)
  const item = { threadId, itemId: queuedPrompts[0]!.id, action: 'edit', text: 'edit c.md hello' }
  await asking.send(`use edit_thread_queue ${JSON.stringify(item)}`)
  expect(textOfTurn(await asking.idle())).toContain('Only the person can change')
  const listPending = async () =>
    (await backend.invoke('list_ai_thread_summaries', null)).find(one => one.threadId === threadId)?.pending
  await expect.poll(listPending).toMatchObject([{ title: 'Not sent' }])
  const action = { kind: 'resend', id: item.itemId } as const
  await backend.invoke('mutate_ai_session_queue', { threadId, action })
  await free.until(({ queuedPrompts: left, status }) => !left.length && status === 'ready')
  expect(readFileSync(join(project, 'b.md'), 'utf8')).toBe('hello\n')

  // Nor can it use what the person has allowed the other agent for good.
  await asking.send('edit a.md again')
  await asking.answer('always')
  await asking.idle()
  const message = { threadId: asking.threadId, text: 'edit a.md for another agent' }
  await careful.send(`use message_thread ${JSON.stringify(message)}`)
  expect(textOfTurn(await careful.idle())).toContain('"delivered":"held"')
})

test("an agent that must ask deletes artifacts and their data only with the person's permission", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'ask' })
  const use = (tool: string, args: object) => thread.send(`use ${tool} ${JSON.stringify(args)}`)
  await use('artifact_create', { title: 'List', files: [{ path: 'index.html', content: '' }] })
  await thread.idle()
  const [artifact] = await backend.invoke('list_library_artifacts', { scope: { kind: 'all' } })
  const { id } = artifact!
  await use('artifact_data', { id, action: 'set', collection: 'todos', data: {} })
  await thread.idle()
  const clearing = { id, action: 'batch', ops: [{ op: 'clear', collection: 'todos' }] }
  for (const [tool, args] of [
    ['artifact_data', clearing],
    ['artifact_delete', { id }],
  ] as const) {
    await use(tool, args)
    await thread.answer('reject')
    expect(textOfTurn(await thread.idle())).toContain('did not allow')
  }
  expect(await backend.invoke('artifact_data_collections', { id })).toMatchObject([{ count: 1 }])
})
