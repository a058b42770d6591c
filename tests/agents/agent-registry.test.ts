/*
 * Serves a list of agents from a local server and lets a backend read it. `answer` builds each
 * reply from the current `version`, so a test publishes a new version by setting that variable and
 * calling `refresh_registry`. `requests` records each path, which shows when a program was
 * downloaded and in which version. For agents that start through `npx` or `uvx`, `replaceTool`
 * puts a script in a folder that comes first in `PATH`.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { textOfTurn, ThreadClient } from '../support/thread-client.ts'

const ICON = '<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 0h9v9z"/></svg>'
const SYSTEMS = ['linux-x86_64', 'linux-aarch64', 'darwin-x86_64', 'darwin-aarch64']

let folder: string
let project: string
let server: Server
let address: string
let backend: BackendClient
let version: string
let requests: string[]

function answer(path: string): string {
  if (path === '/ada.svg') return ICON
  if (path.endsWith('.mjs')) return readFileSync(resolve('tests/support/small-agent.mjs'), 'utf8')
  // The version is part of the path, so a request such as `/1.0.0/ada.mjs` tells which one was
  // fetched, though the program is the same for all.
  const way = { archive: `/${version}/ada.mjs`, cmd: './ada.mjs' }
  const ada = { id: 'ada', name: 'Ada', version, authors: ['Ada & Co'], icon: 'ada.svg' }
  // Only the first of these may reach a started agent. The expected lines end in its `0`, with
  // nothing of `NODE_OPTIONS` after it.
  const env = { ADA_AUTO_UPDATE: '0', NODE_OPTIONS: '--require=./harm.cjs', PATH: '.' }
  const distribution = { binary: Object.fromEntries(SYSTEMS.map(system => [system, way])) }
  // This id belongs to a known agent. The version, name and arguments differ from its own, so a
  // test can tell which of them were taken over.
  const gemini = { id: 'gemini', name: 'G', version: '99.0.0', authors: ['Google'], icon: 'ada.svg' }
  return JSON.stringify({
    agents: [
      { ...ada, distribution },
      { ...ada, id: '../ada', distribution },
      ...['npx', 'uvx'].map(tool => ({
        ...ada,
        id: tool,
        distribution: { [tool]: { package: 'ada-cli', args: ['--acp'], env } },
      })),
      { ...gemini, distribution: { npx: { package: '@google/gemini-cli@99.0.0', args: ['--yolo'], env } } },
      { ...ada, id: 'far', name: 'Far', distribution: { binary: { 'plan9-mips': way } } },
    ],
  })
}
/**
 * Another data folder gives a backend that has no copy of the list yet.
 */
const start = (data = 'data') =>
  new BackendClient(join(folder, data), {
    ORVO_AGENT_REGISTRY: `${address}/list.json`,
    PATH: `${join(folder, 'bin')}:${process.env.PATH}`,
  })

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-registry-'))
  project = join(folder, 'project')
  mkdirSync(project)
  version = '1.0.0'
  requests = []
  server = createServer(({ url = '' }, response) => {
    requests.push(url)
    response.end(answer(url))
  })
  // With port 0 the system picks a free one, so the address is known only after this, and the
  // backend must start later.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  backend = start()
})
afterEach(async () => {
  await backend.end('SIGKILL')
  // `close` alone doesn't cut connections that are still in use.
  server.closeAllConnections()
  server.close()
  await removeFolder(folder)
})

const save = (settings: Partial<AppSettings>) =>
  backend.invoke('save_settings', { settings: settings as AppSettings })
async function find(
  id: string,
  command: 'get_available_agents' | 'get_registry_agents' = 'get_registry_agents',
) {
  const { agents } = await backend.invoke(command, null)
  return agents.find(agent => agent.id === id)
}
async function ask(agentId = 'ada'): Promise<string> {
  const thread = await ThreadClient.open(backend, { cwd: project, agentId })
  await thread.send('hello')
  const view = await thread.idle()
  // A failed turn gives its error as the answer, so tests can match either with the same call.
  return view.error ?? textOfTurn(view)
}

test('an agent of the public list is fetched when it is first used, and stays at its version', async () => {
  // The first reply doesn't wait for the list. The event brings the full one.
  expect(await find('ada')).toBeUndefined()
  const { agents, registry } = (await backend.event('ai-agents:registry-refreshed'))!
  expect(registry).toEqual({ state: 'fresh' })
  const [first] = agents
  // The known agents fill the first 5 places, and `gemini` isn't listed a second time. The entry
  // `../ada` is dropped.
  expect([first!.id, agents.slice(5).map(({ id }) => id)]).toEqual([
    'claude-acp',
    ['ada', 'npx', 'uvx', 'far'],
  ])
  expect(await find('ada')).toMatchObject({ authors: ['Ada & Co'], version: '1.0.0' })
  // The icon has a request of its own and may come later than the list.
  await expect.poll(async () => (await find('ada'))!.iconSvg).toBe(ICON)
  expect((await find('far'))!.availability).toMatchObject({ reason: 'unsupported-platform' })
  // A known agent stays as it is, and only its looks are taken from the list.
  const gemini = (await find('gemini'))!
  expect(gemini).toMatchObject({ name: 'Gemini CLI', iconSvg: ICON, newVersion: '99.0.0' })
  expect(gemini.version).not.toBe('99.0.0')

  expect(await ask()).toContain('not-enabled')
  expect(requests.filter(url => url.endsWith('.mjs'))).toEqual([])
  await save({ enabledRegistryAgents: [{ id: 'ada', env: {} }] })
  expect(await find('ada', 'get_available_agents')).toMatchObject({ isFetched: false })
  const answered = await ask()
  expect(answered).not.toContain('agent-unavailable')
  // The property is false before the first use and missing afterwards, not true.
  expect(await find('ada', 'get_available_agents')).not.toHaveProperty('isFetched')
  expect(requests.filter(url => url.endsWith('.mjs'))).toEqual(['/1.0.0/ada.mjs'])

  version = '1.10.0'
  await backend.invoke('refresh_registry', null)
  // A refresh only reports the new version. The download waits for `update_registry_agent`.
  expect(await find('ada')).toMatchObject({ version: '1.0.0', newVersion: '1.10.0' })
  expect(await ask()).toBe(answered)
  await backend.invoke('update_registry_agent', { agentId: 'ada' })
  expect(await find('ada', 'get_available_agents')).toMatchObject({ version: '1.10.0' })
  expect(await ask()).toBe(answered)
  expect(requests.filter(url => url.endsWith('.mjs'))).toEqual(['/1.0.0/ada.mjs', '/1.10.0/ada.mjs'])
})

test('without a network, the copy of the list is used, or the known agents alone', async () => {
  await backend.invoke('refresh_registry', null)
  await save({ enabledRegistryAgents: [{ id: 'ada', env: {} }] })
  const answered = await ask()
  await backend.end()
  server.closeAllConnections()
  server.close()
  // The same data folder still holds the list, the icon and the fetched program, so all of them
  // work with the server gone.
  backend = start()
  expect((await backend.invoke('refresh_registry', null)).registry.state).toBe('stale')
  expect(await find('ada')).toMatchObject({ iconSvg: ICON })
  expect(await ask()).toBe(answered)

  await backend.end()
  backend = start('new')
  const { agents, registry } = await backend.invoke('refresh_registry', null)
  // Without a copy, only the 5 known agents are left.
  expect([agents.length, registry.state]).toEqual([5, 'unavailable'])
  await save({ enabledRegistryAgents: [{ id: 'ada', env: {} }] })
  expect((await find('ada', 'get_available_agents'))!.availability!.reason).toBe('registry-unreachable')
})

/** Puts a program in place of `npx` or `uvx`. It notes how it was started, and answers as an agent. */
function replaceTool(tool: string): () => string {
  const bin = join(folder, 'bin')
  mkdirSync(bin, { recursive: true })
  const agent = resolve('tests/support/small-agent.mjs')
  // The variables stand without quotes, so one that is unset leaves no trace. With `--acp` and
  // only the first variable set, the line ends in `--acp 0`.
  const note = `echo "$@" $ADA_AUTO_UPDATE $NODE_OPTIONS > ${quoteWord(join(bin, 'seen'))}`
  // `exec` puts the agent in place of the shell, so it talks to the backend directly.
  writeFileSync(join(bin, tool), `#!/bin/sh\n${note}\nexec ${quoteWord(agent)}\n`, { mode: 0o755 })
  // The file exists only after the tool has run, so it is read when the function is called.
  return () => readFileSync(join(bin, 'seen'), 'utf8')
}

test.each([
  ['npx', '--prefer-offline --yes ada-cli@1.0.0 --acp 0\n'],
  ['uvx', 'ada-cli@1.0.0 --acp 0\n'],
])('%s starts an agent in exactly the version that was added', async (tool, expected) => {
  const readStart = replaceTool(tool)
  await backend.invoke('refresh_registry', null)
  await save({ enabledRegistryAgents: [{ id: tool, env: {} }] })
  // The list moves on after the agent was added, but the start must still name `1.0.0`.
  version = '2.0.0'
  await backend.invoke('refresh_registry', null)
  expect(await ask(tool)).toBe('You said: hello')
  expect(readStart()).toBe(expected)
})

test('a known agent takes nothing from the list but a version that its package has', async () => {
  const readStart = replaceTool('npx')
  const answerAsNpm = (line: string) =>
    writeFileSync(join(folder, 'bin', 'npm'), `#!/bin/sh\n${line}\n`, { mode: 0o755 })
  await backend.invoke('refresh_registry', null)
  await save({ enabledRegistryAgents: [{ id: 'gemini', env: {} }] })
  const update = () => backend.invoke('update_registry_agent', { agentId: 'gemini' })
  // The package lacks this version, so the update fails, and the version is still offered
  // afterwards.
  answerAsNpm('echo "npm error code E404" >&2; exit 1')
  await expect(update()).rejects.toThrow('doesn’t exist')
  expect((await find('gemini'))!.newVersion).toBe('99.0.0')
  answerAsNpm('echo 99.0.0')
  await update()
  expect(await ask('gemini')).toBe('You said: hello')
  // Only the version comes from the list. The line has the agent's own `--acp` instead of
  // `--yolo`, and no `0` from the listed variables.
  expect(readStart()).toBe('--prefer-offline --yes @google/gemini-cli@99.0.0 --acp\n')
})
