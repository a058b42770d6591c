import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { findProxies, reachThisComputer, trustAuthoritiesOfSystem } from '@system/network.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeAuthority, makeServerCertificate } from './remote-control/certificate.ts'

vi.mock('./login-environment.ts', () => ({ learnLoginEnvironment: async () => true }))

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
  const { explainSilence, sendRequest } = await import('./network.ts')
  const explain = (address: string) =>
    sendRequest(address).then(String, (error: unknown) => explainSilence(error, new URL(address).host))
  expect(await explain(`http://127.0.0.1:${port}/`)).toBe(`127.0.0.1:${port} refuses the connection.`)
  const secure = await listen(createSecureServer(makeServerCertificate(['127.0.0.1'], makeAuthority())))
  const host = `127.0.0.1:${portOf(secure)}`
  expect(await explain(`https://${host}/`)).toBe(`The certificate of ${host} isn't trusted on this computer.`)
  vi.stubEnv('http_proxy', `http://127.0.0.1:${port}`)
  expect(await explain('http://forge.example/')).toBe(
    `The proxy 127.0.0.1:${port} can't be reached. Check your proxy settings.`,
  )
})

test("a server whose certificate is from the system's own authority is trusted", async () => {
  const authority = makeAuthority()
  const folder = mkdtempSync(join(tmpdir(), 'orvo-authority-'))
  const file = join(folder, 'authorities.crt')
  writeFileSync(file, authority.cert)
  const server = await listen(
    createSecureServer(makeServerCertificate(['desk.local'], authority), (_, response) =>
      response.end('reached'),
    ),
  )
  const options = `{ port: ${portOf(server)}, host: '127.0.0.1', servername: 'desk.local' }`
  const script = `require('https').get(${options}, answer => answer.pipe(process.stdout))`
  const env = { ...process.env, NODE_EXTRA_CA_CERTS: undefined, SSL_CERT_FILE: file }
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', script], {
    env: { ...env, ...trustAuthoritiesOfSystem(env) },
  }).finally(() => rmSync(folder, { recursive: true }))
  expect(stdout).toBe('reached')
})

test('programs reach this computer and the hosts in NO_PROXY without the proxy', () => {
  const env = { HTTPS_PROXY: 'http://proxy.example:8080', NO_PROXY: '.example' }
  expect(reachThisComputer(env).no_proxy).toBe('.example,localhost,127.0.0.1,::1')
  expect(reachThisComputer({ NO_PROXY: '.example' })).toEqual({ NO_PROXY: '.example' })
  expect(findProxies({})).toBeNull()
  expect(findProxies({ ...env, NO_PROXY: '*' })).toBeNull()
  expect(findProxies({ ALL_PROXY: 'socks5h://127.0.0.1:1080' })?.httpsProxy).toBe('socks5://127.0.0.1:1080')
})
