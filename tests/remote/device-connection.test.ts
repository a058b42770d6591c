import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket as Socket } from 'ws'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { PairingRequest } from '@shared/contract/mobile.ts'
import { createRemoteControlService } from '../../backend/remote-control/remote-control-service.ts'
import { openBackend } from '../../backend/service.ts'
import { type Admission, RemoteConnection } from '../../ui/platform/remote/remote-connection.ts'

/** Simulates the browser for a page that was opened at this URL. */
function stubBrowser(url: string, sockets: Socket[]): Map<string, unknown> {
  const { hash, host, origin } = new URL(url)
  const stored = new Map<string, unknown>()
  const answer = (result?: unknown) => {
    const request = Object.assign(new EventTarget(), { result })
    setTimeout(() => request.dispatchEvent(new Event('success')))
    return request
  }
  const store = {
    get: (key: string) => answer(stored.get(key)),
    put: (value: unknown, key: string) => answer(stored.set(key, value)),
    delete: (key: string) => answer(stored.delete(key)),
  }
  const database = { transaction: () => ({ objectStore: () => store }), close() {} }
  vi.stubGlobal('indexedDB', { open: () => answer(database) })
  vi.stubGlobal('document', new EventTarget())
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('history', { replaceState() {} })
  vi.stubGlobal('location', { hash, host, origin, pathname: '/' })
  vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (Linux; Android 14) Chrome/120 Mobile Safari' })
  class BrowserSocket extends Socket {
    constructor(address: string) {
      super(address, { rejectUnauthorized: false, origin })
      sockets.push(this)
    }
  }
  vi.stubGlobal('WebSocket', BrowserSocket)
  return stored
}

test('a device is paired by a link, reconnects automatically, and deletes its key when removed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-remote-'))
  mkdirSync(join(folder, 'page'))
  writeFileSync(join(folder, 'page', 'index.html'), 'the page')
  vi.stubEnv('ORVO_DATA', folder)
  let finishMerge!: (answer: { result: unknown }) => void
  const merging = new Promise<{ result: unknown }>(resolve => (finishMerge = resolve))
  const asked: PairingRequest[] = []
  const backend = openBackend((event, payload) => {
    if (event === 'remote-pairing:request') asked.push(payload as PairingRequest)
  })
  const service = createRemoteControlService(
    backend,
    () => Promise.reject(new Error('Nothing is asked here.')),
    async (name, payload) => {
      if (name === 'list_skills' && payload) return { result: (payload as { photo: string }).photo.length }
      if (name === 'push_git_repository') return { error: 'Others were faster.', reason: 'pullFirst' }
      return name === 'merge_git_worktree' ? merging : { result: name }
    },
    () => null,
    { pageFolder: join(folder, 'page'), listAddresses: () => ['127.0.0.1'] },
  )
  onTestFinished(async () => {
    await service.close!()
    backend.close()
    vi.unstubAllGlobals()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const run = async <N extends CommandName>(name: N, payload: CommandPayload<N>): Promise<CommandResult<N>> =>
    (await service.handlers[name]!(payload)) as CommandResult<N>

  const sockets: Socket[] = []
  const { url } = await run('create_remote_pairing_link', null)
  const stored = stubBrowser(url, sockets)
  let admission: Admission | undefined
  let number: string | undefined
  const phone = new RemoteConnection((now, shown) => {
    admission = now
    number = shown
  })
  await expect.poll(() => admission).toBe('ready')
  expect(await phone.invoke('list_skills')).toBe('list_skills')
  await expect(phone.invoke('open_path', { path: '/' })).rejects.toThrow('on the computer itself')

  // A long request is sent in parts, and others are answered meanwhile.
  const photo = 'ü'.repeat(8 * 1024 * 1024)
  const answered: unknown[] = []
  const long = phone.invoke('list_skills', { photo }).then(length => answered.push(length))
  await phone.invoke('list_skills').then(name => answered.push(name))
  await long
  expect(answered).toEqual(['list_skills', photo.length])
  expect(sockets).toHaveLength(1)

  const heard: unknown[] = []
  phone.onEvent((event, payload) => heard.push([event, payload]))
  backend.database.documents.put('settings', 'app', {
    remoteControlPermissions: { allowGitMutations: true, allowTerminals: true },
  })
  const output = { paneId: 'a', sessionId: 's', epoch: 1, offset: 0, blocks: null }
  backend.emit('terminal:data', { ...output, data: Buffer.from('näh') })
  const data = new Uint8Array(Buffer.from('näh'))
  await expect.poll(() => heard).toContainEqual(['terminal:data', { ...output, paneId: 'elsewhere:a', data }])

  const refused = { message: 'Others were faster.', reason: 'pullFirst' }
  await expect(phone.invoke('push_git_repository')).rejects.toMatchObject(refused)

  // After the reconnect the device gets the result of an action that was sent, but has to repeat reads. Actions that never
  // arrived have failed.
  const merge = phone.invoke('merge_git_worktree')
  await phone.invoke('list_skills')
  const send = vi.spyOn(sockets.at(-1)!, 'send').mockImplementation(() => {})
  const lost = [phone.invoke('commit_git_changes'), phone.invoke('list_skills')].map(answer =>
    expect(answer).rejects.toMatchObject({ remoteTransport: true }),
  )
  const partly = phone.invoke('commit_git_changes', { photo }).catch((error: unknown) => error)
  expect(send).toHaveBeenCalled()
  sockets.at(-1)!.close()
  await expect.poll(() => phone.health.status).toBe('restarting')
  expect(await phone.invoke('commit_git_changes')).toBe('commit_git_changes')
  await expect.poll(() => phone.health).toMatchObject({ status: 'ready', generation: 2 })
  await Promise.all(lost)
  expect(await partly).toMatchObject({ isUnsent: true })
  finishMerge({ result: 'merged' })
  expect(await merge).toBe('merged')

  // After being locked a phone sends nothing through a connection that may be dead.
  vi.spyOn(sockets.at(-1)!, 'send').mockImplementation(() => {})
  Object.assign(document, { visibilityState: 'visible' })
  document.dispatchEvent(new Event('visibilitychange'))
  expect(await phone.invoke('commit_git_changes')).toBe('commit_git_changes')

  const [device] = await run('list_remote_devices', null)
  expect(device).toMatchObject({ client: { browser: 'Chrome', os: 'Android' }, isConnected: true })
  await run('remove_remote_device', { deviceId: device!.id })
  await expect.poll(() => admission).toBe('removed')
  expect(stored.size).toBe(0)

  await run('create_remote_pairing_link', null)
  phone.ask()
  await expect.poll(() => asked).toHaveLength(1)
  await expect.poll(() => number).toBe(asked[0]!.number)
  await run('respond_pairing_request', { requestId: asked[0]!.requestId, approve: true })
  await expect.poll(() => admission).toBe('ready')
})
