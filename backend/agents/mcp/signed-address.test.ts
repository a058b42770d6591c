/*
 * Runs a real HTTP server that accepts one bearer token and echoes the body, and reaches it
 * through the address that `SignedAddresses` offers. `valid` is what the server accepts and
 * `token` is what `getToken` returns, so changing one before the other plays through an expired
 * token.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import { SignedAddresses } from './signed-address.ts'

test('each request to a server with a sign-in gets the current token, and only agents can send one', async () => {
  let valid = 'first'
  const server = createServer((request, response) => {
    const isValid = request.headers.authorization === `Bearer ${valid}`
    response.writeHead(isValid ? 200 : 401, { 'mcp-session-id': 's' })
    request.pipe(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const target = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  let token = 'first'
  const onRefused = vi.fn()
  const getToken = () => Promise.resolve(token)
  const offered = await new SignedAddresses().offer('shelf', {
    url: target,
    headers: {},
    getToken,
    onRefused,
  })
  if (!('url' in offered)) throw new Error('It has no address.')
  const headers = Object.fromEntries(offered.headers.map(({ name, value }) => [name, value]))
  const send = (more = {}) =>
    fetch(offered.url, { method: 'POST', body: 'hello', headers: { ...headers, ...more } })

  const answer = await send()
  expect([await answer.text(), answer.headers.get('mcp-session-id')]).toEqual(['hello', 's'])
  valid = 'second'
  expect((await send()).status).toBe(401)
  expect(onRefused).toHaveBeenCalledOnce()
  token = 'second'
  expect((await send()).status).toBe(200)
  // `more` is spread last and replaces the offered key. Even the token that the server accepts now
  // doesn't open the address.
  expect((await send({ Authorization: 'Bearer second' })).status).toBe(401)
  expect((await send({ Origin: 'https://example.com' })).status).toBe(401)
  // Still one call, because the last two 401s came from the address itself, before the server was
  // asked.
  expect(onRefused).toHaveBeenCalledOnce()
  server.close()
})
