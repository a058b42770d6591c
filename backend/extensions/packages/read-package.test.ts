/*
 * Checks that damaged or forbidden packages are refused, and that a folder and its archive give
 * the same digest. The helpers build tar archives byte by byte, because usual tools wouldn't make
 * such broken ones. The files are written to one temporary folder, which is removed at the end.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { readManifest } from './manifest.ts'
import { readArchive } from './read-archive.ts'
import { readFolder } from './read-folder.ts'

const folder = mkdtempSync(join(tmpdir(), 'orvo-package-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Makes one tar entry: a header of 512 bytes, then the content. The length can be given apart from
 * the content, so that a header can promise more than follows.
 */
function entry(name: string, content: string | Buffer = '', type = '0', length = content.length): Buffer {
  const head = Buffer.alloc(512)
  head.write(name, 0, 100)
  // Tar stores numbers as octal text, so 5000 bytes become "00000011610".
  head.write(`${length.toString(8).padStart(11, '0')}\0`, 124)
  // The checksum counts its own field as eight blanks, so these must be there before the sum is
  // taken. The real value then replaces them.
  head.write('        ', 148)
  head.write(type, 156)
  head.write('ustar\0' + '00', 257)
  const sum = head.reduce((all, byte) => all + byte, 0)
  head.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148)
  const body = Buffer.from(content)
  // Fills up to a whole block: one byte gets 511 zeros, while 0 or 512 bytes get none.
  return Buffer.concat([head, body, Buffer.alloc((512 - (body.length % 512)) % 512)])
}
/**
 * Two empty blocks end the archive. Each call overwrites the same file, so an archive must be read
 * before the next one is made.
 */
function archive(...entries: Buffer[]): string {
  const path = join(folder, 'package.tgz')
  writeFileSync(path, gzipSync(Buffer.concat([...entries, Buffer.alloc(1024)])))
  return path
}
/**
 * Returns a function, so the archive is only written when its test runs.
 */
const named = (name: string) => () => archive(entry(name, 'x'))

// Some cases sit just past a limit. The file with number 2001 is refused because 2000 are already
// counted. The 110,000,000 bytes pass the 102,048,000 at which unpacking stops. The cut entry
// promises 5000 bytes, but only 1536 follow.
test.each<[string, () => string]>([
  ['climbs', named('package/../../outside')],
  ['names a place of the system', named('/etc/passwd')],
  ['names a drive', named('package/C:evil')],
  ['names a device', named('package/nul.js')],
  ['hides a step in its name', named('package/a\\..\\b')],
  ['holds a link', () => archive(entry('package/link', '', '2'))],
  ['holds a second name of a file', () => archive(entry('package/hard', '', '1'))],
  ['holds a device', () => archive(entry('package/null', '', '3'))],
  [
    'has two files that are one elsewhere',
    () => archive(entry('package/a.js', '1'), entry('package/A.js', '2')),
  ],
  ['has very many files', () => archive(...Array.from({ length: 2001 }, (_, at) => entry(`package/${at}`)))],
  ['unpacks to far more than it is', () => archive(entry('package/big', Buffer.alloc(110_000_000)))],
  ['ends in the middle', () => archive(entry('package/cut', 'x', '0', 5000))],
  [
    'is no archive',
    () => {
      const path = join(folder, 'plain.tgz')
      writeFileSync(path, 'hello')
      return path
    },
  ],
])('a package that %s is refused', async (_, make) => {
  // Each refusal must be one of the reader's own messages, so a raw error from zlib or the file
  // system fails the test.
  await expect(readArchive(make())).rejects.toThrow(/^This package/)
})

test('a folder gives the same package as its archive, and links are refused', async () => {
  const source = join(folder, 'source')
  mkdirSync(join(source, 'deep', 'node_modules'), { recursive: true })
  writeFileSync(join(source, 'deep', 'a.js'), 'a')
  writeFileSync(join(source, 'deep', 'node_modules', 'left-out.js'), 'b')
  writeFileSync(join(source, '.hidden'), 'c')
  const read = await readFolder(source)
  expect(read.digest).toBe((await readArchive(archive(entry('package/deep/a.js', 'a')))).digest)
  // Added only now, because the first reading of this folder must succeed.
  symlinkSync('/etc', join(source, 'link'))
  await expect(readFolder(source)).rejects.toThrow('more than plain files: link')
})

test.each<[string, object, string]>([
  ['wants everything', { permissions: { network: [{ origin: '*', methods: ['GET'] }] } }, 'no origin'],
  [
    'sends in the clear',
    { permissions: { network: [{ origin: 'http://a.example', methods: ['GET'] }] } },
    'no origin',
  ],
  ['wants a right that we don’t know', { permissions: { files: true } }, 'files'],
  ['shows a page from outside', { panes: [{ id: 'a', title: 'A', entry: '../a.html' }] }, 'no path'],
  ['shows a page that it hasn’t', { panes: [{ id: 'a', title: 'A', entry: 'a.html' }] }, 'a.html'],
  [
    'sends what is no secret',
    {
      permissions: {
        credentials: [
          { scope: 'global', field: 'name', origin: 'https://a.example', methods: ['GET'], header: 'X-Key' },
        ],
      },
      settings: { global: [{ key: 'name', label: 'Name', type: 'string' }] },
    },
    'no secret',
  ],
])('a package that %s is refused because of its manifest', (_, orvo, message) => {
  // Valid except for what the case adds, so that the expected message can only come from that
  // part.
  const manifest = { name: 'a', version: '1.0.0', orvo: { title: 'A', ...orvo } }
  // The package holds nothing but its package.json, so any page that is named is missing.
  const files = new Map([['package.json', Buffer.from(JSON.stringify(manifest))]])
  expect(() => readManifest(files)).toThrow(message)
})
