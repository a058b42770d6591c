/*
 * Finds the folders under linked extension roots, watches them, and gives a folder a text that
 * changes with its files. LinkedFolders walks each root with foldersIn and hands the result to one
 * FolderWatch. Each change it reports starts a new walk and then calls the owner's callback. The
 * roots followed last are the shared state that decides if a finished walk still counts.
 */
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { readEntries } from '@system/files.ts'
import { FolderWatch } from '../../watch-folders.ts'

const MAX_FOLDERS = 200

export const isDevelopment = (): boolean => process.argv.includes('--dev')
export function canLinkFolders(settings: Partial<AppSettings>): boolean {
  return isDevelopment() || !!settings.extensionsDeveloperMode
}

/**
 * Returns a text that changes when a file in the folder does. Only uses the sizes and times of the files, and doesn't read them.
 */
export async function stampFolder(root: string): Promise<string> {
  const stamps = (await foldersIn(root)).map(async folder => {
    const entries = await readEntries(folder)
    const files = entries.filter(entry => !entry.isDirectory()).map(entry => join(folder, entry.name))
    const states = files.map(async file => {
      const { mtimeMs, size } = await lstat(file)
      return `${file} ${size} ${mtimeMs}`
    })
    // The folder itself is part of the text, so adding or removing an empty folder changes it too.
    return [folder, ...(await Promise.all(states))]
  })
  return (await Promise.all(stamps)).flat().join('\n')
}

/**
 * Walks breadth first: the loop also visits the folders that it appends to its own list. Folders
 * that can't be read count as empty. At most 200 are returned for each root, those nearest to it
 * first.
 */
async function foldersIn(root: string): Promise<string[]> {
  const found = [root]
  for (const folder of found) {
    const entries = await readEntries(folder).catch(() => [])
    for (const entry of entries)
      if (entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
        found.push(join(folder, entry.name))
    if (found.length > MAX_FOLDERS) break
  }
  return found.slice(0, MAX_FOLDERS)
}

export class LinkedFolders {
  private roots: readonly string[] = []
  private readonly watch: FolderWatch

  constructor(private readonly changed: () => void) {
    this.watch = new FolderWatch(() => {
      // Follows the folders anew, because there may be new ones in them.
      void this.follow(this.roots)
      this.changed()
    })
  }
  async follow(roots: readonly string[]): Promise<void> {
    this.roots = roots
    const folders = (await Promise.all(roots.map(foldersIn))).flat()
    // Compares the array itself, not its content. If follow or close has set other roots during
    // the walk, this older result is dropped.
    if (this.roots === roots) this.watch.follow(folders)
  }
  close(): void {
    this.roots = []
    this.watch.close()
  }
}
