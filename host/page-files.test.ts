import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readFirstFiles, serveApp, serveAsset } from './page-files.ts'

let folder: string
const window = { kind: 'window', origin: 'app://bundle' } as const
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-files-'))
  mkdirSync(join(folder, 'public'))
  writeFileSync(join(folder, 'public', 'index.html'), 'the page')
  writeFileSync(join(folder, 'public', 'a.js'), 'script')
  writeFileSync(join(folder, 'ä b%.txt'), '0123456789')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test.each([
  ['/', 200, 'the page'],
  ['/index.html', 200, 'the page'],
  ['/settings/keys', 200, 'the page'],
  ['/a.js', 200, 'script'],
  ['/missing.js', 404, 'Not found'],
  ['/..%2f%C3%A4%20b%25.txt', 403, 'Forbidden'],
  ['/%2e%2e%2f%2e%2e%2fetc%2fpasswd', 403, 'Forbidden'],
  ['/%E0%A4%A', 403, 'Forbidden'],
])('the page asks for %s', async (path, status, text) => {
  const answer = await serveApp(join(folder, 'public'))(new Request(`app://bundle${path}`), window)
  expect([answer.status, await answer.text()]).toEqual([status, text])
})

test('preloaded files equal the normal responses', async () => {
  const built = join(folder, 'built')
  mkdirSync(join(built, 'assets'), { recursive: true })
  writeFileSync(join(built, 'assets', 'a-1.js'), 'script')
  writeFileSync(join(built, 'assets', 'a-2.css'), 'ä')
  writeFileSync(
    join(built, 'index.html'),
    '<script src="/assets/a-1.js"></script><link rel="stylesheet" href="/assets/a-2.css">',
  )
  const files = await readFirstFiles(built)
  expect(files.map(({ path }) => path)).toEqual(['/', '/assets/a-1.js', '/assets/a-2.css'])
  for (const { path, headers, body } of files) {
    const answer = await serveApp(built)(new Request(`app://bundle${path}`), window)
    // The document also has headers for preloading.
    const { link, ...others } = headers
    expect([link?.match(/<(.*?)>/g), others]).toEqual([
      path === '/' ? ['</assets/a-1.js>', '</assets/a-2.css>'] : undefined,
      Object.fromEntries(answer.headers),
    ])
    expect(body.toString()).toBe(await answer.text())
  }
})

test.each([
  [undefined, 200, '0123456789', null],
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-3', 206, '789', 'bytes 7-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
])('a file of this machine, range %s', async (range, status, text, contentRange) => {
  const url = `asset://local/${encodeURIComponent(join(folder, 'ä b%.txt'))}`
  const answer = await serveAsset(new Request(url, { headers: range ? { range } : {} }), window)
  expect([answer.status, await answer.text(), answer.headers.get('content-range')]).toEqual([
    status,
    text,
    contentRange,
  ])
})

test('only our own windows can read local files', async () => {
  const url = `asset://local/${encodeURIComponent(join(folder, 'ä b%.txt'))}`
  for (const kind of ['frame', 'guest', 'unknown'] as const) {
    const from = { kind, origin: 'https://example.com' }
    expect((await serveAsset(new Request(url), from)).status).toBe(403)
    expect((await serveApp(folder)(new Request('app://bundle/'), from)).status).toBe(403)
  }
})
