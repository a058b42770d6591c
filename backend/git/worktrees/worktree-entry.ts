import { existsSync, readdirSync, readFileSync, rmdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { remove } from '@system/files.ts'
import { inRealFolder } from '@system/places.ts'

/** Returns the folder in `.git/worktrees` that git keeps for a worktree. Null when git has forgotten the worktree. */
export function findEntry(commonDir: string, path: string): string | null {
  const entries = join(commonDir, 'worktrees')
  if (!existsSync(entries)) return null
  const leadsTo = (entry: string) => {
    const file = join(entry, 'gitdir')
    return (
      existsSync(file) && inRealFolder(dirname(resolve(entry, readFileSync(file, 'utf8').trim()))) === path
    )
  }
  return (
    readdirSync(entries)
      .map(name => join(entries, name))
      .find(leadsTo) ?? null
  )
}
/**
 * Makes git forget a single worktree. `git worktree prune` would also forget those on unplugged disks, and `git worktree remove`
 * needs the worktree's folder.
 */
export async function forgetEntry(entry: string): Promise<void> {
  await remove(entry)
  try {
    rmdirSync(dirname(entry))
  } catch {
    // The folder can't be removed while it contains other worktrees' entries.
  }
}
