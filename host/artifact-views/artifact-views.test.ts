/*
 * Tests how artifacts are served, from the request of a page to the commands that reach the
 * backend. Requests go through the real protocol handler and a real events hub; only the backend
 * (`invoke`) and the lookup of files are simulated. The last group also runs the page's own client
 * script, with its `fetch` led back into the handler, so an event published on the hub travels
 * through the stream to the page's callbacks. Folder, hub and backend answers are new for each
 * test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest'
import type { Initiator } from '../runtime/index.ts'
import { createArtifactEventsHub } from './artifact-events-hub.ts'
import { serveArtifacts } from './artifact-protocol.ts'
import createOrvoData from './client/create-orvo-data.js'
import createOrvoStream from './client/create-orvo-stream.js'

const ID = '0f8fad5b-d9cb-469f-a165-70867728950e'
const OTHER = '7c9e6679-7425-40de-944b-e07fc1f90ae7'
const HOME = `orvo-artifact://${ID}`
const own: Initiator = { kind: 'guest', origin: HOME }
const api = { 'x-orvo-api': '1' }

let folder: string
let hub: ReturnType<typeof createArtifactEventsHub>
const invoke = vi.fn<(command: string, payload: unknown) => Promise<unknown>>()
/**
 * Sends a request as the artifact's own page unless `from` says otherwise. A path is put after
 * `HOME`, while a full address is used as it is. The handler is built anew each time, but open
 * streams survive between calls because they are held by `hub`.
 */
const ask = (path: string, init: RequestInit = {}, from = own) =>
  Promise.resolve(
    serveArtifacts({
      // Ignores the id and doesn't check that the file exists. `/inner/` thus becomes
      // `inner/index.html` in the folder, and the 404 comes from reading it.
      resolveFile: (_, file) => Promise.resolve(join(folder, file)),
      invoke,
      events: hub,
    })(new Request(path.includes('://') ? path : HOME + path, init), from),
  )

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-artifact-'))
  writeFileSync(join(folder, 'index.html'), 'start')
  hub = createArtifactEventsHub()
  // The null for `artifact_data_get` stands for a missing document, which the page must see as
  // 404. Commands that aren't listed get a result with one empty document.
  const known: Record<string, unknown> = { get_library_artifact: { revision: 3 }, artifact_data_get: null }
  invoke
    .mockReset()
    .mockImplementation(command =>
      Promise.resolve(command in known ? known[command] : { docs: [{}], seq: 1 }),
    )
})
afterEach(() => rmSync(folder, { recursive: true }))

// Rows without `init` or initiator use the defaults of `ask`. A foreign initiator gets 404,
// whereas a foreign `origin` header sent with the own initiator gets 403. `%2F` and `%5C` keep the
// URL parser from resolving the `..`, so the handler meets them only after decoding. The body of
// 4_194_305 characters is one byte more than 4 MiB.
test.each<[string, number, string, RequestInit?, Initiator?]>([
  ['its start', 200, '/'],
  ['a folder without a start', 404, '/inner/'],
  ['a written file', 405, '/index.html', { method: 'POST' }],
  ['a way up', 404, '/a%2F..%2F..%2Fsecret'],
  ['a way up with the other slash', 404, '/a%5C..%5Csecret'],
  ['an address that can not be read', 404, '/%E0%A4%A'],
  ['no artifact', 404, 'orvo-artifact://someone/'],
  ['a file for a page of the web', 404, '/index.html', {}, { kind: 'guest', origin: 'https://example.com' }],
  ['a file for another artifact', 404, '/', {}, { kind: 'guest', origin: `orvo-artifact://${OTHER}` }],
  ['the script', 200, '/_orvo/data.js'],
  ['the script in capitals', 200, '/_ORVO/data.js'],
  ['data without the header', 403, '/_orvo/api/collections'],
  ['a plain request of another page', 403, '/_orvo/api/batch', { method: 'POST', body: '{}' }],
  [
    'another artifact that knows the header',
    403,
    '/_orvo/api/collections',
    { headers: { ...api, origin: `orvo-artifact://${OTHER}` } },
  ],
  ['a page without an origin', 403, '/_orvo/api/collections', { headers: { ...api, origin: 'null' } }],
  ['the question before a foreign request', 405, '/_orvo/api/collections', { method: 'OPTIONS' }],
  ['data', 200, '/_orvo/api/collections', { headers: { ...api, origin: HOME } }],
  ['data in a way that it has not', 405, '/_orvo/api/collections', { method: 'HEAD', headers: api }],
  ['no route', 404, '/_orvo/api/collections/a/docs/b/c', { headers: api }],
  ['a route that ends in nothing', 404, '/_orvo/api/collections/', { headers: api }],
  ['no document', 404, '/_orvo/api/collections/a/docs/b', { headers: api }],
  [
    'a list as a document',
    400,
    '/_orvo/api/collections/a/docs',
    { method: 'POST', headers: api, body: '[]' },
  ],
  ['too much', 413, '/_orvo/api/files/a.txt', { method: 'PUT', headers: api, body: 'x'.repeat(4_194_305) }],
  [
    'a revision that is none',
    400,
    '/_orvo/api/files/a.txt',
    { method: 'PUT', headers: { ...api, 'if-match': 'abc' }, body: '' },
  ],
])('answers for %s with %i', async (_, status, path, init, from) => {
  expect((await ask(path, init, from)).status).toBe(status)
})

test('a page may only load from the sites that the person allows', async () => {
  const policy = async () => (await ask('/')).headers.get('content-security-policy')
  expect(await policy()).toMatch(/default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:$/)
  invoke.mockResolvedValue({ allowedSites: ['https://cdn.test'] })
  expect(await policy()).toMatch(/blob: https:\/\/cdn\.test wss:\/\/cdn\.test$/)
})

// The status follows from how the backend's message begins, and a message with no known beginning
// gives 400. The page receives the whole message as `error`.
test.each([
  ['Not found: gone', 404],
  ['Revision conflict: newer', 409],
  ['Artifact storage error: full', 500],
  ['No such operator', 400],
])('tells a page of "%s" with %i', async (message, status) => {
  invoke.mockRejectedValue(new Error(message))
  const answer = await ask('/_orvo/api/collections', { headers: api })
  expect([answer.status, await answer.json()]).toEqual([status, { error: message }])
})

// Text is passed on as it is, even with a byte order mark. The bytes 255 and 0 aren't valid UTF-8,
// so they become base64 despite the name `a.txt`, while `abc` becomes base64 because of the name
// `a.png`.
test.each([
  ['a.txt', 'Grüße', 'utf8', 'Grüße'],
  ['a.svg', '\uFEFF<svg/>', 'utf8', '\uFEFF<svg/>'],
  ['a.txt', new Uint8Array([255, 0]), 'base64', '/wA='],
  ['a.png', 'abc', 'base64', 'YWJj'],
])('hands on the file %s as it was written', async (path, body, encoding, content) => {
  // The weak tag `W/"3"` has to arrive as the number 3 in `baseRevision`, and the client id as
  // part of `writer`.
  const headers = { ...api, 'if-match': 'W/"3"', 'x-orvo-client': 'me' }
  await ask(`/_orvo/api/files/${path}`, { method: 'PUT', headers, body })
  const writer = { kind: 'page', clientId: 'me' }
  expect(invoke).toHaveBeenCalledWith('write_library_artifact_files', {
    id: ID,
    writes: [{ path, content, encoding }],
    baseRevision: 3,
    writer,
  })
})

describe('a page that listens', () => {
  /** Runs the page's script with simulated responses. */
  function openPage() {
    // Aborting stands for closing the page, as the signal goes along with every request that the
    // script makes.
    const leave = new AbortController()
    const scope = {
      crypto,
      console,
      queueMicrotask,
      setTimeout,
      TextDecoderStream,
      fetch: (path: string, init: RequestInit) => ask(path, { ...init, signal: leave.signal }),
    } as unknown as typeof globalThis
    return { orvo: createOrvoData(scope, createOrvoStream), leave: () => leave.abort() }
  }

  it('the stream begins with the current state, then sends changes, including earlier ones', async () => {
    // Every command waits on this one promise, so `hello` can't be sent until the test calls
    // `greet`.
    let greet = (_: object) => {}
    invoke.mockReturnValue(new Promise(done => (greet = done)))
    const page = openPage()
    const heard: object[] = []
    page.orvo.onChange(event => heard.push(event))
    // The hub drops events for which nobody is subscribed, so publishing has to wait for the
    // subscription.
    await expect.poll(() => hub.subscriberCount(ID)).toBe(1)
    // Of these four events only the first and the last may arrive: the second belongs to another
    // artifact, and the third was made through the data API.
    hub.publish('library:artifact-data-changed', { id: ID, collection: 'todos', changes: [] })
    hub.publish('library:artifact-data-changed', { id: OTHER, collection: 'todos', changes: [] })
    hub.publish('library:artifacts-changed', { id: ID, contentChanged: true, viaDataApi: true, revision: 4 })
    hub.publish('library:artifacts-changed', { id: ID, contentChanged: true, revision: 5 })
    greet({ revision: 3 })
    await expect
      .poll(() => heard)
      .toEqual([
        { type: 'hello', revision: 3, seq: null },
        { type: 'data', id: ID, collection: 'todos', changes: [] },
        { type: 'revision', revision: 5 },
      ])
    page.leave()
    await expect.poll(() => hub.subscriberCount(ID)).toBe(0)
  })

  it('a live query brings all results, and not only their first page', async () => {
    const page = openPage()
    invoke.mockImplementation((command, payload) => {
      const { query } = (payload ?? {}) as { query?: { after?: string } }
      // The first page names a cursor and the second has none, so the client must ask twice and
      // join both into one result.
      const found = query?.after ? { docs: ['last'], next: null } : { docs: ['first'], next: 'cursor' }
      return Promise.resolve(command === 'artifact_data_query' ? found : { revision: 1 })
    })
    const shown: unknown[] = []
    const stop = page.orvo.collection('todos').subscribe(docs => shown.push(docs))
    // Looks at the latest result only, because the query may run once at the start and again after
    // `hello`.
    await expect.poll(() => shown.at(-1)).toEqual(['first', 'last'])
    stop()
    page.leave()
  })

  it('a live query runs again after each change, and shows only the newest result', async () => {
    const page = openPage()
    const shown: unknown[] = []
    // Keeps one function per query, in the order of the queries, so that the test can answer them
    // in another order.
    const answers: ((docs: unknown[]) => void)[] = []
    invoke.mockImplementation(command =>
      command === 'artifact_data_query'
        ? new Promise(done => answers.push(docs => done({ docs, next: null })))
        : Promise.resolve({ revision: 1 }),
    )
    // The slash checks that the name is sent as a single path segment and still matches the name
    // in the event.
    const stop = page.orvo.collection('to/dos').subscribe(docs => shown.push(docs))
    const changed = () => hub.publish('library:artifact-data-changed', { id: ID, collection: 'to/dos' })
    // Two requests: at the start and after "hello".
    await expect.poll(() => answers.length).toBe(2)
    changed()
    await expect.poll(() => answers.length).toBe(3)
    answers[2]!(['new'])
    await expect.poll(() => shown).toEqual([['new']])
    // These answer the two older queries after the newest one, and must not replace `new` on the
    // page.
    answers[0]!(['old'])
    answers[1]!(['old'])
    stop()
    changed()
    // Nothing should happen here, so there is nothing to poll for. The pause gives an unwanted
    // fourth query time to show up.
    await new Promise(done => setTimeout(done, 20))
    expect([shown, answers.length]).toEqual([[['new']], 3])
    page.leave()
  })
})
