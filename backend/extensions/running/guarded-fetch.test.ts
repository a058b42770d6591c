/*
 * Checks which requests and headers get through guardedFetch, using two real servers on the local
 * machine. The manifest approves one of them for GET, and both record the headers they receive.
 * Since the ports are known only once the servers listen, addresses are worked out while the tests
 * run.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Manifest } from '../packages/manifest.ts'
import { guardedFetch } from './guarded-fetch.ts'

/**
 * Holds the headers of the latest request to each server, so an earlier hop of a redirect is
 * overwritten.
 */
const sent: Record<'approved' | 'other', IncomingHttpHeaders | undefined> = {
  approved: undefined,
  other: undefined,
}
const other = createServer((request, response) => {
  sent.other = request.headers
  response.end('other')
})
const approved = createServer((request, response) => {
  sent.approved = request.headers
  // Here /away leads to the other server, /on to the root of this one and /round back to itself.
  // Any other path has no target and gets a plain 200.
  const to = { '/away': `${originOf(other)}/`, '/on': '/', '/round': '/round' }[request.url!]
  if (to) response.writeHead(302, { location: to })
  response.end('here')
})
const originOf = (server: typeof other) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
beforeAll(async () => {
  for (const server of [approved, other])
    await new Promise<void>(done => void server.listen(0, '127.0.0.1', done))
})
afterAll(() => [approved, other].forEach(server => server.close()))

const ask = (request: object) => {
  const origin = originOf(approved)
  const network = [{ origin, methods: ['GET'] }]
  const credential = {
    scope: 'account',
    field: 'key',
    origin,
    methods: ['GET'],
    header: 'X-Api-Key',
    prefix: '',
  }
  const manifest = { permissions: { network, credentials: [credential] } } as unknown as Manifest
  // The secrets under "global" belong to no account, so naming "global" as the account must not
  // bring them out.
  const secrets = { mine: { key: 'secret' }, global: { key: 'of no account' } }
  return guardedFetch(manifest, { accounts: [{ id: 'mine', label: '' }], secrets }, request, () => {})
}

test('a secret is sent only with requests for its account and to its own server', async () => {
  // The forged key must be replaced by the stored one and the cookie dropped, while the accept
  // header passes through.
  const headers = { 'x-api-key': 'forged', cookie: 'a=b', accept: 'text/plain' }
  // The redirect from /on makes two requests. The headers checked below are those of the second,
  // so the secret must be added again after a redirect on the same server.
  expect(await ask({ url: `${originOf(approved)}/on`, accountId: 'mine', headers })).toMatchObject({
    status: 200,
    text: 'here',
  })
  expect(sent.approved).toMatchObject({ 'x-api-key': 'secret', accept: 'text/plain' })
  expect(sent.approved).not.toHaveProperty('cookie')
  for (const accountId of ['another', 'global']) {
    await ask({ url: originOf(approved), accountId })
    expect(sent.approved).not.toHaveProperty('x-api-key')
  }
})

// The requests are functions because this table is built before beforeAll has started the servers.
// The /round case is given up after six requests, the first and five redirects.
test.each([
  ['another server', () => ({ url: originOf(other) }), 'was not approved'],
  ['another server, by a redirect', () => ({ url: `${originOf(approved)}/away` }), 'was not approved'],
  ['another method', () => ({ url: originOf(approved), method: 'POST' }), 'POST http'],
  ['a file', () => ({ url: 'file:///etc/passwd' }), 'was not approved'],
  ['an address without an end', () => ({ url: `${originOf(approved)}/round` }), 'on and on'],
])('an extension does not reach %s', async (_, request, message) => {
  await expect(ask({ ...request(), accountId: 'mine' })).rejects.toThrow(message)
  // Nothing in the tests may reach this server, so its record must still be untouched, also after
  // the redirect to it.
  expect(sent.other).toBeUndefined()
})
