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
  await expect.poll(() => waiting.length).toBe(1)
  signIns.cancel('shelf')
  await expect(signingIn).rejects.toThrow('Sign-in cancelled')
})

test("a token that arrives after the sign-out isn't stored", async () => {
  const grant = {
    origin: url,
    tokenAddress: `${url}/token`,
    endsAtMs: 1,
    refreshToken: 'old',
    clientId: 'me',
  }
  kept.set('shelf', JSON.stringify(grant))
  const asked = waiting.length
  const token = signIns.getToken('shelf', url)
  await expect.poll(() => waiting.length).toBe(asked + 1)
  signIns.forget('shelf')
  waiting.at(-1)!.end('{"access_token": "new"}')
  expect([await token, signIns.isSignedIn('shelf', url)]).toEqual([null, false])
})
