import { createHash, randomUUID } from 'node:crypto'
import { chmod, mkdir, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { move, remove } from '@system/files.ts'

export type PackageFiles = ReadonlyMap<string, Buffer>

export interface ExtensionPackage {
  files: PackageFiles
  digest: string
}

export const PACKAGE_LIMITS = {
  packedBytes: 20_000_000,
  bytes: 100_000_000,
  fileBytes: 32_000_000,
  files: 2000,
}

/** Characters that mean something in web addresses, or aren't allowed in file names on some system. */
const RESERVED = /[%\\:*?"<>|\u0000-\u001F]/
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i
const MAX_NAME = 400

/** Tells if a path can't leave its folder on any system, and can be used in an address. */
export function isPlainName(name: string): boolean {
  const isPlain = (part: string) =>
    part !== '' && part !== '.' && part !== '..' && !/[. ]$/.test(part) && !DEVICE.test(part)
  return name.length <= MAX_NAME && !RESERVED.test(name) && name.split('/').every(isPlain)
}

export class PackageCollector {
  private readonly files = new Map<string, Buffer>()
  private readonly folded = new Set<string>()
  private bytes = 0

  /** Checks the name and the size of a file before its content is read. */
  expect(name: string, length: number): void {
    if (!isPlainName(name))
      throw new Error(`This package has a file with a name that can’t be used: ${name.slice(0, 200)}`)
    const folded = name.toLowerCase()
    if (this.folded.has(folded)) throw new Error(`This package holds ${name} twice.`)
    this.bytes += length
    if (
      this.folded.size >= PACKAGE_LIMITS.files ||
      length > PACKAGE_LIMITS.fileBytes ||
      this.bytes > PACKAGE_LIMITS.bytes
    )
      throw new Error('This package is too large.')
    this.folded.add(folded)
  }
  add(name: string, content: Buffer): void {
    this.files.set(name, content)
  }
  finish(): ExtensionPackage {
    const hash = createHash('sha256')
    for (const name of [...this.files.keys()].toSorted()) {
      const content = this.files.get(name)!
      hash.update(`${name}\0${content.length}\0`).update(content)
    }
    return { files: this.files, digest: hash.digest('hex') }
  }
}

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  )

/**
 * Stores a package. Its files are written to a new folder, which is renamed last. So if this is interrupted, no part of a package
 * is left.
 */
export async function storePackage(folder: string, { files, digest }: ExtensionPackage): Promise<void> {
  const place = join(folder, digest)
  if (await exists(place)) return
  const beside = join(folder, `new-${randomUUID()}`)
  try {
    await mkdir(beside, { recursive: true, mode: 0o700 })
    for (const [name, content] of files) {
      const path = join(beside, ...name.split('/'))
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await writeFile(path, content, { mode: 0o600 })
    }
    await chmod(beside, 0o700)
    await move(beside, place)
  } catch (error) {
    await remove(beside)
    if (!(await exists(place))) throw error
  }
}
