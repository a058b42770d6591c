/*
 * Checks which extension file URLs are accepted, how the handler caches files and what it puts
 * before a script. The tests call the parser and the handler directly, with a fake backend
 * function. The last one runs the served script in a separate Node context to see the effect of
 * the inserted statements.
 */
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { createExtensionProtocolHandler, parseExtensionAssetUrl } from './extension-protocol.ts'

const token = 'abcdefghijklmnopqrstuvwxyz234567abcdefghijklmnopqrst'
const from = { kind: 'window', origin: 'app://bundle' } as const

test.each([
  ['a/b.js', 'a/b.js'],
  ['a%20b.js?v=1', 'a b.js'],
  ['', null],
  ['a%2fb', null],
  ['a\\b', null],
  ['a%5Cb', null],
  ['a%3Ab', null],
  ['a%25b', null],
  ['a%00b', null],
  ['a/./b', null],
  ['a//b', null],
  ['%2e%2e/b', null],
  ['a#b', null],
  ['%zz', null],
])('the path %j is read as %j', (path, expected) => {
  expect(parseExtensionAssetUrl(`orvo-ext://${token}/${path}`)?.path ?? null).toBe(expected)
})
// These names have 51 characters, capital letters, and 52 characters with a `1`, which isn't among
// `a-z2-7`.
test.each([token.slice(1), token.toUpperCase(), `${token.slice(1)}1`])('%s is no token', name => {
  expect(parseExtensionAssetUrl(`orvo-ext://${name}/a.js`)).toBeNull()
})

test('a file is fetched once, and served only while its token is valid', async () => {
  let accepted = true
  const invoke = vi.fn(async (_: string, payload: unknown) => {
    if (!accepted) throw new Error('Frame closed')
    const { path } = payload as { path: string }
    return { bytes: Buffer.from(`of ${path}`).toString('base64'), mime: 'text/plain' }
  })
  // The limit is in bytes, and an answer such as `of a` has 4, so 12 bytes hold three files.
  const handler = createExtensionProtocolHandler(invoke, 12)
  const get = async (path: string) => {
    const answer = await handler(new Request(`orvo-ext://${token}/${path}`), from)
    return answer.status === 200 ? answer.text() : answer.status
  }
  const asked = () => invoke.mock.calls.splice(0).map(([, payload]) => (payload as { path: string }).path)
  expect(await get('a')).toBe('of a')
  expect(await get('a?again')).toBe('of a')
  expect(asked()).toEqual(['a', '__orvo_frame__.html'])
  // The cache has room for three files and keeps the last used ones.
  for (const path of ['b', 'c', 'a', 'd', 'a', 'b']) await get(path)
  // After `b` and `c` are fetched, reading `a` makes `b` the oldest, so `d` displaces `b`. The
  // second `a` is a hit, and `b` must be fetched again. Checks of the token have a longer path and
  // are filtered out.
  expect(asked().filter(path => path.length === 1)).toEqual(['b', 'c', 'd', 'b'])
  accepted = false
  // The failed check also empties the cache, so the next request asks for `a` itself instead of
  // the probe.
  expect(await get('a')).toBe(404)
  accepted = true
  await get('a')
  expect(asked().at(-1)).toBe('a')
})

test.each([
  ['', false],
  ['/* a */ // b\n"use strict";', true],
])('a script that begins with %j runs as it was written, but can make no calls', async (start, strict) => {
  // The array is the script's last value, which `runInNewContext` returns. In the inner function,
  // `this` is undefined only in strict mode.
  const code = `${start} [typeof RTCPeerConnection, (function () { return this === undefined })()]`
  const bytes = Buffer.from(code).toString('base64')
  const handler = createExtensionProtocolHandler(async () => ({ bytes, mime: 'text/javascript' }))
  const answer = await handler(new Request(`orvo-ext://${token}/a.js`), from)
  const outcome = runInNewContext(await answer.text(), {
    RTCPeerConnection: Map,
    addEventListener() {},
  }) as unknown[]
  expect([...outcome]).toEqual(['undefined', strict])
  // A page could request another encoding for the script, which would disable the inserted statement.
  expect(answer.headers.get('content-type')).toContain('charset=utf-8')
})
