import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { readEntries } from '@system/files.ts'
import { readPlainFile } from '../../read-plain-file.ts'
import { type ExtensionPackage, PACKAGE_LIMITS, PackageCollector } from './package-files.ts'

/** Tells if a file doesn't belong to the extension. That is so for hidden files and installed packages. */
const isLeftOut = (name: string) => name.startsWith('.') || name === 'node_modules'

/** Reads an extension from its folder, as if it had been packed. Throws if there are links, because they may lead anywhere. */
export async function readFolder(folder: string): Promise<ExtensionPackage> {
  const collector = new PackageCollector()
  async function enter(inside: string): Promise<void> {
    const entries = await readEntries(join(folder, inside))
    for (const entry of entries) {
      if (isLeftOut(entry.name)) continue
      const name = inside ? `${inside}/${entry.name}` : entry.name
      if (entry.isDirectory()) await enter(name)
      else if (!entry.isFile()) throw new Error(`This folder holds more than plain files: ${name}`)
      else {
        const path = join(folder, name)
        collector.expect(name, (await lstat(path)).size)
        const content = await readPlainFile(path, PACKAGE_LIMITS.fileBytes)
        if (!content) throw new Error('This package is too large.')
        collector.add(name, content)
      }
    }
  }
  await enter('')
  return collector.finish()
}
