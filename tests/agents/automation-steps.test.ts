import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { AutomationDebugRun } from '@shared/automations/records.ts'
import { backend, folder, project } from '../support/agent-project.ts'
import { ThreadClient } from '../support/thread-client.ts'

// Automations that work as people build them: in a repository with a remote, in which the person has a half-written file.

let projectId: string
const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-C', cwd, ...args], { encoding: 'utf8' }).trim()
beforeEach(async () => {
  git(folder, 'init', '--quiet', '--bare', '--initial-branch=main', 'origin.git')
  git(project, 'init', '--quiet', '--initial-branch=main')
  git(project, 'config', 'user.name', 'Ada')
  git(project, 'config', 'user.email', 'ada@example.com')
  git(project, 'commit', '--quiet', '--allow-empty', '--message=Begin')
  git(project, 'remote', 'add', 'origin', join(folder, 'origin.git'))
  git(project, 'push', '--quiet', '--set-upstream', 'origin', 'main')
  writeFileSync(join(project, 'draft.txt'), 'Half a thou')
  const { projects } = await backend.invoke('add_project', { path: project })
  projectId = projects[0]!.id
  await backend.invoke('notify_automation_frontend_ready', null)
})
const published = (branch = 'main') => git(folder, '-C', 'origin.git', 'ls-tree', '-r', '--name-only', branch)

type Step = readonly [type: AutomationNodeType, data?: object]
/** Starts an automation whose steps follow each other. Returns the id of its run. */
async function start(...steps: Step[]): Promise<string> {
  const nodes = [['manualTrigger'] as Step, ...steps].map(([type, data], at) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, `n${at}`)
    return { ...node, data: { ...node.data, ...data } }
  })
  const edges = steps.map((_, at) => {
    return { id: `e${at}`, source: `n${at}`, target: `n${at + 1}`, sourceHandle: null }
  })
  const graph = { nodes, edges, viewport: null }
  const automation = { id: 'a', projectId, name: 'Nightly', enabled: true, graph, updatedAt: '' }
  await backend.invoke('add_automation', { automation })
  await backend.invoke('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'n0', focus: null })
  const [run] = await backend.invoke('list_automation_debug_runs', { automationId: 'a', limit: 1 })
  return run!.executionId
}
const read = async (executionId: string) =>
  (await backend.invoke('get_automation_debug_run', { executionId })) as AutomationDebugRun
async function ended(executionId: string): Promise<AutomationDebugRun> {
  await expect.poll(async () => (await read(executionId)).status, { timeout: 20_000 }).not.toBe('running')
  return await read(executionId)
}
/** Resolves when the agent of a step asks for something. */
async function asked(executionId: string, at = 0): Promise<ThreadClient> {
  const find = async () =>
    (await read(executionId)).steps[at]?.output?.value as { session?: { threadId: string } }
  await expect.poll(async () => (await find())?.session).toBeTruthy()
  const { threadId } = (await find()).session!
  const thread = await ThreadClient.open(backend, { cwd: project, threadId })
  await thread.until(view => view.pendingPermissions.length > 0)
  return thread
}

const agent = { agentId: 'scripted', prompt: 'edit notes.md' }
const publish: Step[] = [
  ['gitOperationAction', { message: 'Notes' }],
  ['gitOperationAction', { operation: 'push' }],
]
test.each<[string, Step[]]>([
  ['Run AI prompt', [['runAiPromptAction', { ...agent, waitForCompletion: true }]]],
  [
    'Wait for AI session',
    [
      ['runAiPromptAction', { ...agent, sessionVariable: 's' }],
      ['waitForAiSessionAction', { sessionVariable: 's' }],
    ],
  ],
  [
    'Continue AI thread',
    [
      ['runAiPromptAction', { ...agent, prompt: 'say hello', sessionVariable: 's', waitForCompletion: true }],
      ['continueAiThreadAction', { sessionVariable: 's', prompt: agent.prompt }],
    ],
  ],
])('“%s” waits for the person’s answer before anything is published', async (_, steps) => {
  const run = await start(...steps, ...publish)
  const thread = await asked(run, steps.length - 1)
  expect([(await read(run)).status, published()]).toEqual(['running', ''])
  await thread.answer()
  expect(await ended(run)).toMatchObject({ status: 'succeeded' })
  expect(published()).toBe('draft.txt\nnotes.md')
})
