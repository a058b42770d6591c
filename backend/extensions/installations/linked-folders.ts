import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { FolderWatch } from '../../watch-folders.ts'

const MAX_FOLDERS = 200

async function foldersIn(root: string): Promise<string[]> {
  const found = [root]
  for (const folder of found) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const entry of entries)
      if (entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
        found.push(join(folder, entry.name))
    if (found.length > MAX_FOLDERS) break
  }
  return found.slice(0, MAX_FOLDERS)
}

/** Follows the folders in which people build their own extensions. */
export class LinkedFolders {
  private roots: readonly string[] = []
  private readonly watch: FolderWatch

  constructor(private readonly changed: () => void) {
    this.watch = new FolderWatch(() => {
      // A build may have made new folders.
      void this.follow(this.roots)
      this.changed()
    })
  }
  async follow(roots: readonly string[]): Promise<void> {
    this.roots = roots
    const folders = (await Promise.all(roots.map(foldersIn))).flat()
    if (this.roots === roots) this.watch.follow(folders)
  }
  close(): void {
    this.roots = []
    this.watch.close()
  }
}
