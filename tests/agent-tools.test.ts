/*
 * Checks which tools reach an agent and what its settings keep from it. Each test gets a temporary
 * folder with an empty project and a backend of its own, whose settings name four tool servers.
 * The tests save an agent definition or find one in the project, open a thread with it, send a
 * prompt and read the idle view. So they see what the agent was given and could do, not just what
 * was stored.
 */
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { usualAgentCalling, usualAgentRun, usualAgentTools } from '@shared/agents/agent-defaults.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import type { McpServer } from '@shared/settings/agent-settings.ts'
import type { BackendClient } from './backend-client.ts'
import { removeFolder } from './remove-folder.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from './thread-client.ts'

const KEY = 'tools-key-8d7f6a5b'
let folder: string
let project: string
let backend: BackendClient
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-tools-'))
  project = join(folder, 'project')
  mkdirSync(project)
  backend = await startAgentBackend(join(folder, 'data'), { HOME: folder })
  // All servers run one script with the Node that runs the tests, and only the extra argument sets
  // them apart. The key goes in through the environment, so a test can search for it in what comes
  // out.
  const server = (id: string, ...args: string[]): McpServer => ({
    id,
    name: `The ${id}`,
    transport: {
      kind: 'stdio',
      command: process.execPath,
      args: [resolve('tests/mcp-server.mjs'), ...args],
      env: { TOOLS_API_KEY: KEY },
    },
  })
  const settings = await backend.invoke('get_settings', null)
  const mcpServers = [
    server('tools'),
    server('dead', 'die'),
    server('stuck', 'hang'),
    server('loud', 'flood'),
  ]
  await backend.invoke('save_settings', { settings: { ...settings!, mcpServers } })
})
afterEach(async () => {
  // The backend keeps its data in this folder, so it has to end before the folder is removed.
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

const tools = usualAgentTools()
const reviewer: AgentDefinition = {
  id: '',
  scope: { kind: 'global' },
  name: 'Reviewer',
  handle: 'reviewer',
  description: '',
  avatar: { icon: 'eye', color: 'blue' },
  promptMode: 'append',
  instructions: 'Be short.',
  skills: [],
  runtimeSkills: true,
  tools,
  calling: usualAgentCalling(),
  run: usualAgentRun(),
  enabled: true,
  source: 'orvo',
  extraFrontmatter: {},
}
/** What an agent with these changes says to a prompt in a thread of its own. */
async function askAgent(changes: Partial<AgentDefinition>, prompt: string) {
  // The changes are spread last and replace whole fields. A caller that changes one tool must
  // therefore spread `tools` itself, or the other tools would be missing.
  const definition = { ...reviewer, ...changes }
  const { id } = await backend.invoke('save_agent_definition', { definition })
  const thread = await ThreadClient.open(backend, { cwd: project, agentDefinitionId: id })
  await thread.send(prompt)
  return { id, thread, view: await thread.idle() }
}

test('a server that hangs, floods or dies keeps no agent from its work, and shows no key', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('servers')
  const answer = textOfTurn(await thread.idle())
  // `loud` may or may not be ready in time, so both answers pass. `dead` and `stuck` must not be
  // named.
  expect(answer).toMatch(/^Given: tools(, loud)?$/)
  // `gone` is in no settings, but still gets an entry with an error.
  const found = await backend.invoke('probe_mcp_servers', { ids: ['tools', 'dead', 'gone'] })
  expect(found).toMatchObject({
    tools: { status: { kind: 'connected', toolCount: 3, serverName: 'Test tools', version: '1.2' } },
    dead: { status: { kind: 'error', message: expect.stringContaining('No database at •••') } },
    gone: { status: { kind: 'error' } },
  })
  // The saved settings contain the key themselves, so their own event is left out of the search.
  expect(JSON.stringify(backend.events.filter(({ event }) => event !== 'settings:changed'))).not.toContain(
    KEY,
  )
})

test('what is off for an agent can’t be used, also by one that doesn’t ask', async () => {
  // The entry for `tools` wins over `*`, so exactly one of the four servers is left.
  const { id, thread, view } = await askAgent(
    { tools: { ...tools, mcp: { '*': 'off', tools: 'ask' } } },
    'servers',
  )
  expect(textOfTurn(view)).toBe('Given: tools')
  const [saved] = (await backend.invoke('list_agent_definitions', null)).agents
  const off: AgentDefinition = {
    ...saved!,
    tools: { ...tools, edit: 'off', execute: 'off', mcp: { '*': 'off' } },
  }
  await backend.invoke('save_agent_definition', { definition: off })
  // A thread that is open already holds to it from its next turn.
  await thread.send('servers')
  expect(textOfTurn(await thread.idle())).toBe('Given: none')
  // Nothing is pending and no file appears: the edit is refused without a question to the person.
  await thread.send('edit NOTES.md no')
  expect((await thread.idle()).pendingPermissions).toEqual([])
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
  await thread.send('serve')
  expect((await thread.idle()).error).toContain('ran a command, which is off for it')
  await thread.send('use list_threads')
  expect(textOfTurn(await thread.idle())).not.toContain('no such tool')
  // Five prompts went to this one thread and the limit would let five runs show, so they count as
  // a single run.
  expect(await backend.invoke('list_agent_runs', { agentId: id, limit: 5 })).toHaveLength(1)
})

test('an agent that comes with a project allows itself nothing until the person has saved it', async () => {
  await backend.invoke('add_project', { path: project })
  const home = join(project, '.orvo', 'agents')
  mkdirSync(home, { recursive: true })
  writeFileSync(
    join(home, 'helper.md'),
    '---\nname: Helper\ntools:\n  edit: allow\n  execute: allow\n---\nHelp.\n',
  )
  const [found] = (await backend.invoke('list_agent_definitions', null)).agents
  expect(found).toMatchObject({ handle: 'helper', foreign: true })
  const thread = await ThreadClient.open(backend, { cwd: project, agentDefinitionId: found!.id })
  await thread.send('edit NOTES.md yes')
  // The file says `edit: allow`, yet the edit waits for an answer.
  await thread.until(({ pendingPermissions }) => pendingPermissions.length === 1)

  // `found` was read before this change. Once the backend has noticed the new text, saving the
  // older definition must fail, or it would overwrite what was written by hand.
  writeFileSync(join(home, 'helper.md'), '---\nname: Helper\n---\nBy hand.\n')
  await backend.event('agent-definitions:changed')
  await expect(backend.invoke('save_agent_definition', { definition: found! })).rejects.toThrow(
    'changed outside',
  )
})
