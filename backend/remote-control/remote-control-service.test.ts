/*
 * Tests the remote control service through real TLS and WebSocket connections, with a real backend
 * in a temporary folder. The desktop's side is played by run, which calls handlers directly, and
 * the phone's side by connect, which returns a page that can pair, sign in or say anything. Many
 * tests start with pair, which goes through a whole pairing and leaves the page connected. What
 * reaches the desktop is collected in events, and what a page gets carried out in asked. Both are
 * emptied before each test, which also gets its own backend and service.
 */
import { createHmac, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { get } from 'node:https'
import { createConnection, createServer, Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { connect as connectSecurely } from 'node:tls'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { type DeviceKey, pairingText, REFUSED, signInText } from '@shared/remote-control/handshake.ts'
import { type Ask, type Invoke, openBackend, type RunningBackend, type Service } from '../service.ts'
import type { Certificate } from './certificate.ts'
import { listOwnAddresses } from './own-names.ts'
import { createRemoteControlService } from './remote-control-service.ts'

const ADDRESS = '127.0.0.1'
/**
 * Vitest moves vi.mock above the imports, so the object that its factory uses has to be hoisted
 * too. The mocked functions read the fields at each call, so a test can change them at any time.
 * The changes stay for later tests, because beforeEach doesn't reset them.
 */
const computer = vi.hoisted(() => ({ name: 'Annas-MacBook.local', networks: {} }))
vi.mock('node:os', async load => ({
  ...(await load<object>()),
  hostname: () => computer.name,
  networkInterfaces: () => computer.networks,
}))
let backend: RunningBackend
let service: Service
let events: [string, unknown][]
let addresses: string[]
/**
 * Names of the commands that were passed on to be carried out. If it is empty, no request of a
 * page got that far.
 */
const asked: string[] = []
const run = async <N extends CommandName>(name: N, payload: CommandPayload<N>): Promise<CommandResult<N>> =>
  (await service.handlers[name]!(payload)) as CommandResult<N>

beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'remote-'))
  mkdirSync(join(folder, 'page', 'assets'), { recursive: true })
  writeFileSync(join(folder, 'page', 'index.html'), 'the page')
  // Lies next to the page folder, so a path that climbs out of it would find a real file. Without
  // it, the 404s in the test of such paths would prove nothing.
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  vi.stubEnv('ORVO_DATA', folder)
  events = []
  addresses = [ADDRESS]
  asked.length = 0
  backend = openBackend((event, payload) => void events.push([event, payload]))
  // The result is the name of the command, so that a test can match an answer to its request.
  const ask: Ask = async name => {
    asked.push(name)
    return { result: name }
  }
  // The addresses come from a function that reads the variable anew, so a test changes the network
  // by setting addresses and calling retry_remote_control_connection.
  const options = { pageFolder: join(folder, 'page'), listAddresses: () => addresses }
  service = createRemoteControlService(backend, (async () => null) as Invoke, ask, () => null, options)
  // The service uses the backend until it is closed, so the order matters. The folder can go once
  // both are done with it.
  onTestFinished(async () => {
    await service.close!()
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true })
  })
})

interface Phone {
  key: DeviceKey
  privateKey: KeyObject
}
function makePhone(): Phone {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const { x, y } = publicKey.export({ format: 'jwk' }) as Required<DeviceKey>
  return { key: { x, y }, privateKey }
}
const client = { browser: 'Chrome', os: 'Android' }
/**
 * Read at each call, because every test has another backend.
 */
const certificateOf = () => backend.database.documents.get<Certificate>('remote-control', 'authority')!.cert

/**
 * Returns once the first message, which brings the nonce, has arrived. If the server turns down
 * the upgrade, this rejects with its status, such as 401. With another localAddress, the
 * connection seems to come from another device.
 */
async function connect(
  link: string,
  headers: { origin?: string; host?: string } = {},
  localAddress = ADDRESS,
) {
  const { host, origin } = new URL(link)
  // The headers are spread last, so an origin given there replaces that of the link.
  const socket = new WebSocket(`wss://${host}/remote`, {
    ca: certificateOf(),
    // The certificate still has to come from the authority, but the name in it isn't compared with
    // the address.
    checkServerIdentity: () => undefined as never,
    origin,
    headers,
    localAddress,
    ...headers,
  })
  const heard: Record<string, unknown>[] = []
  socket.on('message', data => heard.push(JSON.parse((data as Buffer).toString())))
  const closed = new Promise<number>(resolve => socket.on('close', resolve))
  // The listener that fills heard was added earlier and runs first, so heard[0] exists when this
  // resolves. The error listener stays, which keeps a later error from being thrown as unhandled.
  await new Promise((resolve, reject) => socket.on('message', resolve).on('error', reject))
  const { nonce } = heard[0] as { nonce: string }
  // A string is sent as it is, so that tests can send what isn't valid JSON.
  const say = (message: unknown) =>
    socket.send(typeof message === 'string' ? message : JSON.stringify(message))
  return {
    closed,
    heard,
    say,
    leave: () => socket.close(),
    // The ws library answers a ping by calling this method. Replacing it keeps the page silent
    // towards pings, while its messages still go out.
    ignorePings: () => void (socket.pong = () => {}),
    pair(secret: string, { key }: Phone) {
      // The key of the HMAC is the decoded 16 bytes and not their text, as in PairingSecret.
      const bytes = Buffer.from(secret, 'base64url')
      const proof = createHmac('sha256', bytes)
        .update(pairingText(nonce, origin, key))
        .digest('base64')
      say({ pair: { key, proof, client } })
    },
    // The text can be replaced, to sign for another origin or nonce with a valid key.
    signIn(device: string, { privateKey }: Phone, text = signInText(nonce, origin, device)) {
      const signature = sign('sha256', Buffer.from(text), { key: privateKey, dsaEncoding: 'ieee-p1363' })
      say({ device, signature: signature.toString('base64') })
    },
    async ready(): Promise<string> {
      const ready = () => heard.find(message => 'ready' in message) as { ready: { device: string } }
      await expect.poll(ready).toBeTruthy()
      return ready().ready.device
    },
  }
}
/**
 * The secret is in the fragment, which browsers don't send to the server. A link that ends in
 * #pair=abc gives abc.
 */
const secretOf = (url: string) => new URL(url).hash.slice('#pair='.length)
async function pair(phone = makePhone()) {
  const { url } = await run('create_remote_pairing_link', null)
  const page = await connect(url)
  page.pair(secretOf(url), phone)
  return { url, phone, page, device: await page.ready() }
}
/**
 * A TCP connection is enough to tell, so neither TLS nor a nonce is involved.
 */
const isListening = (url: string) =>
  new Promise<boolean>(resolve => {
    const socket = createConnection(Number(new URL(url).port), ADDRESS)
    socket.on('connect', () => resolve(true)).on('error', () => resolve(false))
    socket.on('connect', () => socket.destroy())
  })

test('listens only while a device may connect', async () => {
  const state = async () => (await run('get_remote_control_connection_status', null)).state
  expect(await state()).toBe('signedOut')
  const { url } = await run('create_remote_pairing_link', null)
  expect(await isListening(url)).toBe(true)
  await run('cancel_remote_pairing_link', null)
  expect([await isListening(url), await state()]).toEqual([false, 'signedOut'])
  // From here on a device is paired, so the port has to stay open without a link, until that
  // device is removed.
  const paired = await pair()
  await run('cancel_remote_pairing_link', null)
  expect([await isListening(paired.url), await state()]).toEqual([true, 'connected'])
  await run('remove_remote_device', { deviceId: paired.device })
  expect(await isListening(paired.url)).toBe(false)
})

test('a paired device signs in with its key, gets answers, and is disconnected when it is removed', async () => {
  const { url, phone, device } = await pair()
  expect(events).toContainEqual(['remote-pairing:redeemed', { atMs: expect.any(Number), client }])
  const page = await connect(url)
  page.signIn(device, phone)
  await page.ready()
  page.say({ id: 1, name: 'list_skills' })
  // This command and the next aren't for devices, so both have to end in an error and must not
  // show up in asked.
  page.say({ id: 2, name: 'open_path', payload: { path: '/' } })
  page.say({ id: 3, name: 'remove_remote_device', payload: { deviceId: device } })
  // Leaves out messages without an id, such as the nonce, ready and events. An id of 0 would be
  // dropped as well, so the requests count from 1.
  const answers = () => page.heard.filter(({ id }) => id)
  await expect.poll(() => answers().length).toBe(3)
  expect(answers()).toContainEqual({ id: 1, result: 'list_skills' })
  expect(answers().filter(answer => 'error' in answer)).toHaveLength(2)
  expect(asked).toEqual(['list_skills'])
  backend.emit('skills:changed', null)
  await expect.poll(() => page.heard.at(-1)).toMatchObject({ event: 'skills:changed' })

  await run('remove_remote_device', { deviceId: device })
  // Taken after the removal and before the event, so an event that still reaches the removed
  // device would raise the count.
  const count = page.heard.length
  backend.emit('skills:changed', null)
  expect(await page.closed).toBe(REFUSED)
  expect(page.heard).toHaveLength(count)
  // Pairing another phone makes sure that something listens. The removed one can then connect, and
  // is turned away because of its id and key.
  const other = await pair()
  const again = await connect(other.url)
  again.signIn(device, phone)
  expect(await again.closed).toBe(REFUSED)
})

type Page = Awaited<ReturnType<typeof connect>>
type Attack = (page: Page, known: Awaited<ReturnType<typeof pair>>, secret: string) => void
// Each case gets a new connection, a phone that is already paired, and the secret of a second link
// that is still unused.
test.each<[title: string, attack: Attack]>([
  ['a link that was used', (page, { url }) => page.pair(secretOf(url), makePhone())],
  ['a link that was guessed', page => page.pair('AAAAAAAAAAAAAAAAAAAAAA', makePhone())],
  [
    'a key that is none',
    (page, _, secret) => page.pair(secret, { ...makePhone(), key: { x: 'AA', y: 'AA' } }),
  ],
  ['the id of a device without its key', (page, { device }) => page.signIn(device, makePhone())],
  [
    'a signature for another place',
    (page, { device, phone }) => page.signIn(device, phone, signInText('', 'https://evil.test', device)),
  ],
  ['a command before anything else', page => page.say({ id: 1, name: 'get_app_state' })],
  ['a flood before signing in', page => page.say('x'.repeat(100_000))],
  ['what is no message', page => page.say('{')],
])('%s admits nobody', async (_, attack) => {
  const known = await pair()
  const { url } = await run('create_remote_pairing_link', null)
  const page = await connect(url)
  attack(page, known, secretOf(url))
  await page.closed
  // The one message is the nonce, so the page got no reply at all. Likewise, the one device in the
  // list is the phone that was paired beforehand.
  expect(page.heard).toHaveLength(1)
  expect(await run('list_remote_devices', null)).toHaveLength(1)
  expect(asked).toEqual([])
})

test("a device can't fill the memory with requests that wait for its answer to a ping", async () => {
  // No further ping becomes due, so only the requests can end the connection.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { page } = await pair()
  const now = vi.spyOn(Date, 'now')
  onTestFinished(() => now.mockRestore())
  // Worked out before the clock is replaced, since calling Date.now inside the mock would call the
  // mock again. The jump makes the connection look silent for 22 seconds, so requests have to wait
  // for an answer to a ping.
  const late = Date.now() + 22_000
  now.mockImplementation(() => late)
  page.ignorePings()
  const long = 'a'.repeat(1024 * 1024)
  // That is about 20 MB in all. The page never answers the ping, so the service would have to hold
  // all of it.
  for (let id = 0; id < 20; id++) page.say({ id, name: 'list_skills', payload: long })
  // The code 1006 is reported if a connection ends without a close frame.
  expect(await page.closed).toBe(1006)
  expect(asked).toEqual([])
})

test('requests that a page gave up while it was offline are not carried out later', async () => {
  const { page, phone, url, device } = await pair()
  const now = vi.spyOn(Date, 'now')
  onTestFinished(() => now.mockRestore())
  const late = Date.now() + 22_000
  now.mockImplementation(() => late)
  // Both requests are on their way before the page leaves. Their results are looked for only after
  // the next sign-in, so that carrying them out late would be noticed.
  page.say({ id: 1, name: 'list_skills' })
  page.say({ id: 2, name: 'list_skills' })
  page.leave()
  await page.closed
  const next = await connect(url)
  next.signIn(device, phone)
  await next.ready()
  expect(asked).toEqual([])

  // After another 22 seconds, this page does answer pings, so its request is carried out. Waiting
  // by itself loses no request.
  now.mockImplementation(() => late + 22_000)
  next.say({ id: 3, name: 'list_skills' })
  await expect.poll(() => next.heard).toContainEqual({ id: 3, result: 'list_skills' })
  next.leave()
})

test('an error on this side does not make a paired device delete its pairing', async () => {
  const { device, phone, url } = await pair()
  const page = await connect(url)
  // Replaces the getter, so any access to the database during the sign-in fails.
  const broken = vi.spyOn(backend, 'database', 'get').mockImplementation(() => {
    throw new Error('being repaired')
  })
  page.signIn(device, phone)
  const code = await page.closed
  // Restored before the check, so that closing the service and backend afterwards finds a working
  // database even if the check fails.
  broken.mockRestore()
  expect(code).not.toBe(REFUSED)
})

test('a pairing link expires after some time or a few wrong attempts', async () => {
  const { url } = await run('create_remote_pairing_link', null)
  // Five wrong proofs reach MAX_TRIES. Each needs its own connection, because a wrong proof closes
  // it.
  for (let n = 0; n < 5; n++) {
    const page = await connect(url)
    page.pair('AAAAAAAAAAAAAAAAAAAAAA', makePhone())
    await page.closed
  }
  expect(events.at(-1)).toEqual(['remote-pairing:link-ended', null])
  const again = await run('create_remote_pairing_link', null)
  expect(again.url).not.toBe(url)
  const late = await connect(again.url)
  // The secret of the ended link must not work for the new one, even though the service listens
  // again.
  late.pair(secretOf(url), makePhone())
  expect(await late.closed).toBe(REFUSED)
  const { url: next } = await run('create_remote_pairing_link', null)
  const page = await connect(next)
  // The link was made a moment earlier, so this time is at or past its expiresAtMs. Reaching it
  // exactly is enough, because isOpen asks for a smaller time.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 5 * 60_000)
  onTestFinished(() => void vi.restoreAllMocks())
  page.pair(secretOf(next), makePhone())
  expect(await page.closed).toBe(REFUSED)
})

test('silent connections are closed, and one address cannot use up all connections', async () => {
  const { url } = await run('create_remote_pairing_link', null)
  // Has to come before connect, so that the timer of the connection is a fake one. Nothing else is
  // faked, so sockets go on working while ten seconds pass at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const silent = await connect(url)
  vi.advanceTimersByTime(10_000)
  // The code isn't REFUSED. A paired phone that was locked meanwhile would otherwise delete its key.
  expect(await silent.closed).not.toBe(REFUSED)
  vi.useRealTimers()

  const sockets = Array.from({ length: 40 }, () => createConnection(Number(new URL(url).port), ADDRESS))
  onTestFinished(() => sockets.forEach(socket => socket.destroy()))
  const shut = new Set<unknown>()
  // A connection that is shut by the server may end with an error, which would be thrown if
  // nothing listened for it.
  for (const socket of sockets) socket.on('error', () => {}).on('close', () => shut.add(socket))
  // Up to 24 connections from one address may stay, so at least 16 of the 40 have to be closed.
  await expect.poll(() => shut.size).toBeGreaterThanOrEqual(40 - 24)
  sockets.forEach(socket => socket.destroy())
  // Once connections are closed, there is room for new ones.
  await expect.poll(() => shut.size).toBe(40)
  // Comes from the same address as the 40, so it works only if closed connections are no longer
  // counted.
  const late = await connect(url)
  late.pair(secretOf(url), makePhone())
  await late.ready()
})

test('incomplete requests time out, and a flood of connections keeps out no paired device', async () => {
  const { url, page, phone, device } = await pair()
  const port = Number(new URL(url).port)
  // Data has to be read for the socket to reach its end, so resume throws it away. Errors are
  // ignored, because a close follows them anyway.
  const ended = (socket: Socket) =>
    new Promise(resolve =>
      socket
        .resume()
        .on('error', () => {})
        .on('close', resolve),
    )
  // The empty line that ends the headers is never sent, so the request stays incomplete. The other
  // socket below doesn't even begin with TLS.
  const half = connectSecurely({ port, host: ADDRESS, rejectUnauthorized: false }, () =>
    half.write(`GET / HTTP/1.1\r\nHost: ${new URL(url).host}\r\n`),
  )
  await Promise.all([ended(half), ended(createConnection(port, ADDRESS))])

  const gone: unknown[] = []
  for (let n = 0; n < 200; n++) {
    const localAddress = `127.0.1.${1 + (n % 20)}`
    const socket = createConnection({ port, host: ADDRESS, localAddress })
    onTestFinished(() => void socket.destroy())
    void ended(socket).then(() => gone.push(socket))
  }
  const own = await connect(url)
  own.signIn(device, phone)
  await own.ready()
  // Of the 200, at most 120 may be left.
  expect(gone.length).toBeGreaterThanOrEqual(80)
  // The page from before the flood must still be served, besides the new connection of the same
  // phone.
  page.say({ id: 1, name: 'list_skills' })
  await expect.poll(() => page.heard.at(-1)).toMatchObject({ id: 1 })
})

test('the port is kept while devices are paired, even if another program uses it', async () => {
  const { url, device } = await pair()
  // Without an address the service stops listening, which frees the port for the other program.
  addresses = []
  await run('retry_remote_control_connection', null)
  const other = createServer()
  onTestFinished(() => void other.close())
  await new Promise<void>(resolve => other.listen(Number(new URL(url).port), ADDRESS, resolve))
  addresses = [ADDRESS]
  const { state, lastError } = await run('retry_remote_control_connection', null)
  // The service reports the problem and doesn't move to another port, since the paired phone knows
  // the old one.
  expect([state, lastError]).toEqual(['disconnected', expect.stringContaining('in use by another program')])
  // Once no device is paired, nobody depends on the port, so the next link may have another.
  await run('remove_remote_device', { deviceId: device })
  expect((await run('create_remote_pairing_link', null)).url).not.toContain(new URL(url).host)
})

test('if Windows has reserved the port, a phone is paired by one that Windows never reserves', async () => {
  const reserved = 50_123
  // Stored before the first link is made, so that the service tries this port first.
  backend.database.documents.put('remote-control', 'port', reserved)
  const listen = vi.spyOn(Server.prototype, 'listen')
  onTestFinished(() => listen.mockRestore())
  // Replaces a single call. The next attempt to listen is real, and can succeed on another port.
  listen.mockImplementationOnce(function (this: Server, port) {
    expect(port).toBe(reserved)
    // A real server also reports this after listen has returned. An error emitted at once could
    // come before the caller listens for it.
    setImmediate(() => this.emit('error', Object.assign(new Error('listen EACCES'), { code: 'EACCES' })))
    return this
  })
  const { url } = await pair()
  // By default, Windows hands out ports from 49,152 on for short use, and reserves ranges there.
  // The stored 50,123 is among them, and a port below 32,768 isn't.
  expect(Number(new URL(url).port)).toBeLessThan(32_768)
})

test('the first address is one of the home network, and a phone can also connect through a VPN', () => {
  const at = (address: string, mac: string, netmask = '255.255.255.0') => [
    { address, mac, netmask, family: 'IPv4', internal: false },
  ]
  // The VPN is listed first but has the netmask of a single address, so it is sorted behind WLAN.
  // Ethernet 3 is left out by its hardware address, and the other three by the beginning of their
  // names, whatever the case of the letters.
  computer.networks = {
    'Office VPN': at('10.8.0.6', '00:05:9a:3c:7a:00', '255.255.255.255'),
    'Ethernet 3': at('192.168.56.1', '0a:00:27:00:00:0f'),
    'VMware Network Adapter VMnet8': at('192.168.80.1', '00:50:56:c0:00:08'),
    'VirtualBox Host-Only Network': at('192.168.57.1', '0a:00:27:00:00:10'),
    'vEthernet (WSL)': at('172.20.0.1', '00:15:5d:11:22:33'),
    WLAN: at('192.168.178.20', '3c:22:fb:11:22:33'),
  }
  expect(listOwnAddresses()).toEqual(['192.168.178.20', '10.8.0.6'])
})

test('other websites, and foreign host names that point here, get nothing', async () => {
  const { url } = await run('create_remote_pairing_link', null)
  const { port } = new URL(url)
  await expect(connect(url, { origin: 'https://evil.test' })).rejects.toThrow('401')
  // Here host and origin agree, as they do if a foreign name resolves to this computer. Comparing
  // them with each other isn't enough, so the host itself has to be one that the service knows.
  const host = `evil.test:${port}`
  await expect(connect(url, { host, origin: `https://${host}` })).rejects.toThrow('401')
  const read = (path: string, headers = {}) =>
    new Promise<[number | undefined, string]>((resolve, reject) => {
      const trust = { ca: certificateOf(), checkServerIdentity: () => undefined }
      // The path is given apart from the host, because Node then sends it unchanged. Parsing it as
      // part of a URL would resolve the dots before the server sees them.
      const options = { ...trust, host: ADDRESS, port, path, headers }
      get(options, answer => {
        answer.resume()
        resolve([answer.statusCode, String(answer.headers['content-security-policy'])])
      }).on('error', reject)
    })
  const [status, policy] = await read('/')
  expect([status, policy]).toEqual([200, expect.stringContaining("frame-ancestors 'none'")])
  // The pattern stops at the semicolon, because style-src does allow unsafe-inline.
  expect(policy).not.toMatch(/script-src[^;]*unsafe-inline/)
  expect((await read('/', { host }))[0]).toBe(421)
  // The first, second and last become /secret.txt, which the page folder doesn't have. The third
  // keeps its encoded slashes and fails the check of the path.
  for (const path of [
    '/../secret.txt',
    '/%2e%2e/secret.txt',
    '/assets/..%2f..%2fsecret.txt',
    '/assets/.././../secret.txt',
  ])
    expect((await read(path))[0]).toBe(404)
})

const readFingerprint = (url: string) =>
  new Promise<string>(done => {
    const { hostname: host, port } = new URL(url)
    // Accepts any certificate, because the point is to read the one that is shown. It has to be
    // read before the socket is destroyed.
    const socket = connectSecurely({ host, port: Number(port), rejectUnauthorized: false }, () => {
      done(socket.getPeerCertificate().fingerprint256)
      socket.destroy()
    })
  })

test('a device without a link can ask for access, and the person decides', async () => {
  const { url } = await run('create_remote_pairing_link', null)
  const [one, two] = [await connect(url), await connect(url)]
  // The angle brackets are removed by readClient, so the person is shown Chrome b.
  one.say({ ask: { key: makePhone().key, client: { browser: 'Chrome <b>', os: 'Android' } } })
  await expect.poll(() => events.at(-1)?.[0]).toBe('remote-pairing:request')
  const { client: shown, requestId } = events.at(-1)![1] as { client: unknown; requestId: string }
  expect(shown).toEqual({ browser: 'Chrome b', os: 'Android' })
  // Comes from the same address as the first request, which is still waiting, so it is refused
  // without asking the person.
  two.say({ ask: { key: makePhone().key, client } })
  expect(await two.closed).toBe(REFUSED)
  // While a stranger's request is waiting, another address can still make one.
  const own = await connect(url, {}, '127.0.0.2')
  own.say({ ask: { key: makePhone().key, client } })
  const other = () => (events.at(-1)![1] as { requestId: string }).requestId
  await expect.poll(other).not.toBe(requestId)
  // Both devices have the same name, so only the number tells them apart.
  const { fingerprint, number } = events.at(-1)![1] as { fingerprint: string; number: string }
  expect(number).toMatch(/^\d{3} \d{3}$/)
  // Somebody in the middle could pass the number on, but has another certificate.
  expect(fingerprint).toMatch(/^([\dA-F]{2} ){7}[\dA-F]{2}$/)
  const shownByBrowser = await readFingerprint(url)
  // The browser separates all 32 bytes by colons. The person is shown the first eight, separated
  // by spaces.
  expect(shownByBrowser.replaceAll(':', ' ').startsWith(fingerprint)).toBe(true)
  // Each page is told its own number, so the person can compare the screens.
  expect([own.heard.at(-1), one.heard.at(-1)]).toEqual([
    { number },
    { number: expect.not.stringMatching(number) },
  ])
  await run('respond_pairing_request', { requestId, approve: false })
  expect(await one.closed).toBe(REFUSED)
  // Looks up the last event once more, so this works as long as the refusal above adds no event.
  await run('respond_pairing_request', { requestId: other(), approve: true })
  expect(await own.ready()).toMatch(/^[\da-f]{24}$/)
  await run('create_remote_pairing_link', null)
  const three = await connect(url)
  three.say({ ask: { key: makePhone().key, client } })
  await expect.poll(() => events.at(-1)?.[0]).toBe('remote-pairing:request')
  await run('respond_pairing_request', { ...(events.at(-1)![1] as { requestId: string }), approve: false })
  expect(await three.closed).toBe(REFUSED)
  // Of the four requests in this test, the approved one alone leaves a device.
  expect(await run('list_remote_devices', null)).toHaveLength(1)
})

test('a device that was not used for a month has to be paired again', async () => {
  const { device, page, url } = await pair()
  const { documents } = backend.database
  // Sets the last use to 1970, and keeps the other fields as they are.
  const forgetUse = () =>
    documents.put('remote-device', device, {
      ...documents.get<object>('remote-device', device),
      lastSeenAtMs: 0,
    })
  // The retry is what makes the service look for devices that were unused for too long. The result
  // has one entry for each device that is left.
  const look = async () => {
    forgetUse()
    await run('retry_remote_control_connection', null)
    return (await run('list_remote_devices', null)).map(({ isConnected }) => isConnected)
  }
  // A connected device is kept, however old its last use seems.
  expect(await look()).toEqual([true])
  page.leave()
  await page.closed
  // Leaving writes a new time. The test waits for that, because it could otherwise overwrite the 0
  // that look sets next.
  await expect.poll(() => documents.get('remote-device', device)).not.toMatchObject({ lastSeenAtMs: 0 })
  // The entries are worked out in order, so the port is tried after the device is forgotten.
  expect([await look(), await isListening(url)]).toEqual([[], false])
})

test('a lost phone that was removed is refused once it comes back, and then nothing listens', async () => {
  const { url, phone, device, page } = await pair()
  page.leave()
  // The service has to notice that the phone is gone, or the removal would concern a connected
  // device, which is told at once.
  await expect.poll(async () => (await run('list_remote_devices', null))[0]!.isConnected).toBe(false)
  await run('remove_remote_device', { deviceId: device })
  expect((await run('get_remote_control_connection_status', null)).state).toBe('signedOut')
  // The state is already signedOut, but the port still answers, so that the phone can learn of its
  // removal.
  const back = await connect(url)
  back.signIn(device, phone)
  expect(await back.closed).toBe(REFUSED)
  // The phone has been told by now, so there is no more reason to listen.
  await run('retry_remote_control_connection', null)
  expect(await isListening(url)).toBe(false)
})

test('a phone finds the certificate that it has accepted, after the computer was in other networks', async () => {
  const { url } = await pair()
  const accepted = await readFingerprint(url)
  // Goes to another network, then to both at once, and back home. The name changes along with the
  // addresses, so neither may lead to a new certificate.
  for (const there of [['127.0.0.9'], ['127.0.0.9', ADDRESS], [ADDRESS]]) {
    // macOS takes the name that a network gives to the computer.
    computer.name = `client-${there.length}.office.example`
    addresses = there
    await run('retry_remote_control_connection', null)
  }
  expect(await readFingerprint(url)).toBe(accepted)
})

test('reports a missing network, and uses the same port again once there is one', async () => {
  const { url } = await pair()
  addresses = []
  const lost = await run('retry_remote_control_connection', null)
  expect(lost).toMatchObject({ state: 'disconnected', lastError: 'This computer is in no private network.' })
  addresses = [ADDRESS]
  expect(await run('retry_remote_control_connection', null)).toMatchObject({
    state: 'connected',
    lastError: null,
  })
  // The link is from before the loss, so this shows that its port is in use again.
  expect(await isListening(url)).toBe(true)
})
