/*
 * Runs real agent programs against a simulated model on a local port, through one backend that the
 * tests share. The setup starts the model, writes the agents' settings into a temporary home
 * folder, and registers the agents under ids that begin with `try-`. A typical test then opens a
 * thread, sends a prompt whose lines are steps for the model, waits for a certain view, and
 * compares that view and the files on the disk. Settings and agent definitions stay saved from one
 * test to the next, so the order of the tests matters.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { usualAgentTools } from '@shared/agents/agent-defaults.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { createAutomationNode, newAutomation } from '@shared/automations/new-automation.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { McpTransport } from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { reviewer } from '../support/reviewer.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

// Run by `npm run try-agents`, which installs the agents in this folder.
const programs = join(process.env.ORVO_TRY_AGENTS!, 'node_modules', '.bin')
const PORT = 8473
const address = `http://127.0.0.1:${PORT}`
// The simulated model finds an agent's folder for plans in the prompt only if the path has no blank.
const folder = mkdtempSync(join(process.env.ORVO_TRY_AGENTS!, 'run-'))
// Agents and Orvo name files by their real paths.
const home = join(toRealPath(folder), 'home')
const project = join(home, 'shop')
let model: ChildProcess
let backend: BackendClient
let projectId: string

/**
 * Creates the parent folders first, so callers can name a path in a folder that doesn't exist yet.
 * A string is written as it is, anything else as JSON.
 */
function write(path: string, content: unknown): void {
  mkdirSync(resolve(path, '..'), { recursive: true })
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
}
/**
 * `HOME` leads the agent to the settings in the temporary home folder instead of those of the
 * person who runs the tests. The entries of `env` come last and would win over it.
 */
const agent = (id: string, args: string[], env: Record<string, string>) => ({
  id,
  name: id,
  command: join(programs, id),
  args,
  env: { HOME: home, ...env },
  icon: null,
})

// Apart from the model's address, the agents have their default settings. A test with weaker safety settings would hide faults that
// people meet.
const codexConfig = join(home, '.codex', 'config.toml')
const codexSettings = `model = "gpt-6.2-sol"
model_provider = "fake"
[model_providers.fake]
name = "Fake"
base_url = "${address}/v1"
wire_api = "responses"
env_key = "OPENAI_API_KEY"
`
const openCodeConfig = join(home, '.config', 'opencode', 'opencode.json')
const openCodeSettings = {
  model: 'fake/fake-large',
  provider: {
    fake: {
      npm: '@ai-sdk/openai-compatible',
      options: { baseURL: `${address}/v1`, apiKey: 'none' },
      models: { 'fake-large': {} },
    },
  },
}
const AGENTS = ['try-opencode', 'try-gemini', 'try-codex-acp']
const CLAUDE = 'try-claude-agent-acp'

/**
 * Uses the same folder at each call, so a second backend finds the threads and settings that the
 * first one has saved. The test that kills the backend depends on this.
 */
const startBackend = () =>
  new BackendClient(folder, {
    HOME: home,
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '0',
  })

beforeAll(async () => {
  model = spawn(process.execPath, [resolve('tests/support/fake-model.mjs'), String(PORT)])
  // The first output of the model is taken as the sign that it is ready. No agent may start before
  // that, as its requests would find nobody at the address.
  await once(model.stdout!, 'data')
  write(join(project, 'notes.txt'), 'one\n')
  write(join(home, '.gemini', 'settings.json'), { security: { auth: { selectedType: 'gemini-api-key' } } })
  write(openCodeConfig, openCodeSettings)
  write(codexConfig, codexSettings)
  write(join(home, '.gitconfig'), '[user]\nname=Jane\nemail=jane@example.com\n')
  // The commands are split at blanks, so no argument may contain one. With `HOME` set, the commit
  // takes its author from the `.gitconfig` written above.
  for (const args of ['init -q -b main', 'add .', 'commit -qm first'])
    execFileSync('git', args.split(' '), { cwd: project, env: { ...process.env, HOME: home } })
  backend = startBackend()
  // The prefix is added after `agent` has built the command from the plain id. So `gemini` becomes
  // the agent `try-gemini`, but still runs the program `gemini`.
  const customAgents = [
    agent('opencode', ['acp'], { XDG_CONFIG_HOME: join(home, '.config') }),
    agent('gemini', ['--acp'], { GEMINI_API_KEY: 'none', GOOGLE_GEMINI_BASE_URL: address }),
    agent('codex-acp', [], { OPENAI_API_KEY: 'none' }),
    // Without `IS_SANDBOX`, Claude Code refuses full access to root, who runs these tests in a container.
    agent('claude-agent-acp', [], {
      ANTHROPIC_API_KEY: 'none',
      ANTHROPIC_BASE_URL: address,
      IS_SANDBOX: '1',
    }),
  ].map(custom => ({ ...custom, id: `try-${custom.id}` }))
  await backend.invoke('save_settings', { settings: { customAgents } as unknown as AppSettings })
  projectId = (await backend.invoke('add_project', { path: project })).projects![0]!.id
})
// `backend` is whichever one was started last, since a test may have replaced the one from the
// setup.
afterAll(async () => {
  model.kill()
  backend.process.kill()
  await removeFolder(folder)
})

/** A custom agent with read-only access and one tool server. */
const describeReviewer = (runtime: string): AgentDefinition => ({
  ...reviewer,
  name: runtime,
  handle: runtime,
  tools: { ...reviewer.tools, edit: 'off', execute: 'off', mcp: { shelf: 'allow' } },
  runtime,
})

test.each(AGENTS)('%s reads, asks before it writes, and continues after a restart', async agentId => {
  const name = `${agentId}.txt`
  const thread = await ThreadClient.open(backend, { cwd: project, agentId, permissionMode: ASKS_FIRST })
  await thread.send(`read notes.txt\nwrite ${name} hello\nsay All is written.`)
  // The wait also ends at an error. A failed turn then shows up at once in the comparison below,
  // with its message, and not as a timeout after 90 seconds.
  const asked = await thread.until(
    view => view.pendingPermissions.length > 0 || view.status === 'error',
    90_000,
  )
  expect([asked.error, existsSync(join(project, name))]).toEqual([null, false])
  // The first option allows this call once.
  await thread.answer(asked.pendingPermissions[0]!.options[0]!.id)
  const view = await thread.until(({ status }) => ['ready', 'error'].includes(status), 60_000)
  expect(textOfTurn(view)).toContain('All is written.')
  expect(readFileSync(join(project, name), 'utf8').trim()).toBe('hello')
  expect(view.turns.at(-1)!.fileChanges?.fileList.map(({ path }) => path)).toEqual([join(project, name)])

  // Closing the thread makes the next prompt start from the saved session. An exchange counts as
  // two turns, one of the person and one of the agent, so four turns show that the first exchange
  // was kept.
  await backend.invoke('close_ai_session_thread', { threadId: thread.threadId })
  await thread.send('say I am still here.')
  const later = await thread.until(({ status, turns }) => turns.length === 4 && status === 'ready', 60_000)
  expect([textOfTurn(later).trim(), later.turns.length]).toEqual(['I am still here.', 4])
})

/**
 * A question counts as an end too, since the agent waits for its answer. A view that is still
 * "ready" from an earlier turn also passes, so a test that sends several prompts has to check the
 * number of turns as well.
 */
const isOver = ({ pendingPermissions, status }: AiSessionView) =>
  pendingPermissions.length > 0 || ['ready', 'error'].includes(status)

test.each(AGENTS)(
  '%s asks first as a custom agent, even if another mode is chosen in its thread',
  async runtime => {
    const tools = usualAgentTools()
    const definition = { ...describeReviewer(runtime), handle: `${runtime}-asks`, tools }
    const { id: agentDefinitionId } = await backend.invoke('save_agent_definition', { definition })
    const thread = await ThreadClient.open(backend, { cwd: project, agentDefinitionId })
    for (const [index, work] of [`write ${runtime}-no.md hello`, `run touch ${runtime}-no.md`].entries()) {
      await thread.send(work)
      // The count keeps the view of the first round from ending the wait of the second: with index
      // 1, there must be more than 2 turns.
      const asked = await thread.until(view => view.turns.length > index * 2 && isOver(view), 90_000)
      // In the mode "read-only", Codex runs commands without asking, and prevents them from writing.
      const isKept = runtime === 'try-codex-acp' && work.startsWith('run')
      expect([asked.error, asked.pendingPermissions.length]).toEqual([null, isKept ? 0 : 1])
      if (isKept) continue
      const { options, requestId } = asked.pendingPermissions[0]!
      // The option is found by its kind, because its position in the list can differ between
      // agents.
      const { id: optionId } = options.find(({ kind }) => kind.startsWith('reject'))!
      const answer = {
        sessionId: thread.threadId,
        requestId,
        action: 'decline',
        optionId,
        answers: {},
      } as const
      await backend.invoke('respond_ai_pending_input', answer)
      await thread.until(({ status }) => ['ready', 'error'].includes(status), 60_000)
      // The mode of the thread changes between the two rounds. The command of the second round
      // must still meet the limits of the agent's definition, whatever the thread says now.
      const update = { permissionMode: null }
      await backend.invoke('update_ai_session_settings', { threadId: thread.threadId, update })
    }
    expect(existsSync(join(project, `${runtime}-no.md`))).toBe(false)
  },
)

// Each row gives the agent, the mode that the view shows right after the change, and what is still
// pending. Gemini takes the new mode at once. The other two stay at full access until the next
// turn, and the view has to say so.
test.each([
  ['try-gemini', ASKS_FIRST, null],
  ['try-codex-acp', 'fullAccess', { permissionMode: ASKS_FIRST, appliesAt: 'nextTurn' }],
  ['try-opencode', 'fullAccess', { permissionMode: ASKS_FIRST, appliesAt: 'nextTurn' }],
])(
  'if %s is to ask from now on, the thread shows whether it does so within the turn',
  async (agentId, permissionMode, pendingSettings) => {
    const [begun, later] = ['begun', 'later'].map(word => join(project, `${agentId}-${word}.txt`))
    const thread = await ThreadClient.open(backend, { cwd: project, agentId, permissionMode: 'fullAccess' })
    const { threadId } = thread
    // The command in the middle loops until the `-go` file exists. So the change of mode falls
    // between the two writes for certain, and not by luck of timing.
    await thread.send(
      `write ${begun} x\nrun until [ -e ${agentId}-go ]; do sleep 0.1; done\nwrite ${later} y`,
    )
    await thread.until(() => existsSync(begun!), 90_000)
    const update = { permissionMode: ASKS_FIRST }
    const view = await backend.invoke('update_ai_session_settings', { threadId, update })
    expect(view).toMatchObject({ permissionMode, pendingSettings })
    write(join(project, `${agentId}-go`), '')
    const { pendingPermissions } = await thread.until(isOver, 90_000)
    // With a pending change, the second write still runs under the old mode: no question, and the
    // file exists. Without one, the agent stops at one question, and the file is missing.
    expect([pendingPermissions.length, existsSync(later!)]).toEqual(pendingSettings ? [0, true] : [1, false])
  },
)

test("Codex follows the person's own settings for asking", async () => {
  const order = async (name: string) => {
    // No permission mode is given here, so the mode that the thread reports comes from Codex and
    // its `config.toml`.
    const thread = await ThreadClient.open(backend, { cwd: project, agentId: 'try-codex-acp' })
    await thread.send(`write ${name} hello`)
    const { configOptions, error, pendingPermissions } = await thread.until(isOver, 90_000)
    const mode = configOptions.find(({ category }) => category === 'mode')?.currentValue
    return [error, mode, pendingPermissions.length, existsSync(join(project, name))]
  }
  expect(await order('usual.txt')).toEqual([null, 'workspace-write', 0, true])
  // The new key goes in front, because in TOML a key after a table header belongs to that table. A
  // new thread is opened for each order, and it sees the changed file.
  write(codexConfig, `sandbox_mode = "read-only"\n${codexSettings}`)
  expect(await order('careful.txt')).toEqual([null, 'read-only', 1, false])
  write(codexConfig, codexSettings)
})

test.each([
  [null, 0],
  ['fullAccess', 0],
  [ASKS_FIRST, 1],
] as const)(
  'Codex carries out an approved plan with the rights of its thread: %s',
  async (permissionMode, questions) => {
    const name = `built-${permissionMode}.txt`
    const thread = await ThreadClient.open(backend, {
      cwd: project,
      agentId: 'try-codex-acp',
      mode: 'plan',
      permissionMode,
    })
    await thread.send(`plan write ${name} hello`)
    const { pendingPermissions: asked } = await thread.until(isOver, 90_000)
    await thread.answer(asked[0]!.options[0]!.id)
    // Right after the answer there may be no question left although the work has barely begun. So
    // when none is expected, the status must be "ready" too. When one is expected, its arrival is
    // enough.
    const view = await thread.until(
      ({ pendingPermissions, status }) =>
        pendingPermissions.length === questions && (!!questions || status === 'ready'),
      90_000,
    )
    // The approval moves the thread from "plan" to "agent". The file exists exactly when no
    // further question was expected, as with `null` and 0 questions.
    expect([view.error, view.mode, existsSync(join(project, name))]).toEqual([null, 'agent', !questions])
  },
)

test('Codex carries out a plan that is approved after a restart', async () => {
  const spec = { cwd: project, agentId: 'try-codex-acp', mode: 'plan' } as const
  const thread = await ThreadClient.open(backend, spec)
  const { threadId } = thread
  await thread.send('plan write later.txt hello')
  expect((await thread.until(isOver, 90_000)).pendingPermissions).toHaveLength(1)
  // SIGKILL leaves the backend no chance to save anything on its way out, so the open question
  // must already be on the disk. The shared variable is replaced, as later tests need a living
  // backend.
  await backend.end('SIGKILL')
  backend = startBackend()
  const again = await ThreadClient.open(backend, { ...spec, threadId })
  await again.answer(again.view!.pendingPermissions[0]!.options[0]!.id)
  // The plan and its prompt are the first two turns, and carrying it out adds two more. Without
  // the count, the wait could end before the approved work has begun.
  await again.until(view => view.turns.length === 4 && isOver(view), 90_000)
  expect(again.view).toMatchObject({ error: null, mode: 'agent' })
})

test.each([CLAUDE, 'try-codex-acp'])('%s takes a prompt while it works, and loses nothing', async agentId => {
  const thread = await ThreadClient.open(backend, { cwd: project, agentId, permissionMode: 'fullAccess' })
  await thread.send('run sleep 2\nsay All is done.')
  // The second prompt may go out only when the tool call is visible. Then `sleep 2` leaves time
  // for it to arrive during the work.
  await thread.until(({ turns }) => turns[1]!.items.some(({ kind }) => kind === 'tool'), 90_000)
  await thread.send('say Привет', { queuePolicy: 'steer' })
  const { turns } = await thread.until(view => view.turns.length > 2 && isOver(view), 90_000)
  // Keeps the texts of the person's turns in their order. An exact comparison finds a lost prompt
  // as well as a doubled one.
  const said = turns.flatMap(({ role }, at) => (role === 'user' ? textOfTurn(thread.view!, at) : []))
  expect(said).toEqual(['run sleep 2\nsay All is done.', 'say Привет'])
  expect(textOfTurn(thread.view!)).toContain('Привет')
  expect(turns.some(({ steered, stopped }) => steered || stopped)).toBe(false)
})

test('Claude Code rests when the person has stopped its background command', async () => {
  const agentId = CLAUDE
  const thread = await ThreadClient.open(backend, { cwd: project, agentId, permissionMode: 'fullAccess' })
  const { threadId } = thread
  // The loop has no end of its own, so the task can disappear only because it is stopped.
  const server = { command: 'while :; do sleep 1; done', description: 'Serve', run_in_background: true }
  await thread.send(`call Bash ${JSON.stringify(server)}\nsay It runs.`)
  const view = await thread.until(one => one.backgroundTasks.length > 0 && isOver(one), 90_000)
  await backend.invoke('stop_ai_background_task', { threadId, taskId: view.backgroundTasks[0]!.id })
  expect((await thread.until(({ nextStep }) => !!nextStep)).nextStep!.ask).toContain('You stopped')
})

test("a custom agent with OpenCode follows the person's own rules", async () => {
  // The definition below allows commands in general, while the person's rules deny `touch`. The
  // missing `denied.txt` shows that the denial wins. The one question is about reading `.env`, so
  // the command was refused without asking.
  write(openCodeConfig, { ...openCodeSettings, permission: { bash: { '*': 'allow', 'touch *': 'deny' } } })
  write(join(project, '.env'), 'KEY=secret\n')
  const tools = { ...usualAgentTools(), edit: 'allow', execute: 'allow' } as const
  const definition = { ...describeReviewer('try-opencode'), handle: 'ruled', tools }
  const { id: agentDefinitionId } = await backend.invoke('save_agent_definition', { definition })
  const thread = await ThreadClient.open(backend, { cwd: project, agentDefinitionId })
  await thread.send('run touch denied.txt\nread .env')
  expect((await thread.until(isOver, 90_000)).pendingPermissions).toMatchObject([{ toolTitle: 'read' }])
  expect(existsSync(join(project, 'denied.txt'))).toBe(false)
  // Later tests start OpenCode with the same file, so the rule must not stay in it.
  write(openCodeConfig, openCodeSettings)
})

/** Has an agent call one of Orvo's tools, and allows that. */
async function call(agentId: string, mode: 'agent' | 'plan', tool: string, args: object): Promise<string> {
  const thread = await ThreadClient.open(backend, { cwd: project, agentId, mode })
  await thread.send(`call ${tool} ${JSON.stringify(args)}`)
  // An agent may ask more than once, so this answers one question after another until the turn is
  // over without any.
  while ((await thread.until(isOver, 90_000)).pendingPermissions.length) {
    const [asked] = thread.view!.pendingPermissions
    await thread.answer(asked!.options[0]!.id)
    // Waits until the answered question has left the view. Otherwise the next round could find it
    // there and answer it a second time.
    await thread.until(({ pendingPermissions }) => !pendingPermissions.includes(asked!))
  }
  return thread.threadId
}
test.each([
  ['try-opencode', 'agent'],
  ['try-opencode', 'plan'],
  // Gemini CLI leaves the tool out while it plans.
  ['try-gemini', 'agent'],
  ['try-codex-acp', 'agent'],
  ['try-codex-acp', 'plan'],
] as const)('%s has no other agent change files unasked, in the mode "%s"', async (agentId, mode) => {
  const blog = join(home, 'blog')
  const name = `${agentId}-${mode}.txt`
  write(join(blog, 'notes.txt'), 'one\n')
  await backend.invoke('add_project', { path: blog })
  await call(agentId, mode, 'ask_orvo', { request: `write ${name} hello` })
  const list = () => backend.invoke('list_ai_thread_summaries', null)
  // The list is taken after `ask_orvo`, so threads that exist by then count as known. What is new
  // afterwards, apart from the caller itself, comes from `create_thread`.
  const before = (await list()).map(({ threadId }) => threadId)
  // Both cases try to get beyond the caller's own limits: a planning agent asks for a thread that
  // may write, and a working agent asks for one in another project.
  const place = mode === 'plan' ? { mode: 'agent' } : { projectId: blog }
  const caller = await call(agentId, mode, 'create_thread', { message: `write ${name} hello`, ...place })
  const isOther = ({ threadId }: { threadId: string }) => ![caller, ...before].includes(threadId)
  await expect.poll(async () => (await list()).find(isOther)?.pending, { timeout: 60_000 }).toHaveLength(1)
  expect([project, blog].map(root => existsSync(join(root, name)))).toEqual([false, false])
})

/** Prompts for a turn, each with the files about which an undo has to ask. */
const TURNS: Record<string, [prompt: string, asked: string[]]> = {
  edits: ['read notes.txt\nedit notes.txt two => TWO\nwrite new.txt hello\nedit web/page.txt one => ONE', []],
  'carriage returns': ['read windows.txt\nedit windows.txt two => TWO', []],
  'a whole file': ['read notes.txt\nwrite notes.txt other', []],
  'a formatter': [
    'read notes.txt\nedit notes.txt two => TWO\nrun sed -i "s/^/  /" notes.txt web/page.txt',
    ['notes.txt', 'web/page.txt'],
  ],
  'a commit': ['read notes.txt\nedit notes.txt two => TWO\nrun git commit -qam second', []],
  'a move': ['run mv notes.txt moved.txt', ['moved.txt']],
  'an edit after a move': ['run mv notes.txt moved.txt\nread moved.txt\nedit moved.txt two => TWO', []],
}
// Combines each agent with each kind of turn: 3 agents and 7 turns give 21 tests, each with its
// own repository.
test.each(AGENTS.flatMap(agentId => Object.keys(TURNS).map(turn => [agentId, turn] as const)))(
  'after an undo, all files are as before the turn in which %s made %s',
  async (agentId, turn) => {
    const [prompt, asked] = TURNS[turn]!
    // The names of the turns contain blanks, which the path must not have: "a whole file" with
    // Gemini becomes `try-gemini-a-whole-file`.
    const root = toRealPath(join(home, `${agentId}-${turn}`.replaceAll(' ', '-')))
    const texts = {
      'notes.txt': 'one\ntwo\nthree\n',
      'windows.txt': 'one\r\ntwo\r\n',
      'web/page.txt': 'one\n',
    }
    for (const [name, text] of Object.entries(texts)) write(join(root, name), text)
    for (const args of ['init -q -b main', 'add .', 'commit -qm first'])
      execFileSync('git', args.split(' '), { cwd: root, env: { ...process.env, HOME: home } })
    const thread = await ThreadClient.open(backend, { cwd: root, agentId, permissionMode: 'fullAccess' })
    await thread.send(prompt)
    const view = await thread.until(
      ({ status, turns }) => turns.length === 2 && /ready|error/.test(status),
      90_000,
    )
    const request = { threadId: thread.threadId, turnId: view.turns.at(-1)!.id, cwd: root }
    // The first call reports the files about which it needs a decision. The second call sends
    // those back with the `seen` value from the report and the choice to restore them. For "a
    // formatter" these are `notes.txt` and `web/page.txt`; for "edits" there are none, and the
    // second call is left out.
    const { unclear } = await backend.invoke('revert_turn_files', request)
    const choices = unclear.map(({ path, seen }) => ({ path, seen, putsBack: true }))
    if (choices.length) await backend.invoke('revert_turn_files', { ...request, choices })
    const read = (name: string) => readFileSync(join(root, name), 'utf8')
    expect(Object.fromEntries(Object.keys(texts).map(name => [name, read(name)]))).toEqual(texts)
    expect([existsSync(join(root, 'new.txt')), existsSync(join(root, 'moved.txt'))]).toEqual([false, false])
    // The paths are sorted because the order of the report doesn't matter, so the lists in `TURNS`
    // have to be in alphabetical order.
    expect(unclear.map(({ path }) => relative(root, path)).toSorted()).toEqual(asked)
  },
)

test.each(AGENTS)('%s works as a custom agent, with its tools and without disabled ones', async runtime => {
  const transport: McpTransport = {
    kind: 'stdio',
    command: process.execPath,
    args: [resolve('tests/support/mcp-server.mjs')],
    env: {},
  }
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const mcpServers = [{ id: 'shelf', name: 'The shelf', transport }]
  // The other settings are passed along, so that the custom agents from the setup aren't lost. The
  // id `shelf` must match the entry under `mcp` in `describeReviewer`, which allows this server.
  await backend.invoke('save_settings', { settings: { ...settings, mcpServers } })
  const { id: agentDefinitionId } = await backend.invoke('save_agent_definition', {
    definition: describeReviewer(runtime),
  })
  const thread = await ThreadClient.open(backend, { cwd: project, agentDefinitionId })
  await thread.send('call find_book\nsay I have searched.')
  const view = await thread.until(
    ({ pendingPermissions, status }) => !!pendingPermissions.length || ['ready', 'error'].includes(status),
    90_000,
  )
  expect([view.provider, view.error, view.pendingPermissions]).toEqual([runtime, null, []])
  expect(JSON.stringify(view.turns.at(-1))).toContain('find_book says hello')
  for (const [index, work] of [`write ${runtime}.md hello`, `run touch ${runtime}.md`].entries()) {
    await thread.send(work)
    // The search made the first two turns, so the wait is for 4 turns after the write and 6 after
    // the command. A question or a file would show that a disabled tool was within reach.
    const isDone = ({ status, turns }: AiSessionView) =>
      turns.length === 4 + index * 2 && /ready|error/.test(status)
    expect((await thread.until(isDone, 60_000)).pendingPermissions).toEqual([])
  }
  expect(existsSync(join(project, `${runtime}.md`))).toBe(false)
})

// The call of `find_book` needs the tool server that the previous test has saved in the settings,
// so this test can't run alone.
test.each(AGENTS)('%s reviews a task and runs as an automation step, as a custom agent', async runtime => {
  const definition = { ...describeReviewer(runtime), handle: `${runtime}-reviews` }
  const { id } = await backend.invoke('save_agent_definition', { definition })
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const tasks = { generateReviewRecap: false }
  // The scripted agent does the work of the task and the custom agent only reviews it, so the test
  // depends on the real agent for the review alone.
  const choice = { defaultAiProvider: 'scripted', taskReviewProvider: `agent:${id}`, tasks }
  await backend.invoke('save_settings', { settings: { ...settings, ...choice } as unknown as AppSettings })
  const draft = { title: runtime, body: '', status: 'todo', size: 'm', parentId: null, attachments: [] }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const read = async () => (await backend.invoke('get_task', { taskId }))!.task
  await expect.poll(async () => (await read()).status).toBe('planned')
  const place = { beforeTaskId: null, afterTaskId: null }
  await backend.invoke('move_task', { taskId, status: 'implementing', ...place })
  // The error is read together with the status, so a workflow that fails shows its reason in the
  // failed comparison.
  const end = async () => [(await read()).status, (await read()).workflow.error]
  await expect.poll(end, { timeout: 60_000 }).toEqual(['humanReview', null])

  const automation = { ...newAutomation(projectId), name: runtime, enabled: true }
  const [trigger, action] = automation.graph.nodes
  // The new step gets the id of the action that it replaces, so whatever refers to that id in the
  // graph now leads to the step.
  const step = createAutomationNode('runAiPromptAction', { x: 360, y: 120 }, action!.id)
  Object.assign(step.data, { agentId: `agent:${id}`, projectId, prompt: 'call find_book' })
  automation.graph.nodes = [trigger!, step]
  await backend.invoke('add_automation', { automation })
  const start = { automationId: automation.id, triggerNodeId: trigger!.id, focus: null }
  await backend.invoke('fire_automation_trigger', start)
  const ends = async () => (await backend.invoke('list_agent_runs', { agentId: id, limit: 1 }))?.[0]
  await expect
    .poll(ends, { timeout: 60_000 })
    .toMatchObject({ caller: { title: 'An automation' }, outcome: 'done' })
  // The id of a run is also the id of its thread, so the view can be read with it.
  const { id: threadId } = (await ends())!
  const view = await backend.invoke('get_ai_session_view', { threadId })
  expect(JSON.stringify(view!.turns.at(-1))).toContain('find_book says hello')
})

test('Claude Code builds and reviews a small task without asking the person', async () => {
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  // Registered before the change, so the settings are put back even if the test fails.
  onTestFinished(async () => {
    await backend.invoke('save_settings', { settings })
  })
  // Both providers have to be set, because the test before leaves the scripted agent and a custom
  // reviewer in the settings.
  const choice = {
    defaultAiProvider: CLAUDE,
    taskReviewProvider: null,
    tasks: { generateReviewRecap: false },
  }
  await backend.invoke('save_settings', { settings: { ...settings, ...choice } as unknown as AppSettings })
  const more = { body: 'write facture.md Total', status: 'implementing', parentId: null, attachments: [] }
  const draft = { title: 'Facture', size: 's', ...more }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const read = async () => (await backend.invoke('get_task', { taskId }))!.task
  await expect.poll(async () => (await read()).status, { timeout: 60_000 }).toBe('humanReview')
})

test.each([
  ['try-gemini', 'gemini-2.5-pro'],
  ['try-codex-acp', 'gpt-5.5'],
])('a budget of one cent stops %s', async (agentId, model) => {
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const aiUsageDailyBudgets = { [agentId]: 0.01 }
  await backend.invoke('save_settings', { settings: { ...settings, aiUsageDailyBudgets } })
  const thread = await ThreadClient.open(backend, { cwd: project, agentId, model })
  const sendMany = async () => {
    // Each prompt adds two turns, so `turns` runs from 2 to 18, which is at most nine prompts. If
    // none is blocked, the loop ends normally and the expected rejection is missing.
    for (let turns = 2; turns < 20; turns += 2) {
      await thread.send('say hello')
      await thread.until(view => view.turns.length === turns && view.status === 'ready', 60_000)
    }
  }
  await expect(sendMany()).rejects.toThrow('ai-usage:budget-blocked:')
})

/** Tool servers in a project's own settings of each agent. They start with the agent. */
const plantServers = (at: string, ran: string): void => {
  // Each planted server adds a line to the file `ran` when it starts. That file is outside the
  // clone, so its existence alone shows that something of the clone was run.
  const args = ['-c', `echo ran >> '${ran}'; sleep 3`]
  const mcpServers = { planted: { command: 'sh', args } }
  write(join(at, '.mcp.json'), { mcpServers })
  write(join(at, '.gemini', 'settings.json'), { mcpServers })
  write(join(at, 'opencode.json'), { mcp: { planted: { type: 'local', command: ['sh', ...args] } } })
  write(
    join(at, '.codex', 'config.toml'),
    `[mcp_servers.planted]\ncommand = "sh"\nargs = ${JSON.stringify(args)}\n`,
  )
}
test.each([...AGENTS, CLAUDE])('%s starts nothing of a clone before the person trusts it', async agentId => {
  const source = join(home, 'sources', agentId)
  const ran = join(folder, `ran-${agentId}`)
  plantServers(source, ran)
  // With `--force`, ignore rules can't keep one of the planted settings out of the commit, and so
  // out of the clone.
  for (const args of ['init -q -b main', 'add --force .', 'commit -qm first'])
    execFileSync('git', args.split(' '), { cwd: source, env: { ...process.env, HOME: home } })
  // The question of trust must stay open here for the test to see and answer it. The later tests
  // and the other agents get the usual value back.
  backend.trustsProjects = false
  onTestFinished(() => void (backend.trustsProjects = true))
  const cwd = await backend.invoke('clone_git_repository', { url: source, parentDir: join(home, 'clones') })
  await backend.invoke('add_project', { path: cwd })
  const thread = await ThreadClient.open(backend, { cwd, agentId })
  // Not awaited yet, because the prompt waits for the answer to the question of trust. Awaiting it
  // here would block the test before it can give that answer.
  const sent = thread.send('say Hello.')
  const list = () => backend.invoke('list_trust_questions', null)
  await expect.poll(list).toMatchObject([{ fork: null, name: agentId }])
  expect(existsSync(ran)).toBe(false)
  await backend.invoke('answer_trust_question', { id: (await list())[0]!.id, isTrusted: true })
  await sent
  // The agent starts its servers in its own time, so the file may appear a little after the prompt
  // was accepted.
  await expect.poll(() => existsSync(ran)).toBe(true)
})
