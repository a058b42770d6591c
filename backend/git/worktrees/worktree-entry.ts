import { existsSync, readdirSync, readFileSync, rmdirSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { remove } from '@system/files.ts'
import { inRealFolder } from '@system/places.ts'

/** Returns the folder of the worktree to which an entry in `.git/worktrees` leads. Null if the entry is gone. */
function readWorktreeFolder(entry: string): string | null {
  const file = join(entry, 'gitdir')
  return existsSync(file) ? dirname(resolve(entry, readFileSync(file, 'utf8').trim())) : null
}
/** Returns the folder in `.git/worktrees` that git keeps for a worktree. Null when git has forgotten the worktree. */
export function findEntry(commonDir: string, path: string): string | null {
  const entries = join(commonDir, 'worktrees')
  if (!existsSync(entries)) return null
  const leadsTo = (entry: string) => {
    const place = readWorktreeFolder(entry)
    return place !== null && inRealFolder(place) === path
  }
  return (
    readdirSync(entries)
      .map(name => join(entries, name))
      .find(leadsTo) ?? null
  )
}
/**
 * Tells if a worktree was moved together with its repository, such as with a home folder that was copied to another computer. The
 * worktree then still names its entry, and that leads to a folder that is gone. An entry in use belongs to another worktree.
 */
export function hasMovedAlong(commonDir: string, path: string): boolean {
  const link = join(path, '.git')
  if (!statSync(link, { throwIfNoEntry: false })?.isFile()) return false
  const place = readWorktreeFolder(join(commonDir, 'worktrees', basename(readFileSync(link, 'utf8').trim())))
  return place !== null && !existsSync(place)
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
