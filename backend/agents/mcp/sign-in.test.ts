/*
 * Tests sign-ins against a local server that answers nothing by itself. It collects the responses,
 * so a test can act while a request hangs, and then answer, refuse or cut it off. The tests share
 * this server, the stored secrets and one `McpSignIns`, so they count requests from where the last
 * test stopped.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Secrets } from '../../storage/secrets.ts'
import { McpSignIns } from './sign-in.ts'

/** Requests to the server that wait for the test to answer them. */
const waiting: ServerResponse[] = []
const server = createServer((_request, response) => void waiting.push(response))
let url = ''
beforeAll(async () => {
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.closeAllConnections())

const kept = new Map<string, string | null>()
const secrets = {
  get: (id: string) => kept.get(id) ?? null,
  set: (id: string, secret: string | null) => void kept.set(id, secret),
} as unknown as Secrets
const signIns = new McpSignIns(secrets, () => Promise.resolve())

test('a cancelled sign-in ends at once, even if the server hangs', async () => {
  const signingIn = signIns.start('shelf', url, null)
  // Makes sure that the request is under way, so that the cancelling meets a server that hangs.
  await expect.poll(() => waiting.length).toBe(1)
  signIns.cancel('shelf')
  await expect(signingIn).rejects.toThrow('Sign-in cancelled')
})

/** Asks for a token that has expired, and returns once the server is asked for a new one. */
async function renewToken() {
  // `endsAtMs: 1` is long past, so `getToken` has to use the refresh token. The origin has to
  // match `url`, or the grant would be ignored.
  const grant = {
    origin: url,
    tokenAddress: `${url}/token`,
    endsAtMs: 1,
    refreshToken: 'old',
    clientId: 'me',
  }
  kept.set('shelf', JSON.stringify(grant))
  // Responses are never removed from `waiting`, so the new request is the one after this count.
  const asked = waiting.length
  const token = signIns.getToken('shelf', url)
  await expect.poll(() => waiting.length).toBe(asked + 1)
  return { token, response: waiting.at(-1)! }
}

test("a token that arrives after the sign-out isn't stored", async () => {
  const { response, token } = await renewToken()
  // Has to come before the response, to abort the renewal while it still waits.
  signIns.forget('shelf')
  response.end('{"access_token": "new"}')
  expect([await token, signIns.isSignedIn('shelf', url)]).toEqual([null, false])
})

test('only a refusal means that the person is signed out, not a missing network or a server in trouble', async () => {
  const refused = await renewToken()
  // Each case is awaited before the next starts. Otherwise the next call would join the running
  // renewal, and no new request would arrive.
  refused.response.writeHead(400).end('{"error": "invalid_grant"}')
  expect(await refused.token).toBeNull()
  const broken = await renewToken()
  broken.response.writeHead(502).end('<html>')
  await expect(broken.token).rejects.toThrow('has trouble of its own (502)')
  const away = await renewToken()
  away.response.destroy()
  await expect(away.token).rejects.toThrow("can't be reached")
})
