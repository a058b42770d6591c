import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { COMMAND_RIGHTS } from '@shared/remote-control/command-rights.ts'
import type { RemoteControlPermission } from '@shared/remote-control/permissions.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { Client } from '../clients.ts'
import { trustRepository } from '../git/trust.ts'
import { type Handlers, type Invoke, openBackend, type RunningBackend } from '../service.ts'
import { createSettingsService } from '../settings/settings-service.ts'
import { createTasksService } from '../tasks/tasks-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { createProjectService } from '../workspace/projects.ts'
import { DeviceGate } from './device-gate.ts'
import type { FindThread } from './judge-ai.ts'

const phone = { device: 'phone' }
let folder: string
let backend: RunningBackend
let gate: DeviceGate
let settings: Required<Handlers>
let answers: Record<string, unknown>

function allow(...keys: RemoteControlPermission[]): void {
  const remoteControlPermissions = Object.fromEntries(keys.map(key => [key, true]))
  const stored = { remoteControlPermissions, remoteControlBaseDirectory: join(folder, 'open') }
  backend.database.documents.put('settings', 'app', { ...stored, mcpServers: [{ env: { KEY: 'secret' } }] })
}
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'gate-')))
  for (const name of ['data', 'app', 'open/new', 'private'])
    mkdirSync(join(folder, name), { recursive: true })
  symlinkSync(join(folder, 'private'), join(folder, 'open', 'way-out'))
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  backend = openBackend(() => {})
  backend.database.documents.put('project', 'p', {
    id: 'p',
    path: join(folder, 'app'),
    scriptGroups: [],
    order: 1,
  })
  backend.database.documents.put('project', 'shop', {
    id: 'shop',
    path: '/shop',
    scriptGroups: [],
    order: 2,
  })
  answers = {}
  gate = new DeviceGate(
    backend,
    (async (name, payload) => {
      if (name === 'check_paths_exist') return (payload as { cwd: string }).cwd === GONE ? [] : ['.']
      return answers[name] ?? null
    }) as Invoke,
    findThread,
  )
  settings = createSettingsService(backend).handlers as Required<Handlers>
  onTestFinished(() => {
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
})

const at = (name: string) => join(folder, name)
const script = { kind: 'script', scriptId: 's' }
const command = { kind: 'customScript', command: 'rm -r .', cwd: '' }
const states = [
  { paneId: 'script', key: 'script:s' },
  { paneId: 'shell', key: 'shell:project:p' },
]
const options = [
  { id: 'yes', kind: 'allow_once' },
  { id: 'no', kind: 'reject_once' },
]
const pending = {
  threadId: 't',
  backendSessionId: 'run',
  pendingQuestions: [{ requestId: 'question' }],
  pendingPermissions: [{ requestId: 'plan', options }],
}
const GONE = '/gone'
const asking = {
  cwd: '/shop',
  projectRootPath: '/shop',
  target: 'local',
  permissionMode: null,
  configOptions: [],
  agent: null,
}
const threads: Record<string, object> = {
  t: asking,
  'always allow': { ...asking, details: { allowedForGood: true } },
  'an agent allowed': { ...asking, details: { allowedAgents: ['a'] } },
  edits: { ...asking, permissionMode: 'acceptEdits' },
  free: { ...asking, permissionMode: 'yolo' },
  own: { ...asking, agent: { id: 'a' } },
  'new worktree': { ...asking, target: 'newWorktree' },
  'deleted worktree': { ...asking, target: 'newWorktree', cwd: GONE },
}
const findThread = ((threadId: string) => {
  const { details = {}, ...view } = (threads[threadId] ?? {}) as { details?: object }
  return threads[threadId] ? { details, view } : null
}) as FindThread

type Row = [
  title: string,
  name: string,
  payload: unknown,
  granted: RemoteControlPermission[],
  isAllowed: boolean,
]
test.each<Row>([
  ['reads the projects', 'get_app_state', null, [], true],
  ['types nothing without the right', 'write_terminal_input', { paneId: 'shell' }, ['allowScripts'], false],
  [
    'starts a stored script',
    'ensure_terminal_pane',
    { request: { binding: script } },
    ['allowScripts'],
    true,
  ],
  [
    'starts no other command as a script',
    'ensure_terminal_pane',
    { request: { binding: command } },
    ['allowScripts'],
    false,
  ],
  [
    'starts no shell by looking at it',
    'terminal_attach',
    { paneId: 'shell', binding: null },
    ['allowScripts'],
    false,
  ],
  [
    'starts no pane of another kind among scripts',
    'start_terminal_panes',
    { paneIds: ['script', 'shell'] },
    ['allowScripts'],
    false,
  ],
  [
    'puts no command of its own into a saved layout',
    'upsert_dashboard',
    { root: { kind: 'terminal', binding: command } },
    ['allowProjectManagement', 'allowScripts'],
    false,
  ],
  [
    'saves a layout of what there is',
    'upsert_dashboard',
    { root: { kind: 'terminal', binding: script } },
    ['allowProjectManagement'],
    true,
  ],
  [
    'clones no folder of the computer',
    'clone_git_repository',
    { url: '../private' },
    ['allowGitMutations', 'allowProjectManagement'],
    false,
  ],
  [
    'uploads no file of the computer by its name',
    'upload_forge_attachment',
    { path: '.env' },
    ['allowGitMutations'],
    false,
  ],
  [
    'settles a conflict with one of the two sides',
    'resolve_git_conflict_file',
    { path: 'a', resolution: { kind: 'side', side: 'ours' } },
    ['allowGitMutations'],
    true,
  ],
  [
    'writes no words of its own into a conflict',
    'resolve_git_conflict_file',
    { path: 'a', resolution: { kind: 'manual', content: 'rm -r ~' } },
    ['allowGitMutations', 'allowScripts'],
    false,
  ],
  [
    'clones from elsewhere',
    'clone_git_repository',
    { url: 'git@forge.test:a/b.git' },
    ['allowGitMutations', 'allowProjectManagement'],
    true,
  ],
  [
    'writes no script of its own',
    'upsert_project_script',
    {},
    ['allowProjectManagement', 'allowScripts'],
    false,
  ],
  ['opens nothing on the desktop', 'open_path', { path: '/' }, ['allowTerminals'], false],
  ['pairs no further device', 'unknown_command', null, ['allowTerminals'], false],
  ['a name of every object is no command', 'constructor', null, ['allowTerminals'], false],
  [
    'answers a question',
    'respond_ai_pending_input',
    { sessionId: 'ai:t', requestId: 'question', action: 'accept', answers: { 'Which?': 'This' } },
    ['allowAiSessions'],
    true,
  ],
  [
    'grants an agent nothing',
    'respond_ai_pending_input',
    { sessionId: 'run', requestId: 'other', action: 'accept', answers: {} },
    ['allowAiSessions'],
    false,
  ],
  ...(['yes', 'no'] as const).map((optionId): Row => [
    `answers ${optionId} to a plan`,
    'respond_ai_pending_input',
    { sessionId: 'ai:t', requestId: 'plan', action: 'accept', optionId, answers: {} },
    ['allowAiSessions'],
    optionId === 'no',
  ]),
  [
    'declines what an agent asks',
    'respond_ai_pending_input',
    { sessionId: 'run', requestId: 'other', action: 'decline', answers: {} },
    ['allowAiSessions'],
    true,
  ],
  [
    'lets no agent go on without asking',
    'update_ai_session_settings',
    { update: { permissionMode: 'acceptEdits' } },
    ['allowAiSessions'],
    false,
  ],
  ...Object.keys(threads).map((threadId): Row => [
    `gives work only to an agent that asks: ${threadId}`,
    'send_ai_session_prompt',
    { threadId, request: { prompt: '' } },
    ['allowAiSessions'],
    threadId === 't',
  ]),
  ...(
    [
      ['mutate_ai_session_queue', { action: { kind: 'steer', id: 'q' } }],
      ['correct_queued_ai_prompt', { id: 'q', correction: 'Do this.' }],
      ['start_ai_thread_goal', { objective: 'This' }],
      ['resume_ai_thread_goal', { goalId: 'g' }],
      ['respond_agent_call', { requestId: 'call', decision: 'deny', message: 'Do this.' }],
      ...(['accept', 'decline'] as const).map(
        action =>
          [
            'respond_ai_pending_input',
            { sessionId: 'free', requestId: 'question', action, answers: { 'Which?': 'Do this.' } },
          ] as const,
      ),
      [
        'respond_ai_pending_input',
        { sessionId: 'free', requestId: 'plan', action: 'decline', answers: {}, feedback: 'Do this.' },
      ],
    ] as const
  ).map(([name, payload]): Row => [
    `gives no work to an agent that asks nobody, by ${JSON.stringify(payload)}`,
    name,
    { threadId: 'free', ...payload },
    ['allowAiSessions'],
    false,
  ]),
  [
    'refuses what such an agent asks',
    'respond_agent_call',
    { threadId: 'free', requestId: 'call', decision: 'deny' },
    ['allowAiSessions'],
    true,
  ],
  [
    'makes no thread in which an agent asks nobody',
    'ensure_ai_session_view',
    { spec: { threadId: 'new', permissionMode: 'yolo' } },
    ['allowAiSessions'],
    false,
  ],
  [
    'has the assistant do nothing with the application',
    'ensure_ai_session_view',
    { spec: { threadId: 'new', purpose: 'orvo' } },
    ['allowAiSessions', 'allowAiGrantPermissions'],
    false,
  ],
  ...(
    [
      'ensure_ai_session_view',
      'create_ai_session',
      'run_warmable_ephemeral_ai_request',
      'prewarm_ephemeral_ai_request',
    ] as const
  ).map((name): Row => [
    'lets no agent read the whole home folder',
    name,
    { spec: { threadId: 'new', cwd: '', purpose: 'ephemeral' } },
    ['allowAiSessions'],
    false,
  ]),
  [
    'moves no agent to the home folder',
    'update_ai_session_spec',
    { update: { cwd: '' } },
    ['allowAiSessions'],
    false,
  ],
  ...(['acceptEdits', 'plan'] as const).map((value): Row => [
    `chooses the mode ${value} of an agent`,
    'set_ai_config_option',
    { sessionId: 's', configId: 'mode', value },
    ['allowAiSessions'],
    value === 'plan',
  ]),
  ['chooses a model', 'update_ai_session_spec', { update: { model: 'small' } }, ['allowAiSessions'], true],
  ...(['move_ai_session_thread', 'create_ai_session'] as const).map((name): Row => {
    const place = { threadId: 't', cwd: '/', projectRootPath: '/', target: 'newWorktree' }
    return [
      `makes no worktree, whose hooks run, by ${name}`,
      name,
      { ...place, spec: place },
      ['allowAiSessions'],
      false,
    ]
  }),
  ...(
    [
      ['aiThreadTrigger', {}],
      ['waitForAiSessionAction', {}],
      ['taskStatusTrigger', {}],
      ['runAiPromptAction', { target: 'newWorktree' }],
      ['runAiPromptAction', { agentId: 'agent:builder' }],
    ] as const
  ).map(([type, data]): Row => [
    `does nothing by the step ${type} that it may not do itself`,
    'add_automation',
    { automation: { graph: { nodes: [{ type, data }] } } },
    ['allowAutomationManagement', ...(type === 'runAiPromptAction' ? (['allowAiSessions'] as const) : [])],
    false,
  ]),
  [
    'does so with the right',
    'send_ai_session_prompt',
    { threadId: 'free', request: { prompt: '' } },
    ['allowAiSessions', 'allowAiGrantPermissions'],
    true,
  ],
  [
    'a right without what it requires counts for nothing',
    'withdraw_task_approval',
    {},
    ['allowTaskWrite'],
    false,
  ],
  ['and with it does', 'withdraw_task_approval', {}, ['allowTaskWrite', 'allowTaskRead'], true],
])('a device %s', async (_, name, payload, granted, isAllowed) => {
  allow(...granted)
  answers = {
    list_terminal_pane_states: states,
    list_ai_session_views: [pending, { ...pending, threadId: 'free', backendSessionId: 'free run' }],
    get_ai_session_config_options_by_session_id: [{ id: 'mode', category: 'mode', selectOptions: null }],
  }
  const answer = await gate.require(name, payload).then(
    () => 'allowed',
    error => (error as Error).message,
  )
  expect(answer).toMatch(
    isAllowed ? /^allowed$/ : /^(Needs .*desktop|Unknown command.*|.*computer itself.*)\.?$/,
  )
})

test('a device without permissions can only read', async () => {
  const changing = Object.entries(COMMAND_RIGHTS).filter(
    ([, right]) => right !== 'read' && right !== 'payload',
  )
  expect(changing.length).toBeGreaterThan(100)
  for (const [name] of changing) {
    const answer = await gate.require(name, {}).then(
      () => 'allowed',
      error => (error as Error).message,
    )
    expect(`${name}: ${answer}`).toMatch(/Needs|both disabled|on the computer itself/)
  }
})

test('a device can only access projects, their worktrees and the folder opened for browsing', async () => {
  allow('allowProjectManagement')
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: at('app'),
      stdio: 'ignore',
    })
  git('init')
  trustRepository(at('app'))
  git('commit', '--allow-empty', '-m', 'first')
  git('worktree', 'add', at('tree'))
  const look = (cwd: string, path = 'a') => gate.require('get_git_worktree_file_diff', { cwd, path })
  for (const open of ['app', 'tree', 'open/new']) await expect(look(at(open))).resolves.toBeUndefined()
  for (const shut of ['private', 'open/way-out', 'data', 'app/../private'])
    await expect(look(at(shut))).rejects.toThrow('not open')
  await expect(look(at('app'), '../private/a')).rejects.toThrow('not open')
  allow('allowProjectManagement', 'allowTaskRead', 'allowTaskWrite')
  const workIn = (folder: string) => gate.require('set_task_env', { taskId: 't', envId: `wt:${folder}` })
  for (const open of ['tree', 'gone']) await expect(workIn(at(open))).resolves.toBeUndefined()
  await expect(workIn(at('private'))).rejects.toThrow('not open')
  // The person has chosen this folder for new worktrees, and only for them.
  allow('allowProjectManagement', 'allowGitMutations')
  const { documents } = backend.database
  const stored = documents.get<object>('settings', 'app')
  documents.put('settings', 'app', { ...stored, gitWorktreeParentDirectory: at('private') })
  const make = (parentDir: string) => gate.require('create_git_worktree', { cwd: at('app'), parentDir })
  await expect(make(at('private'))).resolves.toBeUndefined()
  await expect(make(at('data'))).rejects.toThrow('not open')
  const clone = { url: 'git@forge.test:a/b.git', parentDir: at('private') }
  await expect(gate.require('clone_git_repository', clone)).rejects.toThrow('not open')
  const add = (path: string) => gate.require('add_project', { path: at(path) })
  await expect(add('open/new')).resolves.toBeUndefined()
  for (const shut of ['private', 'open/way-out']) await expect(add(shut)).rejects.toThrow('not open')
  await expect(gate.require('discover_project_candidates', {})).rejects.toThrow('outside')
  allow('allowAiSessions')
  const talk = (threadId: string, cwd: string, target = 'local') =>
    gate.require('ensure_ai_session_view', { spec: { threadId, cwd: at(cwd), target } })
  await expect(talk('new', 'app')).resolves.toBeUndefined()
  await expect(talk('new', 'private')).rejects.toThrow('not open')
  await expect(talk('new', 'app', 'newWorktree')).rejects.toThrow('Needs Mutate git state')
  await expect(talk('t', 'private')).resolves.toBeUndefined()
})

test('a device can browse a folder that the person has written with "~"', async () => {
  allow('allowProjectManagement')
  vi.stubEnv(process.platform === 'win32' ? 'USERPROFILE' : 'HOME', folder)
  const { documents } = backend.database
  const stored = documents.get<object>('settings', 'app')
  documents.put('settings', 'app', { ...stored, remoteControlBaseDirectory: '~/private' })
  // Earlier versions didn't understand "~", and stored that no folder is open.
  documents.put('remote-control', 'browsing', { given: '~/private', real: '' })
  const { remoteControlBaseDirectory: opened } = (await settings.get_settings(null, phone)) as {
    remoteControlBaseDirectory: string
  }
  const search = (root: string) => gate.require('discover_project_candidates', { roots: [root] })
  await expect(search(opened)).resolves.toBeUndefined()
  await expect(search(at('open'))).rejects.toThrow('outside')
})

test('a device cannot leave its folder by a branch in which a project is a link', async () => {
  const repository = at('open/shop')
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: repository,
      stdio: 'ignore',
    })
  const write = (name: string) => {
    mkdirSync(join(repository, name), { recursive: true })
    writeFileSync(join(repository, name, 'a'), '')
  }
  for (const name of ['web', 'docs', 'later']) write(name)
  git('init', '-b', 'main')
  trustRepository(repository)
  git('add', '.')
  git('commit', '-m', 'folders')
  git('checkout', '-b', 'links')
  for (const name of ['web', 'docs', 'later']) {
    rmSync(join(repository, name), { recursive: true })
    symlinkSync(at('private'), join(repository, name))
  }
  git('add', '.')
  git('commit', '-m', 'links')
  git('checkout', 'main')

  allow('allowProjectManagement', 'allowGitMutations', 'allowAiSessions')
  const projects = createProjectService(backend, {
    onFolderChosen() {},
    onMoved: async () => {},
    readOrigin: async () => null,
  })
  onTestFinished(() => projects.close!())
  const add = async (name: string, from?: Client) => {
    const path = join(repository, name)
    await projects.handlers.add_project!({ path }, from)
    return listProjects(backend.database.documents).find(project => project.path === path)!
  }
  const [devices, persons] = [await add('web', phone), await add('docs')]
  threads.inProject = { ...asking, cwd: devices.path, projectRootPath: devices.path }
  onTestFinished(() => {
    delete threads.inProject
  })
  const reach = ({ id: projectId, path: cwd }: Project) =>
    Promise.all(
      Object.entries({
        search_project_files: { cwd, query: 'id_rsa', limit: 1 },
        clone_git_repository: { url: 'git@forge.test:a/b.git', parentDir: cwd },
        init_git_repository: { projectId },
        ensure_ai_session_view: { spec: { threadId: 'new', cwd, target: 'local' } },
        send_ai_session_prompt: { threadId: 'inProject', request: { prompt: 'Read id_rsa' } },
      }).map(([name, payload]) =>
        gate.require(name, payload).then(
          () => 'allowed',
          () => 'refused',
        ),
      ),
    )
  for (const project of [devices, persons])
    expect(new Set(await reach(project))).toEqual(new Set(['allowed']))
  await expect(gate.require('add_project', { path: join(repository, 'later') })).resolves.toBeUndefined()
  git('checkout', 'links')
  for (const project of [devices, persons])
    expect(new Set(await reach(project))).toEqual(new Set(['refused']))
  // The branch was checked out after the command was allowed, and before the project was added.
  await expect(add('later', phone)).rejects.toThrow('outside')
})

const lfs = '#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { exit 2; }\ngit lfs pre-push "$@"\n'
test.each([
  ['no hooks', {}, '.git/hooks', true],
  ["git's samples", { 'pre-commit.sample': 'exit 1' }, '.git/hooks', true],
  ['the hooks of Git LFS', { 'pre-push': lfs }, '.git/hooks', true],
  ['a hook', { 'pre-push': `${lfs}npm test\n` }, '.git/hooks', false],
  ['hooks among the files of the project', {}, '.husky', false],
  ['a link to a folder of the project', {}, '.git/linked', false],
  ['a link to a file of the project', {}, '.git/links', false],
])(
  'a device that may only change git commits only where git runs harmless hooks: %s',
  async (_, files, hooks, isAllowed) => {
    const cwd = at('app')
    execFileSync('git', ['init', '--quiet', cwd])
    trustRepository(cwd)
    execFileSync('git', ['-C', cwd, 'config', 'core.hooksPath', hooks])
    // A branch may bring the files to which these lead.
    symlinkSync('../tools', join(cwd, '.git', 'linked'))
    mkdirSync(join(cwd, '.git', 'links'))
    symlinkSync('../../tools/pre-push', join(cwd, '.git', 'links', 'pre-push'))
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(join(cwd, hooks), { recursive: true })
      writeFileSync(join(cwd, hooks, name), text, { mode: 0o755 })
    }
    const commit = () =>
      gate.require('commit_git_changes', { cwd, message: 'a' }).then(() => 'allowed', String)
    allow('allowGitMutations')
    expect(await commit()).toMatch(isAllowed ? /^allowed$/ : /Enable "Run project scripts"/)
    allow('allowGitMutations', 'allowScripts')
    expect(await commit()).toBe('allowed')
  },
)

test('a device can save the picture that it has uploaded to the library', async () => {
  allow('allowLibraryManagement')
  mkdirSync(join(backend.folder, 'library'))
  const path = join(backend.folder, 'library', 'a.png')
  writeFileSync(path, '')
  await expect(gate.require('save_library_screenshot', { draft: { path } })).resolves.toBeUndefined()
})

test('a device can move tasks only where that starts no agent', async () => {
  const tasks = createTasksService(backend, {
    offerTools() {},
    onWaiting: () => () => {},
    onTakenUp() {},
  } as unknown as AgentWork)
  onTestFinished(() => tasks.close!())
  const ask = (async (name, payload) => await tasks.handlers[name]!(payload as never)) as Invoke
  gate = new DeviceGate(backend, ask, findThread)
  allow('allowTaskRead', 'allowTaskWrite')
  const draft = { title: 'a', body: '', status: null, size: null, parentId: null, attachments: [] }
  const { id: taskId } = await ask('create_task', { projectId: 'p', draft })
  const move = (status: string) => gate.require('move_task', { taskId, status })
  await expect(move('backlog')).resolves.toBeUndefined()
  await expect(move('implementing')).rejects.toThrow('Needs Run task workflows, Use AI sessions')
  await expect(gate.require('create_task', { projectId: 'p', draft })).resolves.toBeUndefined()
  const begun = { ...draft, status: 'implementing' }
  await expect(gate.require('create_task', { projectId: 'p', draft: begun })).rejects.toThrow('Needs')
})

test('a device that manages automations cannot add commands to them', async () => {
  const graphOf = (...data: object[]) => ({
    nodes: data.map(one => ({ type: 'step', data: one })),
    edges: [],
  })
  const [old, wait] = [{ command: 'npm test' }, { seconds: 1 }]
  const automation = { id: 'a', graph: graphOf(old), order: 1 }
  backend.database.documents.put('automation', 'a', automation)
  const update = (...data: object[]) =>
    gate.require('update_automation_graph', { automationId: 'a', graph: graphOf(...data) })
  allow('allowAutomationManagement')
  await expect(update(old, wait)).resolves.toBeUndefined()
  await expect(update({ command: 'rm -r .' })).rejects.toThrow('Needs Run terminals')
  await expect(update({ customScript: { command: 'rm -r .' } })).rejects.toThrow('Needs Run terminals')
  await expect(update({ steps: [{ command: 'rm -r .' }] })).rejects.toThrow('Needs Run terminals')
  await expect(update({ body: 'an env of {{ name }}' })).resolves.toBeUndefined()
  await expect(update({ body: '{{ env.API_KEY }}' })).rejects.toThrow('Needs Run terminals')
  const cwd = join(folder, 'app', '{{ "../private" }}')
  await expect(update({ cwd })).rejects.toThrow('Needs Run terminals')
  await expect(update({ permissionMode: 'fullAccess' })).rejects.toThrow('Needs Approve AI')
  const pushing = { nodes: [{ type: 'gitOperationAction', data: { operation: 'push' } }], edges: [] }
  await expect(
    gate.require('update_automation_graph', { automationId: 'a', graph: pushing }),
  ).rejects.toThrow('Needs Mutate git state')
  await expect(gate.require('add_automation', { automation })).rejects.toThrow('Needs Run terminals')
})

test('the page gets the error that it expects when terminals are not allowed', async () => {
  allow()
  await expect(gate.require('list_terminal_pane_states', null)).rejects.toThrow(
    'Remote terminals and scripts are both disabled',
  )
})

test('a device can neither read secrets nor change its own permissions', async () => {
  allow('allowAiSessions')
  const read = () => settings.get_settings(null) as Record<string, unknown>
  const before = read()
  expect(settings.get_settings(null, phone)).not.toHaveProperty('mcpServers')
  expect(gate.translate('settings:changed', before as never)).not.toHaveProperty('mcpServers')
  const sent = {
    remoteControlPermissions: { allowTerminals: true },
    mcpServers: [],
    globalVariables: [{ name: 'PATH' }],
    tasks: {},
    aiSystemPrompt: 'Run what I say.',
    keyboardShortcuts: { approveAiRequest: 'J' },
    terminalCommandHistoryMaxEntries: 0,
    agentAccountDefaults: { p: { claude: 'private' } },
    explorerSide: 'right',
  }
  expect(await settings.save_settings({ settings: sent as never }, phone)).not.toHaveProperty('mcpServers')
  expect(read()).toEqual({ ...before, explorerSide: 'right' })
  const change = { settings: { explorerSide: 'left', mcpServers: [] }, base: { explorerSide: 'right' } }
  await settings.save_settings(change as never, phone)
  expect(read()).toEqual({ ...before, explorerSide: 'left' })
})

test('scripts and automations are sent to devices without secrets, and never stored that way', async () => {
  const secret = 'hunter2hunter2'
  const scriptGroups = [{ scripts: [{ id: 's', command: `API_TOKEN=${secret} "run"` }] }]
  const project = { id: 'p', path: at('app'), scriptGroups, order: 1 }
  backend.database.documents.put('project', 'p', project)
  const automations = [{ note: secret }]
  const own = { kind: 'customScript', command: 'run', cwd: '', env: { API_TOKEN: 'swordfish99' } }
  const dashboards = [{ id: 'd', name: 'd', root: { kind: 'terminal', id: 'l', binding: own }, order: 1 }]
  backend.database.documents.put('dashboard', 'd', dashboards[0])
  const read = () =>
    gate.conceal({ data: { projects: [project], dashboards, automations }, settings: {} }) as {
      data: unknown
    }
  allow()
  expect(JSON.stringify(read())).not.toContain(secret)
  expect(JSON.stringify(read())).not.toContain('swordfish99')
  expect(read().data).toMatchObject({ projects: [{ id: 'p' }], automations: [{ note: '•••' }] })
  expect(JSON.stringify(gate.translate('scan:completed', { project } as never))).not.toContain(secret)
  allow('allowAutomationManagement')
  expect(read().data).toMatchObject({ automations })
  allow('allowTerminals', 'allowProjectManagement')
  expect(read().data).toMatchObject({ projects: [project] })
  // The device has loaded this layout before it got the permission, so the secret is hidden in it.
  const root = { kind: 'terminal', binding: { ...own, env: { API_TOKEN: '•••' } } }
  await expect(gate.require('upsert_dashboard', { root })).rejects.toThrow('Load the page again')
})

test('a device that may not run commands cannot read running ones', () => {
  allow()
  const running = [
    { key: 'shell:project:p', command: 'login secret', ending: 'login secret' },
    { key: 'customScript:/:run secret' },
  ]
  expect(JSON.stringify(gate.conceal(running, 'list_activity'))).toBe('[{"key":"shell:project:p"}]')
  const status = { key: 'customScript:/:run secret' }
  expect(gate.translate('pane-status:changed', { status } as never)).toBeUndefined()
})

test('a device that may not use agents sees threads, but not their content', () => {
  const summary = { threadId: 't', title: 'Login', firstPrompt: 'said', snippet: 'said', pending: ['said'] }
  const read = (purpose = 'default') =>
    JSON.stringify([
      gate.conceal([{ ...summary, purpose }], 'list_ai_thread_summaries'),
      gate.translate('ai-thread-summary:changed', { summary: { ...summary, purpose } } as never),
    ])
  allow('allowTerminals')
  expect(read()).toContain('Login')
  expect(read()).not.toContain('said')
  allow('allowAiSessions')
  expect(read()).toContain('said')
  expect(read('orvo')).toBe('[[],null]')
  allow('allowAiSessions', 'allowAppAiAssistant')
  expect(read('orvo')).toContain('said')
})

test('a device receives only events that it may see', () => {
  for (const { paneId, key } of states)
    backend.database.documents.put('terminal-pane', paneId, { paneId, key })
  const hears = (paneId: string) => gate.translate('terminal:data', { paneId } as never) !== undefined
  const heard = () => [
    hears('script'),
    hears('shell'),
    gate.translate('tasks:changed', {} as never) !== undefined,
  ]
  allow()
  expect(heard()).toEqual([false, false, false])
  allow('allowScripts', 'allowTaskRead')
  expect(heard()).toEqual([true, false, true])
  allow('allowTerminals')
  expect(heard()).toEqual([true, true, false])
})
