import { Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { readPlainFile } from '../../read-plain-file.ts'
import { type ExtensionPackage, PACKAGE_LIMITS, PackageCollector } from './package-files.ts'

const BLOCK = 512
const damaged = () => new Error('This package is damaged.')

function textAt(block: Buffer, from: number, to: number): string {
  const part = block.subarray(from, to)
  const end = part.indexOf(0)
  return part.toString('utf8', 0, end < 0 ? part.length : end)
}

async function unpack(packed: Buffer): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  const stream = Readable.from([packed]).pipe(createGunzip())
  try {
    for await (const chunk of stream as AsyncIterable<Buffer>) {
      size += chunk.length
      // Stops early, because even a tiny archive can contain any amount of data.
      if (size > PACKAGE_LIMITS.bytes + PACKAGE_LIMITS.files * 2 * BLOCK) {
        stream.destroy()
        throw new Error('This package is too large.')
      }
      chunks.push(chunk)
    }
  } catch (error) {
    throw 'code' in (error as object) ? damaged() : error
  }
  return Buffer.concat(chunks)
}

function readHeader(header: Buffer): { name: string; length: number; type: string } {
  const length = Number.parseInt(textAt(header, 124, 136).trim() || '0', 8)
  // When the checksum is calculated, its own field counts as blanks.
  let sum = 8 * 32
  for (const [index, byte] of header.entries()) if (index < 148 || index >= 156) sum += byte
  if (!(length >= 0) || sum !== Number.parseInt(textAt(header, 148, 156).trim(), 8)) throw damaged()
  const prefix = textAt(header, 257, 262) === 'ustar' ? textAt(header, 345, BLOCK - 12) : ''
  return {
    name: `${prefix ? `${prefix}/` : ''}${textAt(header, 0, 100)}`,
    length,
    type: String.fromCharCode(header[156] || 48),
  }
}

/** Reads an archive that was made by `npm pack`. Throws if it contains anything but plain files. */
export async function readArchive(path: string): Promise<ExtensionPackage> {
  const packed = await readPlainFile(path, PACKAGE_LIMITS.packedBytes)
  if (!packed) throw new Error('This package is too large.')
  const all = await unpack(packed)
  const collector = new PackageCollector()
  /** Name of the next file. A long name has an entry of its own before the file. */
  let longName: string | null = null
  for (let at = 0; at + BLOCK <= all.length;) {
    const header = all.subarray(at, at + BLOCK)
    if (header.every(byte => !byte)) break
    const { name, length, type } = readHeader(header)
    const body = all.subarray(at + BLOCK, at + BLOCK + length)
    if (body.length < length) throw damaged()
    at += BLOCK + Math.ceil(length / BLOCK) * BLOCK
    if (type === 'L') longName = textAt(body, 0, body.length)
    else if (type === 'x') longName = /^\d+ path=(.*)$/m.exec(body.toString('utf8'))?.[1] ?? longName
    else if (type !== 'g' && type !== '5') {
      const whole = longName ?? name
      longName = null
      if (type !== '0') throw new Error(`This package holds more than plain files: ${whole.slice(0, 200)}`)
      const inside = whole.replace(/^package\//, '')
      collector.expect(inside, length)
      // Copies the content, because the whole archive would otherwise stay in memory.
      collector.add(inside, Buffer.from(body))
    }
    if (type === '5') longName = null
  }
  return collector.finish()
}
