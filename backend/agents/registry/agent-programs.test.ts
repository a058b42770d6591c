/*
 * Tests the way from an address to an installed program, with a local HTTP server in place of the
 * real one. A test packs its entries with `packTar` or `packZip`, puts the bytes in `sent`, and
 * calls `fetchProgram` with a way from `wayTo`; `installed` then lists what has arrived. Tests
 * that need an unfinished or endless answer replace the server's request handler instead. Each
 * test has its own temporary folder and server, and the request count starts again at zero.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { crc32, gzipSync } from 'node:zlib'
import { unpack } from '@system/archives.ts'
import { findProgram, isProgram } from '@system/programs.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fetchText } from './fetch-limited.ts'
import { fetchProgram, programPath, removeOtherPrograms } from './agent-programs.ts'

/** A file of an archive, or with `link` a symbolic link. */
interface Entry {
  name: string
  text?: string
  link?: string
  hardLink?: string
}

/**
 * Builds a gzipped tar by hand, because the tests need entries that ordinary tools avoid, such as
 * a path that leads out or two entries of one name. Lengths are counted in characters, so names
 * and texts must be ASCII.
 */
function packTar(entries: Entry[]): Buffer {
  const parts = entries.flatMap(({ hardLink, link, name, text = '' }) => {
    const header = Buffer.alloc(512)
    const octal = (value: number) => `${value.toString(8).padStart(7, '0')}\0`
    header.write(name, 0)
    header.write(octal(0o644) + octal(0) + octal(0), 100)
    header.write(text.length.toString(8).padStart(11, '0'), 124)
    // Fills three neighbouring fields: the time at 136, the checksum at 148 and the type at 156.
    // The type is 1 for a hard link, 2 for a symbolic link and 0 for a file.
    header.write(`${'0'.repeat(11)}\0${' '.repeat(8)}${hardLink ? 1 : link ? 2 : 0}`, 136)
    header.write(hardLink ?? link ?? '', 157)
    header.write('ustar\x0000', 257)
    // The checksum is the sum of all header bytes with its own field counted as eight spaces. It
    // must therefore be computed last, and then replaces those spaces.
    header.write(octal(header.reduce((sum, byte) => sum + byte, 0)), 148)
    // Contents fill whole blocks of 512 bytes: the 19 bytes of `SCRIPT` take one block, and an
    // empty text takes none.
    return [header, Buffer.from(text.padEnd(Math.ceil(text.length / 512) * 512, '\0'))]
  })
  // Two blocks of zeros mark the end of a tar.
  return gzipSync(Buffer.concat([...parts, Buffer.alloc(1024)]))
}
/**
 * Builds an uncompressed zip: first each file with a short header, then the list of all files,
 * then a closing record that says where the list begins. A symbolic link stores its target as its
 * text. `hardLink` isn't read here, so such an entry becomes an empty file.
 */
function packZip(entries: Entry[]): Buffer {
  const files: Buffer[] = []
  const list: Buffer[] = []
  let at = 0
  for (const { link, name, text = link ?? '' } of entries) {
    // These 26 bytes are the same in a file's own header and in the list, so both use one buffer.
    const facts = Buffer.alloc(26)
    facts.writeUInt16LE(20)
    facts.writeUInt32LE(crc32(text), 10)
    facts.writeUInt32LE(text.length, 14)
    facts.writeUInt32LE(text.length, 18)
    facts.writeUInt16LE(name.length, 22)
    const place = Buffer.alloc(14)
    // The Unix mode belongs in the upper 16 bits. The shift gives a negative number for both
    // modes, and `>>> 0` makes it the unsigned one that `writeUInt32LE` accepts.
    place.writeUInt32LE(((link ? 0o120777 : 0o100644) << 16) >>> 0, 6)
    place.writeUInt32LE(at, 10)
    const file = Buffer.concat([Buffer.from('PK\x03\x04'), facts, Buffer.from(name + text)])
    files.push(file)
    // The second number says that the archive was made on Unix. Links are only known there.
    list.push(Buffer.from('PK\x01\x02\x14\x03'), facts, place, Buffer.from(name))
    // The list refers to each file by the offset of its header, so `at` may only grow after
    // `place` has been written.
    at += file.length
  }
  const end = Buffer.alloc(18)
  end.writeUInt16LE(entries.length, 4)
  end.writeUInt16LE(entries.length, 6)
  end.writeUInt32LE(Buffer.concat(list).length, 8)
  end.writeUInt32LE(at, 12)
  return Buffer.concat([...files, ...list, Buffer.from('PK\x05\x06'), end])
}

const SCRIPT = '#!/bin/sh\necho ada\n'
const ada = { id: 'ada', name: 'Ada', version: '1.2.0' }
let folder: string
let server: Server
let requests = 0
/** What the server sends. With `cut`, the connection ends after half of it. */
let sent: { body: Buffer; cut?: boolean }

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-programs-'))
  // Moves the data folder into the temporary one, where `installed` looks.
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  requests = 0
  server = createServer((_, response) => {
    requests++
    const { body, cut } = sent
    response.setHeader('Content-Length', body.length)
    // The header has promised the whole body, so closing after half of it reaches the client as a
    // broken connection and not as a short file.
    if (cut) response.write(body.subarray(0, body.length / 2), () => response.destroy())
    else response.end(body)
  })
  // Port 0 lets the system choose a free one, which `wayTo` reads from the server.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
})
afterEach(() => {
  // `close` alone would leave unfinished answers open.
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true })
})
const wayTo = (file: string, sha256: string | null = null) => ({
  kind: 'archive' as const,
  address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/${file}`,
  sha256,
  program: './bin/ada',
  args: [],
  env: {},
})
/**
 * The folder doesn't exist before the first download, which counts as nothing installed.
 */
const installed = () => {
  try {
    return readdirSync(join(folder, 'data', 'agent-programs'))
  } catch {
    return []
  }
}
const packers = {
  'ada.tar.gz': packTar,
  'ada.zip': packZip,
  ada: ([{ text }]: Entry[]) => Buffer.from(text!),
}
type Packed = keyof typeof packers
const canUnpack = (file: string) =>
  !file.endsWith('.zip') || process.platform === 'win32' || findProgram('unzip')

test.each<Packed>(['ada.tar.gz', 'ada.zip', 'ada'])('the program in %s is fetched once', async file => {
  if (!canUnpack(file)) return
  const body = packers[file]([{ name: 'bin/ada', text: SCRIPT }])
  sent = { body }
  // The checksum is given in capitals, since `download` must accept either case.
  const way = wayTo(file, createHash('sha256').update(body).digest('hex').toUpperCase())
  // The first call registers its download before the second looks for one, so they share it. The
  // third call finds the program on the disk.
  await Promise.all([fetchProgram(ada, way), fetchProgram(ada, way)])
  await fetchProgram(ada, way)
  const program = programPath(ada, way)
  expect([requests, isProgram(program), readFileSync(program, 'utf8')]).toEqual([1, true, SCRIPT])
  expect(installed()).toEqual(['ada@1.2.0'])

  await removeOtherPrograms([ada])
  expect(installed()).toEqual(['ada@1.2.0'])
  await removeOtherPrograms([{ ...ada, version: '1.3.0' }])
  expect(installed()).toEqual([])
})

test('nothing counts as installed after a broken download or with a wrong checksum', async () => {
  const body = packTar([{ name: 'bin/ada', text: SCRIPT.repeat(1000) }])
  sent = { body, cut: true }
  await expect(fetchProgram(ada, wayTo('ada.tar.gz'))).rejects.toThrow('Check the network')
  sent = { body }
  await expect(fetchProgram(ada, wayTo('ada.tar.gz', '0'.repeat(64)))).rejects.toThrow('isn’t the one')
  expect(installed()).toEqual([])
  // Without a checksum the same body is accepted, so the two failures haven't blocked a new
  // attempt.
  await fetchProgram(ada, wayTo('ada.tar.gz'))
  expect(installed()).toEqual(['ada@1.2.0'])
})

test('a download ends with the last thread that waits for it, and can begin again', async () => {
  server.removeAllListeners('request')
  let open = 0
  server.on('request', (_, response) => {
    open++
    response.on('close', () => open--)
    response.write('#!/bin/sh')
  })
  const threads = [new AbortController(), new AbortController()]
  const waiting = threads.map(({ signal }) => fetchProgram(ada, wayTo('ada'), signal))
  // Without a signal this call isn't counted as a thread, so it can't keep the download alive.
  const probe = fetchProgram(ada, wayTo('ada'))
  // Handles the rejections from the start, as some of them come before the test looks at them.
  const ends = Promise.allSettled([...waiting, probe])
  await expect.poll(() => open).toBe(1)
  threads[0]!.abort()
  await expect(waiting[0]).rejects.toThrow('aborted')
  // One of the two counted threads is still waiting, so the connection stays.
  expect(open).toBe(1)
  threads[1]!.abort()
  await expect.poll(() => open).toBe(0)
  await ends

  server.removeAllListeners('request')
  server.on('request', (_, response) => response.end(SCRIPT))
  await fetchProgram(ada, wayTo('ada'), new AbortController().signal)
  expect(installed()).toEqual(['ada@1.2.0'])
})

test('two agents whose ids and versions join to the same text have programs of their own', () => {
  const way = wayTo('ada')
  const [kit, other] = [
    { id: 'kit-1.0.0', name: 'Kit', version: 'beta' },
    { id: 'kit', name: 'Kit', version: '1.0.0-beta' },
  ]
  expect(programPath(kit!, way)).not.toBe(programPath(other!, way))
})

test('an answer without end is not read to its end', async () => {
  server.removeAllListeners('request')
  let isClosed = false
  server.on('request', (_, response) => {
    const send = () => {
      // `write` returns false once the buffer is full, and `drain` then continues the loop.
      while (!response.destroyed && response.write(Buffer.alloc(100_000)));
    }
    response.on('drain', send).on('close', () => (isClosed = true))
    send()
  })
  await expect(fetchText(wayTo('list').address, 1_000_000)).rejects.toThrow('longer than 1 MB')
  await expect.poll(() => isClosed).toBe(true)
})

test.each<Packed>(['ada.tar.gz', 'ada.zip'])('nothing of %s is unpacked if it holds too much', async file => {
  if (!canUnpack(file)) return
  const packed = join(folder, file)
  const files = join(folder, 'files')
  mkdirSync(files)
  // 19 bytes times 100,000 are 1.9 MB, which lies between the two limits below.
  writeFileSync(packed, packers[file]([{ name: 'bin/ada', text: SCRIPT.repeat(100_000) }]))
  await expect(unpack(packed, files, 1_000_000)).rejects.toThrow('holds more than 1 MB')
  expect(readdirSync(files)).toEqual([])
  await unpack(packed, files, 2_000_000)
  expect(readdirSync(files)).toEqual(['bin'])
})

const outside = () => join(folder, 'own')
const prey = () => join(outside(), 'file.txt')
/** Leads from the folder in which an archive is unpacked to the person's own file. */
const UP = '../../../../own/file.txt'
const attacks: [string, () => Entry[]][] = [
  ['a name that leads out', () => [{ name: UP, text: 'bad' }]],
  ['a full path', () => [{ name: prey(), text: 'bad' }]],
  [
    'a link to a folder',
    () => [
      { name: 'way', link: outside() },
      { name: 'way/file.txt', text: 'bad' },
    ],
  ],
  [
    'a link to a file',
    () => [
      { name: 'way', link: prey() },
      { name: 'way', text: 'bad' },
    ],
  ],
  [
    'a hard link',
    () => [
      { name: 'way', hardLink: prey() },
      { name: 'way', text: 'bad' },
    ],
  ],
  ['a program that is a link', () => [{ name: 'bin/ada', link: prey() }]],
]
test.each(
  attacks.flatMap(([what, list]) => (['ada.tar.gz', 'ada.zip'] as const).map(file => ({ file, list, what }))),
)('$file can’t write outside of its folder by $what', async ({ file, list }) => {
  if (!canUnpack(file)) return
  mkdirSync(outside())
  // The file begins without the right to run, so a `chmod` that followed a link to it would change
  // its mode.
  writeFileSync(prey(), 'good', { mode: 0o600 })
  const program = { name: 'bin/ada', text: SCRIPT }
  const entries = list()
  // The usual program is added unless the case brings its own `bin/ada`, so that a missing program
  // isn't what stops the installation.
  sent = {
    body: packers[file](entries.some(({ name }) => name === program.name) ? entries : [...entries, program]),
  }
  // Some archives are refused, and from others only the harmless part is taken.
  await fetchProgram(ada, wayTo(file)).catch(() => {})
  expect([readdirSync(outside()), readFileSync(prey(), 'utf8')]).toEqual([['file.txt'], 'good'])
  expect(isProgram(prey())).toBe(false)
})
