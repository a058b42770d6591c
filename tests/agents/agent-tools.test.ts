/*
 * Checks which tools an agent gets and what it may do with them, by talking to a running backend.
 * Each test gets a temporary folder, a project in it and a backend whose settings name four tool
 * servers, three of which die, hang or flood. A test opens a thread, sends a prompt such as
 * "servers" or "use notify_user {...}", waits until the thread is idle and compares the answer,
 * the open permission requests, the recorded events or the files on disk. A thread for a custom
 * agent needs the id that the backend gave its definition.
 */
import { createHash } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import type { McpServer } from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { reviewer } from '../support/reviewer.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

const KEY = 'tools-key-8d7f6a5b'
let folder: string
let project: string
let backend: BackendClient
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-tools-'))
  project = join(folder, 'project')
  mkdirSync(project)
  // Simulates the person's browser.
  const opener = join(folder, process.platform === 'darwin' ? 'open' : 'xdg-open')
  // The script passes its first argument to fetch. Because fetch follows redirects, one call goes
  // from the sign-in address on to the redirect address with the code in it, without a page or a
  // click. The folder comes first in PATH below, so this script is found before the command of the
  // system.
  writeFileSync(opener, `#!/bin/sh\nexec "${process.execPath}" -e 'fetch(process.argv[1])' "$1"\n`, {
    mode: 0o755,
  })
  const env = { HOME: folder, PATH: `${folder}:${process.env.PATH}` }
  backend = await startAgentBackend(join(folder, 'data'), env)
  // Extra arguments pick the behaviour of the test server, and "tools" passes none. The script's
  // path is resolved from the working directory, so the tests must run from the repository root.
  const server = (id: string, ...args: string[]): McpServer => ({
    id,
    name: `The ${id}`,
    transport: {
      kind: 'stdio',
      command: process.execPath,
      args: [resolve('tests/support/mcp-server.mjs'), ...args],
      env: { TOOLS_API_KEY: KEY },
    },
  })
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const mcpServers = [
    server('tools'),
    server('dead', 'die'),
    server('stuck', 'hang'),
    server('loud', 'flood'),
  ]
  await backend.invoke('save_settings', { settings: { ...settings, mcpServers } })
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

/** Sends a prompt to a custom agent with these changes, in a new thread. */
async function askAgent(changes: Partial<AgentDefinition>, prompt: string) {
  // The merge is shallow: a given "tools" object replaces that of the reviewer as a whole, so
  // callers that change one rule spread reviewer.tools themselves.
  const definition = { ...reviewer, ...changes }
  const { id } = await backend.invoke('save_agent_definition', { definition })
  const thread = await ThreadClient.open(backend, { cwd: project, agentDefinitionId: id })
  await thread.send(prompt)
  return { id, thread, view: await thread.idle() }
}

test('an agent works without a tool server that hangs, floods or crashes, and no key is shown', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('servers')
  const answer = textOfTurn(await thread.idle())
  expect(answer).toMatch(/^Given: tools(, loud)?$/)
  // "gone" is not in the settings. The probe must still resolve and report an error under that id,
  // instead of failing for the other two as well.
  const found = await backend.invoke('probe_mcp_servers', { ids: ['tools', 'dead', 'gone'] })
  expect(found).toMatchObject({
    tools: { status: { kind: 'connected', toolCount: 3, serverName: 'Test tools', version: '1.2' } },
    dead: { status: { kind: 'error', message: expect.stringContaining('No database at •••') } },
    gone: { status: { kind: 'error' } },
  })
  // The settings hold the key, so their change event is left out. Every other event recorded so
  // far is turned into text and searched.
  expect(JSON.stringify(backend.events.filter(({ event }) => event !== 'settings:changed'))).not.toContain(
    KEY,
  )
})

/** A server that only accepts clients which signed in with PKCE. */
function startLockedServer(): Promise<{ server: Server; url: string }> {
  // Kept between two requests: /sign-in stores it and /token compares with it. Each server has its
  // own, and a second sign-in replaces the first.
  let challenge = ''
  const server = createServer((request, response) => {
    const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const { pathname, searchParams } = new URL(request.url!, origin)
    const chunks: Buffer[] = []
    request.on('data', (chunk: Buffer) => chunks.push(chunk))
    request.on('end', () => {
      const body = Buffer.concat(chunks).toString()
      const answer = (record: object, status = 200, headers = {}) =>
        response
          .writeHead(status, { 'content-type': 'application/json', ...headers })
          .end(JSON.stringify(record))
      if (pathname === '/.well-known/oauth-authorization-server')
        return answer({
          authorization_endpoint: `${origin}/sign-in`,
          token_endpoint: `${origin}/token`,
          registration_endpoint: `${origin}/register`,
        })
      if (pathname === '/register') return answer({ client_id: 'us' }, 201)
      if (pathname === '/sign-in') {
        // There is no page to fill in: the challenge is noted and the redirect goes out at once.
        // The state goes back unchanged, since an OAuth client uses it to match the answer to its
        // own request.
        challenge = searchParams.get('code_challenge')!
        const back = new URL(searchParams.get('redirect_uri')!)
        back.search = String(new URLSearchParams({ code: 'c', state: searchParams.get('state')! }))
        return response.writeHead(302, { location: back.href }).end()
      }
      if (pathname === '/token') {
        const proof = new URLSearchParams(body).get('code_verifier')!
        // In PKCE the client sends a hash at sign-in and later shows the text it was made from.
        // Only a verifier whose SHA-256 digest in base64url equals the stored challenge gets the
        // token.
        const isOurs = createHash('sha256').update(proof).digest('base64url') === challenge
        return isOurs ? answer({ access_token: KEY }) : answer({ error: 'invalid_grant' }, 400)
      }
      if (pathname !== '/mcp') return answer({}, 404)
      if (request.headers.authorization !== `Bearer ${KEY}`) return answer({}, 401)
      // A request without a body is read as an empty object, so it has neither id nor method and
      // ends at the 202 below.
      const { id, method } = JSON.parse(body || '{}') as { id?: number; method?: string }
      const result = method === 'initialize' ? { capabilities: {}, serverInfo: { name: 'Locked' } } : {}
      // Servers may also answer with an event stream.
      if (id)
        return response
          .writeHead(200, { 'content-type': 'text/event-stream' })
          .end(`event: message\ndata: ${JSON.stringify({ jsonrpc: '2.0', id, result })}\n\n`)
      response.writeHead(202).end()
    })
  })
  return new Promise(done => {
    server.listen(0, '127.0.0.1', () =>
      done({ server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp` }),
    )
  })
}
// Both servers accept the same token. If it were sent to the second one, that probe would report
// "connected" instead of "needsAuth".
test('the person signs in at a server, and only that server gets the token', async () => {
  const { server, url } = await startLockedServer()
  const other = await startLockedServer()
  try {
    // Points the single server entry at an address and probes it. The id stays "locked" for both
    // addresses, so a token bound to the id alone would fail the test.
    const use = async (address: string) => {
      const settings = (await backend.invoke('get_settings', null)) as AppSettings
      const locked = {
        id: 'locked',
        name: 'Locked',
        transport: { kind: 'http', url: address, headers: {} },
      } as const
      await backend.invoke('save_settings', { settings: { ...settings, mcpServers: [locked] } })
      return (await backend.invoke('probe_mcp_servers', { ids: ['locked'] })).locked
    }
    expect(await use(url)).toMatchObject({ status: { kind: 'needsAuth' }, authenticated: false })
    await backend.invoke('start_mcp_oauth', { serverId: 'locked' })
    const signedIn = { status: { kind: 'connected', serverName: 'Locked' }, authenticated: true }
    expect((await backend.invoke('get_mcp_statuses', null)).locked).toMatchObject(signedIn)
    expect(await use(other.url)).toMatchObject({ status: { kind: 'needsAuth' }, authenticated: false })
    expect(await use(url)).toMatchObject(signedIn)
    await backend.invoke('sign_out_mcp_server', { serverId: 'locked' })
    expect(await use(url)).toMatchObject({ status: { kind: 'needsAuth' }, authenticated: false })
  } finally {
    server.close()
    other.server.close()
  }
})

test('a drafted agent is only saved by the person, and a draft that could not be saved is refused', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const draft = async (changes: object) => {
    const given = { name: 'Bug finder', instructions: 'Find bugs.', ...changes }
    await thread.send(`use draft_agent ${JSON.stringify(given)}`)
    return textOfTurn(await thread.idle())
  }
  expect(await draft({ handle: 'orvo' })).toContain('reserved')
  expect(await draft({ skills: ['juggling'] })).toBe('There is no skill "juggling".')
  expect(await draft({ runtime: 'nobody' })).toContain('Choose from: scripted')
  expect(await draft({ inProject: true })).toContain('no project')
  // An agent can't put its draft in place of one that is there.
  const { id } = await backend.invoke('save_agent_definition', { definition: reviewer })
  // The rules "never" and "please" come back as "off" and "ask", and the handle is made from the
  // name: "Bug finder" becomes "bug-finder". The id is that of an agent which is already saved.
  const told = await draft({ id, tools: { edit: 'never', execute: 'please' }, tryTarget: 'the last commit' })
  const { definition, ...rest } = JSON.parse(told) as { definition: AgentDefinition; savedIn: string }
  expect(rest).toMatchObject({ callerThreadId: thread.threadId, tryTarget: 'the last commit' })
  expect(definition).toMatchObject({ handle: 'bug-finder', tools: { edit: 'off', execute: 'ask' } })
  // Drafting only names the path. The file appears when the definition is saved below, at that
  // same path and with an id other than the one the draft asked for.
  expect(existsSync(rest.savedIn)).toBe(false)
  const saved = await backend.invoke('save_agent_definition', { definition })
  expect([saved.path, saved.id === id]).toEqual([rest.savedIn, false])
})

test("an agent can't use disabled tools, even if it doesn't ask for permission", async () => {
  // "*" is the rule for servers that have none of their own. It turns off three of the four, and
  // the entry for "tools" overrides it.
  const { id, thread, view } = await askAgent(
    { tools: { ...reviewer.tools, mcp: { '*': 'off', tools: 'ask' } } },
    'servers',
  )
  expect(textOfTurn(view)).toBe('Given: tools')
  // Spreading the listed definition keeps its id, so the save changes the agent that the open
  // thread uses and creates no second one.
  const [saved] = (await backend.invoke('list_agent_definitions', null)).agents
  const off: AgentDefinition = {
    ...saved!,
    tools: { ...reviewer.tools, edit: 'off', execute: 'off', mcp: { '*': 'off' } },
  }
  await backend.invoke('save_agent_definition', { definition: off })
  // Open threads follow the changed rules from the next turn on.
  await thread.send('servers')
  expect(textOfTurn(await thread.idle())).toBe('Given: none')
  // The turn must end without a request and without the file: "off" blocks the edit and doesn't
  // ask first.
  await thread.send('edit NOTES.md no')
  expect((await thread.idle()).pendingPermissions).toEqual([])
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
  await thread.send('borrow')
  expect(textOfTurn(await thread.idle())).toBe('I have it.')
  await thread.send('serve')
  expect((await thread.idle()).error).toContain("ran a command, which it isn't allowed to do")
  // If the agent doesn't ask for permission for our own tools, the application does.
  await thread.send('use list_threads')
  // The turn pauses at the question, so the test waits for the request itself and not for the end
  // of the turn.
  const { pendingPermissions } = await thread.until(now => now.pendingPermissions.length === 1)
  expect(pendingPermissions[0]!.toolTitle).toBe('list_threads')
  await thread.answer(pendingPermissions[0]!.options[1]!.id)
  expect(textOfTurn(await thread.idle())).toContain('did not allow')
  // Execution is off for this agent, so this tool ends the turn with an error, while list_threads
  // was still put to the person.
  await thread.send('use run_script {"script":"x"}')
  const refused = await thread.idle()
  expect([refused.status, refused.pendingPermissions]).toEqual(['error', []])
  expect(await backend.invoke('list_agent_runs', { agentId: id, limit: 5 })).toHaveLength(1)
})

test('an agent from a project has no permissions until the person trusts it', async () => {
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
  // The agent's file says "edit: allow", yet the edit has to wait for an answer. This wait is the
  // check: it fails when no request comes.
  await thread.until(({ pendingPermissions }) => pendingPermissions.length === 1)

  // The definition in "found" is now older than the file. Waiting for the event makes sure that
  // the backend has noticed the new text before the save that must be rejected.
  writeFileSync(join(home, 'helper.md'), '---\nname: Helper\n---\nBy hand.\n')
  await backend.event('agent-definitions:changed')
  await expect(backend.invoke('save_agent_definition', { definition: found! })).rejects.toThrow(
    'changed outside',
  )
})

test("an agent's notification is shown at once, and only links to an existing place", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  const told = { title: 'Green', body: 'All 12 tests', urgency: 'high', link: 'orvo://task/shop/7' }
  await thread.send(`use notify_user ${JSON.stringify({ ...told, link: 'https://evil.test' })}`)
  expect(textOfTurn(await thread.idle())).toContain('leads nowhere')
  await thread.send(`use notify_user ${JSON.stringify(told)}`)
  await thread.idle()
  // Events of other kinds become an empty object and drop out. toMatchObject compares the length
  // of arrays too, so the notification with the refused link must not be among them.
  const heard = backend.events.flatMap(({ event, payload }) => {
    const { event: news } = (event === 'ai-session:event' ? payload : {}) as { event?: { kind: string } }
    return news?.kind === 'agent-notification' ? [news] : []
  })
  expect(heard).toMatchObject([{ notification: told }])
  const [summary] = await backend.invoke('list_ai_thread_summaries', null)
  expect(summary!.agentNotification).toMatchObject({ title: 'Green', link: told.link })
})
