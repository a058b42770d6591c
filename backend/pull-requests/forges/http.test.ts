import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { type ForgeError, ForgeHttp } from './http.ts'

const servers: ReturnType<typeof createServer>[] = []
async function listen(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  servers.push(server)
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
afterEach(() => {
  for (const server of servers.splice(0)) {
    server.closeAllConnections()
    server.close()
  }
})
const speakTo = (base: string) =>
  new ForgeHttp({
    origin: { forge: 'gitlab', instance: 'gitlab.com' },
    base,
    headers: { Authorization: 'Bearer secret' },
  })

test.each<[what: string, answer: RequestListener, kind: string, words: RegExp]>([
  ['an expired token', (_, r) => r.writeHead(401).end('{}'), 'unauthorized', /Connect it again in Settings/],
  [
    'a token without a right',
    (_, r) => r.writeHead(403).end('{"error":"insufficient_scope"}'),
    'insufficientScopes',
    /lacks a right/,
  ],
  ['a refusal', (_, r) => r.writeHead(403).end('{"message":"No."}'), 'forbidden', /^No\.$/],
  [
    'too many requests',
    (_, r) => r.writeHead(429, { 'Retry-After': '600' }).end(),
    'rateLimited',
    /enough requests.+ in 10 minutes/,
  ],
  [
    'a page of a proxy',
    (_, r) => r.end('<html>Sign in to the network</html>'),
    'failed',
    /open 127\S+ in your browser/,
  ],
  [
    'half an answer',
    (_, r) => {
      r.writeHead(200, { 'Content-Length': 100 }).write('{"a":')
      setTimeout(() => r.destroy(), 20)
    },
    'offline',
    /broke off/,
  ],
  ['a forge that is down', (_, r) => r.writeHead(502).end('<html>'), 'failed', /trouble of its own/],
  ['no forge at all', (_, r) => void r.destroy(), 'offline', /can't be reached/],
  [
    'several reasons',
    (_, r) => r.writeHead(422).end('{"message":"Invalid","errors":[{"message":"Too long."},"Too odd."]}'),
    'failed',
    /^Too long\. Too odd\.$/,
  ],
])('%s gives an error in plain words', async (_what, answer, kind, words) => {
  const fault = speakTo(await listen(answer)).ask('/x')
  await expect(fault).rejects.toMatchObject({ kind, message: expect.stringMatching(words) })
})

test.each<[what: string, mayBeDone: boolean, answer: RequestListener | null]>([
  ['no connection', false, null],
  ['a refusal', false, (_, r) => r.writeHead(422).end('{}')],
  ['maintenance', false, (_, r) => r.writeHead(503).end()],
  ['a connection that breaks', true, ({ socket }) => void socket.destroy()],
  [
    'half an answer',
    true,
    (_, r) => {
      r.writeHead(201, { 'Content-Length': 100 }).write('{"id":')
      setTimeout(() => r.destroy(), 20)
    },
  ],
  ["a gate's page to sign in", false, (_, r) => r.end('<!doctype html>')],
  ['an answer that is no JSON', true, (_, r) => r.writeHead(201).end('<html>')],
  ['a proxy that lost the forge', true, (_, r) => r.writeHead(502).end('<html>')],
  ['a proxy that waited too long', true, (_, r) => r.writeHead(504).end('<html>')],
])('after %s, a change may have been made: %s', async (_what, mayBeDone, answer) => {
  const base = await listen(answer ?? (() => {}))
  if (!answer) await new Promise(done => servers.pop()!.close(done))
  const fault = await speakTo(base)
    .ask('/x', { method: 'POST', body: {} })
    .catch((error: ForgeError) => error)
  expect((fault as ForgeError).isUnanswered ?? false).toBe(mayBeDone)
})

test('after a rate limit no request is sent until the given time', async () => {
  let asked = 0
  const http = speakTo(
    await listen((_, response) => {
      asked++
      response.writeHead(429, { 'Retry-After': '60' }).end()
    }),
  )
  const isLimited = { kind: 'rateLimited', retryAtMs: expect.any(Number) }
  await expect(http.ask('/x')).rejects.toMatchObject(isLimited)
  await expect(http.ask('/x')).rejects.toMatchObject(isLimited)
  expect(asked).toBe(1)
})

test('the token is sent to redirects and next pages within the forge, and to no other program', async () => {
  const told: (string | undefined)[] = []
  const stranger = await listen((request, response) => {
    told.push(request.headers.authorization)
    response.end('{}')
  })
  const targets: Record<string, string> = {
    '/git/api/moved': '/git/api/here',
    '/git/api/away': `${stranger}/x`,
    '/git/api/beside': '/wiki',
    '/git/api/out': '/git/api/..%2F..%2Fwiki',
  }
  const base = await listen(({ url, headers }, response) => {
    const target = targets[url!]
    if (!url!.startsWith('/git/api/') || url!.includes('..')) told.push(headers.authorization)
    if (target) response.writeHead(302, { Location: target }).end()
    else response.setHeader('Link', '</wiki>; rel="next"').end('["here"]')
  })
  const http = speakTo(`${base}/git/api`)
  expect(await http.askPages('/moved')).toEqual(['here'])
  for (const path of ['/away', '/beside', '/out'])
    await expect(http.ask(path)).rejects.toThrow(/doesn't get your token/)
  expect(told).toEqual([])
})
