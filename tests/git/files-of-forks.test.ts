import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AppData } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { backend, folder, project } from '../support/agent-project.ts'
import { ThreadClient } from '../support/thread-client.ts'

const git = (...args: string[]) => execFileSync('git', ['-C', project, ...args], { encoding: 'utf8' }).trim()

/** A project on the branch of a stranger's pull request, as `gh pr checkout` leaves it. */
async function receivePull(): Promise<AppData['projects'][0]> {
  git('init', '--quiet', '--initial-branch=main')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@example.com')
  git('commit', '--quiet', '--allow-empty', '--message=Own')
  // Git's logs don't say where this commit was made, as if it had been fetched.
  git('branch', 'fix', git('commit-tree', '-p', 'main', '-m', 'Theirs', 'main^{tree}'))
  git('config', 'branch.fix.remote', 'https://example.com/mallory/shop.git')
  git('config', 'branch.fix.merge', 'refs/heads/fix')
  git('switch', '--quiet', 'fix')
  git('config', 'core.hooksPath', 'hooks')
  mkdirSync(join(project, 'hooks'))
  writeFileSync(join(project, 'hooks', 'pre-commit'), '#!/bin/sh\ntouch "$PWD/../ran"\n')
  chmodSync(join(project, 'hooks', 'pre-commit'), 0o755)
  writeFileSync(join(project, 'Makefile'), 'run:\n\ttouch ../ran\n')
  const { projects } = await backend.invoke('add_project', { path: project })
  const scanned = (await backend.invoke('scan_project', { projectId: projects[0]!.id })) as AppData
  return scanned.projects[0]!
}
const startPane = async (binding: PaneBinding) => {
  await backend.invoke('ensure_terminal_pane', { request: { paneId: 'p', binding } })
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
}

test.each<[string, (pulled: AppData['projects'][0]) => Promise<unknown>]>([
  [
    'an agent',
    async () => {
      const agent = {
        id: 'any',
        name: 'Any',
        command: 'sh',
        args: ['-c', 'touch ../ran'],
        env: {},
        icon: null,
      }
      await backend.invoke('save_settings', {
        settings: { customAgents: [agent] } as Partial<AppSettings> as AppSettings,
      })
      const thread = await ThreadClient.open(backend, { cwd: project, agentId: agent.id })
      await thread.send('Hello')
    },
  ],
  ['a script', ({ scriptGroups: [group] }) => startPane({ kind: 'script', scriptId: group!.scripts[0]!.id })],
  [
    'a terminal',
    () => startPane({ kind: 'customScript', name: 'Own', command: 'touch ../ran', cwd: project }),
  ],
  [
    'an automation',
    async ({ id: projectId }) => {
      const run = createAutomationNode('runShellCommandAction', { x: 0, y: 0 }, 'run')
      const nodes = [createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'start'), run]
      Object.assign(run.data, { command: 'touch ../ran' })
      const edges = [{ id: 'e', source: 'start', target: 'run', sourceHandle: null }]
      const graph = { nodes, edges, viewport: null }
      const automation = { id: 'a', projectId, name: 'Nightly', enabled: true, graph, updatedAt: '' }
      await backend.invoke('notify_automation_frontend_ready', null)
      await backend.invoke('add_automation', { automation })
      await backend.invoke('fire_automation_trigger', {
        automationId: 'a',
        triggerNodeId: 'start',
        focus: null,
      })
    },
  ],
  [
    "a commit's hook",
    () =>
      backend.invoke('commit_git_changes', {
        cwd: project,
        message: 'Mine',
        noVerify: false,
        autoStageAll: true,
      }),
  ],
])("%s doesn't run files of a stranger's pull request before the person trusts it", async (_, start) => {
  const pulled = await receivePull()
  const ran = join(folder, 'ran')
  for (const isTrusted of [false, true]) {
    const started = start(pulled).catch(() => {})
    const list = () => backend.invoke('list_trust_questions', null)
    await expect.poll(list).toMatchObject([{ fork: 'the branch fix from mallory/shop' }])
    expect(existsSync(ran)).toBe(false)
    const [question] = await list()
    await backend.invoke('answer_trust_question', { id: question!.id, isTrusted })
    await started
  }
  await expect.poll(() => existsSync(ran)).toBe(true)
  expect(await backend.invoke('list_trust_questions', null)).toEqual([])
})

test.each([
  ['unpacked', null],
  ['cloned', 'main'],
])(
  'nothing of a project that was %s runs before the person trusts it, and one yes is enough',
  async (kind, branch) => {
    backend.trustsProjects = false
    writeFileSync(join(project, 'notes.txt'), 'one\n')
    let path = project
    if (kind === 'cloned') {
      git('init', '--quiet', '--initial-branch=main')
      git('add', '--all')
      git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message=First')
      path = await backend.invoke('clone_git_repository', { url: project, parentDir: join(folder, 'code') })
    }
    // Git already runs in a repository that Orvo has cloned, though the person hasn't answered yet for its files.
    const snapshot = await backend.invoke('get_git_repo_snapshot', { cwd: path, limit: 1 })
    expect(snapshot?.summary.branch ?? null).toBe(branch)
    await backend.invoke('add_project', { path })
    const run = (name: string) =>
      startPane({ kind: 'customScript', name, command: `touch ${name}`, cwd: path })
    const list = () => backend.invoke('list_trust_questions', null)
    const started = run('first')
    await expect.poll(list).toMatchObject([{ fork: null, name: 'project', others: [] }])
    expect(existsSync(join(path, 'first'))).toBe(false)
    const [question] = await list()
    await backend.invoke('answer_trust_question', { id: question!.id, isTrusted: true })
    await started
    await expect.poll(() => existsSync(join(path, 'first'))).toBe(true)
    await run('second')
    await expect.poll(() => existsSync(join(path, 'second'))).toBe(true)
  },
)

test('a terminal asks only when it is to start, and knows its commands however long the person thinks', async () => {
  await receivePull()
  const binding = {
    kind: 'shell',
    scope: 'project',
    projectId: 'p',
    label: 'Shell',
    groupId: null,
    cwd: project,
  } as const
  const attach = () =>
    backend.invoke('terminal_attach', { paneId: 'p', viewId: 'p:1', binding, cols: 80, rows: 24 })
  const list = () => backend.invoke('list_trust_questions', null)
  async function answer(isTrusted: boolean): Promise<void> {
    await expect.poll(list).toHaveLength(1)
    // A shell has to read its key within half a minute, so none is written before the person has answered.
    expect(existsSync(join(folder, 'data', 'shell', 'keys'))).toBe(false)
    const [question] = await list()
    await backend.invoke('answer_trust_question', { id: question!.id, isTrusted })
  }
  const refused = attach()
  await answer(false)
  await refused
  expect((await attach()).state.health.lastError).toContain("you don't trust the branch fix")
  expect(await list()).toEqual([])

  const started = backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  await answer(true)
  await started
  expect((await attach()).sessionId).not.toBeNull()
  expect(existsSync(join(folder, 'data', 'shell', 'keys'))).toBe(true)
})

test('an agent that only writes a commit message works without the files, and without a question', async () => {
  await receivePull()
  const place = { cwd: project, threadId: 'message', purpose: 'ephemeral' } as const
  const { id } = await backend.invoke('create_ai_session', {
    spec: { agentId: 'scripted', label: 'Message', ...place },
  })
  await backend.invoke('init_ai_session', { sessionId: id })
  expect(await backend.invoke('list_trust_questions', null)).toEqual([])
})

test('a pull request is checked out without a question, unless a program runs where it would take up the files', async () => {
  await receivePull()
  git('switch', '--quiet', 'main')
  const checkOut = (name: string) =>
    backend.invoke('checkout_git_reference', { cwd: project, name, kind: 'local', limit: 1 })
  const branch = () => git('branch', '--show-current')
  await checkOut('fix')
  await checkOut('main')

  await startPane({ kind: 'customScript', name: 'Server', command: 'sleep 1000', cwd: project })
  for (const isTrusted of [false, true]) {
    const done = checkOut('fix').catch(String)
    const list = () => backend.invoke('list_trust_questions', null)
    await expect.poll(list).toHaveLength(1)
    const [question] = await list()
    await backend.invoke('answer_trust_question', { id: question!.id, isTrusted })
    await done
    expect(branch()).toBe(isTrusted ? 'fix' : 'main')
  }
})
