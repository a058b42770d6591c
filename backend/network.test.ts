import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findProxies, isSparedAddress, reachThisComputer } from '@system/network.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { makeAuthority, makeServerCertificate } from './remote-control/certificate.ts'

vi.mock('./environment.ts', () => ({ learnOwnEnvironment: async () => true }))

const portOf = (server: { address: Server['address'] }) => (server.address() as AddressInfo).port
const open: Server[] = []
async function listen<T extends Server>(server: T): Promise<T> {
  open.push(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return server
}

beforeEach(() => {
  vi.resetModules()
  for (const name of ['http', 'https', 'all', 'no']) vi.stubEnv(`${name}_proxy`, '')
})
afterEach(() => {
  vi.unstubAllEnvs()
  for (const server of open.splice(0)) server.close()
})

/** Proxy that connects to the given server, whatever host is requested. */
async function openProxy(server: Server): Promise<{ url: string; asked: string[] }> {
  const asked: string[] = []
  const proxy = await listen(createServer())
  proxy.on('connect', (request, socket) => {
    asked.push(request.url!)
    const further = connect(portOf(server), '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      further.pipe(socket).pipe(further)
    })
  })
  return { url: `http://127.0.0.1:${portOf(proxy)}`, asked }
}

test.each(['http://', ''])(
  "requests go through the person's proxy (%j), but not those to this computer",
  async scheme => {
    const server = await listen(createServer((_, response) => response.end('reached')))
    const { url, asked } = await openProxy(server)
    vi.stubEnv('http_proxy', url.replace('http://', scheme))
    const { sendLongRequest, sendRequest } = await import('./network.ts')
    const read = async (answer: Promise<Response>) => (await answer).text()
    expect(await read(sendRequest('http://forge.example/'))).toBe('reached')
    expect(await read(sendLongRequest('http://tools.example/', {}))).toBe('reached')
    expect(await read(sendRequest(`http://127.0.0.1:${portOf(server)}/`))).toBe('reached')
    expect(asked).toEqual(['forge.example:80', 'tools.example:80'])
  },
)

test('explains why a request has failed', async () => {
  const closed = await listen(createServer())
  const port = portOf(closed)
  await new Promise(done => closed.close(done))
  const explain = async (address: string) => {
    const { explainSilence, sendRequest } = await import('./network.ts')
    return sendRequest(address).then(String, (error: unknown) => explainSilence(error, new URL(address).host))
  }
  expect(await explain(`http://127.0.0.1:${port}/`)).toBe(`127.0.0.1:${port} refuses the connection.`)
  const secure = await listen(createSecureServer(makeServerCertificate(['127.0.0.1'], makeAuthority())))
  const host = `127.0.0.1:${portOf(secure)}`
  expect(await explain(`https://${host}/`)).toContain(`The certificate of ${host} isn't trusted`)
  vi.stubEnv('http_proxy', `http://127.0.0.1:${port}`)
  vi.resetModules()
  expect(await explain('http://forge.example/')).toBe(
    `The proxy 127.0.0.1:${port} can't be reached. Check your proxy settings.`,
  )
})

test.each([
  ['HTTP/1.1 407 Proxy Authentication Required', /^Your proxy wants a user name and a password/],
  ['HTTP/1.1 504 Gateway Timeout', /^Your proxy can't reach forge\.example \(504\)/],
  ['HTTP/1.1 403 Forbidden', /^Your proxy refuses the way to forge\.example \(403\)/],
  // The connection ends without an answer of the proxy, or of the server behind it.
  [null, /^The proxy 127\S+ can't be reached/],
  ['HTTP/1.1 200 OK', /^forge\.example can't be reached/],
])('a request that a proxy holds up (%s) has not reached the server', async (answer, words) => {
  const proxy = await listen(createServer())
  proxy.on('connect', (_, socket) => socket.end(answer ? `${answer}\r\n\r\n` : ''))
  vi.stubEnv('https_proxy', `http://zoe:p%40ss@127.0.0.1:${portOf(proxy)}`)
  const { explainSilence, isBeforeConnection, sendRequest } = await import('./network.ts')
  const error = await sendRequest('https://forge.example/', { method: 'POST', body: '{}' }).catch(Object)
  expect(explainSilence(error, 'forge.example')).toMatch(words)
  expect(isBeforeConnection(error)).toBe(true)
})

test.each(['SSL_CERT_FILE', 'NODE_EXTRA_CA_CERTS', 'http.sslCAInfo'])(
  'a server is trusted if its certificate is from an authority of the system, the person or their git (%s)',
  async named => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-authority-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const [known, other] = [makeAuthority(), makeAuthority()]
    const save = (name: string, { cert }: { cert: string }) => {
      writeFileSync(join(folder, name), cert)
      return join(folder, name)
    }
    const files = { known: save('known.crt', known), other: save('other.crt', other) }
    for (const name of ['SSL_CERT_FILE', 'NODE_EXTRA_CA_CERTS'])
      vi.stubEnv(name, name === named ? files.known : files.other)
    vi.stubEnv('GIT_SSL_CAINFO', '')
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'gitconfig'))
    const ofGit = named === 'http.sslCAInfo' ? files.known : files.other
    writeFileSync(join(folder, 'gitconfig'), '[include]\n\tpath = company\n')
    writeFileSync(join(folder, 'company'), `[http]\n\tsslCAInfo = ${ofGit}\n`)
    const server = await listen(
      createSecureServer(makeServerCertificate(['desk.local', '127.0.0.1'], known), (_, response) =>
        response.end('reached'),
      ),
    )
    const { url, asked } = await openProxy(server)
    vi.stubEnv('https_proxy', url)
    vi.stubEnv('no_proxy', '127.0.0.0/8')
    const { sendRequest } = await import('./network.ts')
    for (const host of [`127.0.0.1:${portOf(server)}`, 'desk.local'])
      expect(await (await sendRequest(`https://${host}/`)).text()).toBe('reached')
    expect(asked).toEqual(['desk.local:443'])
  },
)

test('programs reach this computer and the hosts in NO_PROXY without the proxy', () => {
  const env = { HTTPS_PROXY: 'http://proxy.example:8080', NO_PROXY: '.example' }
  expect(reachThisComputer(env).no_proxy).toBe('.example,localhost,127.0.0.1,::1')
  expect(reachThisComputer({ NO_PROXY: '.example' })).toEqual({ NO_PROXY: '.example' })
  expect(findProxies({})).toBeNull()
  expect(findProxies({ ...env, NO_PROXY: '*' })).toBeNull()
  expect(findProxies({ ALL_PROXY: 'socks5h://127.0.0.1:1080' })?.httpsProxy).toBe('socks5://127.0.0.1:1080')
})

test.each([
  ['10.1.2.3', true],
  ['11.1.2.3', false],
  ['192.0.2.7', true],
  ['192.0.2.77', false],
  ['[fd00::1]', true],
  ['[::1]', true],
  // `curl` doesn't look up names.
  ['ten.example', false],
])('NO_PROXY names networks: %s is spared: %s', (host, spared) => {
  expect(isSparedAddress(host, '.example, 10.0.0.0/8 192.0.2.7,fd00::/8,::1,10.0.0.0/x,1.2.3.4/99')).toBe(
    spared,
  )
})
