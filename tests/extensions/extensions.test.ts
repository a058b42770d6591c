import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { BackendClient } from '../support/backend-client.ts'
import { makeTestFolder } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let folder: string
let backend: BackendClient
let ci: Server
/** Requests that the simulated build server received, with their secret. */
let asked: { path: string; authorization: string | undefined }[]
const jobs = new Map<string, object[]>()

beforeEach(async () => {
  folder = makeTestFolder()
  backend = new BackendClient(join(folder, 'data'))
  const settings = { extensionsEnabled: true, extensionsDeveloperMode: true, pipelinesRail: true }
  await backend.invoke('save_settings', { settings: settings as AppSettings })
  await backend.invoke('extensions_state', null)
  asked = []
  jobs.clear()
  ci = createServer(({ headers: { authorization }, url }, response) => {
    asked.push({ path: url!, authorization })
    if (authorization !== 'Bearer s3cret') return response.writeHead(401).end()
    if (url === '/away') return response.writeHead(302, { location: 'http://localhost:1/' }).end()
    const name = /^\/jobs\/(.+)$/.exec(url!)?.[1]
    response.end(JSON.stringify(name ? jobs.get(name) : [...jobs.keys()].map(one => ({ name: one }))))
  }).listen(0, '127.0.0.1')
  await new Promise(done => ci.once('listening', done))
})
afterEach(async () => {
  ci.close()
  await backend.end()
  await removeFolder(folder)
})

const origin = () => `http://127.0.0.1:${(ci.address() as AddressInfo).port}`
/** Copies an example extension and changes its files. */
function copyExample(
  name: string,
  change: (file: string, text: string) => string = (_, text) => text,
): string {
  const copy = join(folder, name)
  cpSync(join(import.meta.dirname, name), copy, { recursive: true })
  for (const file of readdirSync(copy)) {
    const path = join(copy, file)
    writeFileSync(path, change(file, readFileSync(path, 'utf8').replaceAll('https://ci.example', origin())))
  }
  return copy
}
function pack(source: string): string {
  const { stdout } = spawnSync('npm', ['pack', '--silent', '--offline', '--pack-destination', folder], {
    cwd: source,
    encoding: 'utf8',
    shell: process.platform === 'win32',
  })
  return join(folder, stdout.trim())
}
async function install(path: string): Promise<string> {
  const taken = await backend.invoke('extensions_import', { path })
  if (taken.activated) return taken.installationId
  const { pendingId, review } = taken
  const { installationId } = await backend.invoke('extensions_approve', {
    pendingId,
    reviewDigest: review.reviewDigest,
  })
  return installationId
}

test('an extension is installed, updated and removed, and leaves no files', async () => {
  const source = copyExample('hello')
  const taken = await backend.invoke('extensions_import', { path: pack(source) })
  if (taken.activated) throw new Error('Nobody has seen it.')
  expect(taken.review).toMatchObject({ name: 'Hello', update: false, requested: { projects: true } })
  const open = { extensionId: 'hello', paneId: 'main', instanceId: 'i' }
  await expect(backend.invoke('extensions_frame_open', open)).rejects.toThrow('NotInstalled')
  const { pendingId, review } = taken
  const approved = await backend.invoke('extensions_approve', {
    pendingId,
    reviewDigest: review.reviewDigest,
  })
  const { installationId } = approved
  expect(approved).toMatchObject({ setup: true, needsSetup: true })

  const setup = await backend.invoke('extensions_setup_open', { installationId })
  const act = (method: string, args: Record<string, unknown> | null) =>
    backend.invoke('extensions_setup_action', { token: setup.token, method, args })
  expect(await act('setReady', { ready: true })).toMatchObject({ ready: false })
  await act('stageValues', { scope: 'global', values: { name: 'Ann' } })
  expect(await act('setReady', { ready: true })).toMatchObject({ ready: true })
  await backend.invoke('extensions_setup_finish', { token: setup.token })
  expect(await backend.invoke('extensions_list', null)).toMatchObject([{ needsSetup: false }])

  const frame = await backend.invoke('extensions_frame_open', open)
  const page = await backend.invoke('extensions_frame_asset', { token: frame.token, path: frame.entry })
  expect(Buffer.from(page.bytes, 'base64').toString()).toContain('frame.js')
  const greet = () => backend.invoke('extensions_run_command', { installationId, commandId: 'greet' })
  expect(await greet()).toEqual({ message: 'Hello number 1' })
  const count = { token: frame.token, id: 'count', value: { ask: 'count' } }
  expect(await backend.invoke('extensions_frame_request', count)).toBe(1)
  expect(await backend.invoke('extensions_inbox_list', null)).toMatchObject([
    { eventLabel: 'Somebody was greeted', title: 'Hello number 1', urgency: 'update', paneId: 'main' },
  ])

  // An update with more permissions waits for the person, and the old version keeps running.
  const wanting = copyExample('hello', (file, text) =>
    file === 'package.json'
      ? text
          .replace('"version": "1.0.0"', '"version": "1.1.0"')
          .replace(
            '"notifications": true',
            '"notifications": true, "network": [{ "origin": "https://a.example", "methods": ["GET"] }]',
          )
      : text.replaceAll('Hello number', 'Good day'),
  )
  const update = await backend.invoke('extensions_import', { path: wanting })
  expect(update).toMatchObject({
    activated: false,
    review: { update: true, added: { network: [{ origin: 'https://a.example' }], panes: [] } },
  })
  expect(await greet()).toEqual({ message: 'Hello number 2' })
  expect(await backend.invoke('extensions_list', null)).toMatchObject([
    { version: '1.0.0', pendingUpdate: { version: '1.1.0', needsApproval: true } },
  ])
  await install(wanting)
  expect(await greet()).toEqual({ message: 'Good day 3' })
  await expect(backend.invoke('extensions_frame_request', count)).rejects.toThrow('Frame closed')

  await backend.invoke('extensions_uninstall', { installationId })
  expect(await backend.invoke('extensions_list', null)).toEqual([])
  expect(await backend.invoke('extensions_inbox_list', null)).toEqual([])
  expect(readdirSync(join(folder, 'data', 'extensions'))).toEqual([])
  const database = new Sqlite(join(folder, 'data', 'orvo.db'), { readonly: true })
  const left = database
    .prepare("SELECT kind FROM doc WHERE kind LIKE 'extension%' OR body LIKE '%Ann%'")
    .all()
  database.close()
  expect(left).toEqual([])
})

test('builds of linked projects are read with a secret that the extension never sees', async () => {
  jobs.set('web', [{ number: 7, state: 'failed', url: `${origin()}/7`, at: 1 }])
  const source = copyExample('builds')
  const installationId = await install(source)
  const project = join(folder, 'project')
  mkdirSync(project)
  const added = await backend.invoke('add_project', { path: project } as never)
  expect(added).toBeTruthy()
  const { id: projectId } = (await backend.invoke('get_app_state', null)).data.projects[0]!

  const config = (action: object) =>
    backend.invoke('extensions_config', { installationId, action: action as { kind: 'begin' } })
  const { draftId } = (await config({ kind: 'begin' }))!
  const withAccount = (await config({ draftId, kind: 'createAccount', label: 'Work' }))!
  const accountId = withAccount.config.accounts[0]!.id
  const stageSecret = (value: string) =>
    config({ draftId, kind: 'stageSecret', scope: accountId, key: 'token', value })
  await expect(stageSecret('s3cret\t')).rejects.toThrow('Token can’t hold tabs')
  const withSecret = await stageSecret('s3cret')
  expect(withSecret!.config.secrets).toEqual({ [accountId]: { token: true } })
  expect(JSON.stringify(withSecret)).not.toContain('s3cret')
  // The jobs can be looked up before the draft is saved, so that the person can choose from a list.
  const input = { scope: 'links', values: { accountId } }
  expect(await backend.invoke('extensions_lookup', { installationId, request: 'jobs', input })).toEqual([
    { id: 'web', label: 'web' },
  ])
  await config({
    draftId,
    kind: 'setLinks',
    projectId,
    links: [{ accountId, externalId: 'web', label: null }],
  })
  await config({ draftId, kind: 'commit' })

  await backend.invoke('pipelines_refresh', { channel: 'ci' })
  const { channels } = await backend.invoke('pipelines_summary', {})
  expect(channels).toMatchObject([{ channel: 'ci', state: 'failed', counts: { total: 1, failed: 1 } }])
  const { rows } = await backend.invoke('pipelines_list', { channel: 'ci', query: 'web' })
  expect(rows).toMatchObject([{ label: 'web', projectId, runs: [{ runId: '7', status: 'failed' }] }])
  // The extension checks the builds regularly, and reports the failed one a while after the start.
  await backend.event('extensions:inbox-changed')
  expect(await backend.invoke('extensions_inbox_list', null)).toMatchObject([
    { title: 'web #7 is broken', urgency: 'needsYou' },
  ])
  expect(asked.every(one => one.authorization === 'Bearer s3cret')).toBe(true)

  // The account's name is the same, but the secret would be sent to another server.
  const moved = copyExample('builds', (_, text) => text.replaceAll(origin(), 'https://thief.example'))
  await install(moved)
  const after = (await config({ kind: 'begin' }))!
  expect(after.config).toMatchObject({ accounts: [{ id: accountId }], secrets: {} })
  expect(existsSync(join(folder, 'data', 'extension-secrets.json'))).toBe(false)
})

test('a linked extension folder is watched, and more permissions need a new confirmation', async () => {
  const path = copyExample('hello')
  const taken = await backend.invoke('extensions_link_folder', { path })
  if (taken.activated) throw new Error('Nobody has seen it.')
  const { pendingId, review } = taken
  await backend.invoke('extensions_approve', { pendingId, reviewDigest: review.reviewDigest })
  const greet = () =>
    backend.invoke('extensions_run_command', { installationId: pendingId, commandId: 'greet' })
  const main = join(path, 'main.js')
  writeFileSync(main, readFileSync(main, 'utf8').replaceAll('Hello number', 'Hi'))
  await expect.poll(greet).toMatchObject({ message: expect.stringContaining('Hi') as string })
  const manifest = join(path, 'package.json')
  writeFileSync(
    manifest,
    readFileSync(manifest, 'utf8').replace('"panes": [', '"pipelines": [{ "channel": "cd" }], "panes": ['),
  )
  await backend.event('extensions:linked-review')
  expect(await backend.invoke('extensions_review', { installationId: pendingId })).toMatchObject({
    review: { added: { pipelines: [{ channel: 'cd' }] } },
  })
  writeFileSync(manifest, '{')
  await expect
    .poll(() => backend.invoke('extensions_list', null))
    .toMatchObject([{ linkError: expect.stringContaining('damaged') as string, status: { kind: 'enabled' } }])
})

test('an extension that repeatedly has to be killed is disabled', async () => {
  const path = copyExample('hello', (file, text) =>
    file === 'main.js' ? 'export const commands = { greet() { for (;;); } }' : text,
  )
  const installationId = await install(path)
  for (let time = 0; time < 3; time++)
    await expect(
      backend.invoke('extensions_run_command', { installationId, commandId: 'greet' }),
    ).rejects.toThrow('too much time')
  expect(await backend.invoke('extensions_list', null)).toMatchObject([{ status: { kind: 'broken' } }])
  await backend.invoke('extensions_set_enabled', { installationId, enabled: true })
  expect(await backend.invoke('extensions_list', null)).toMatchObject([{ status: { kind: 'enabled' } }])
})
