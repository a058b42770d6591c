import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import { nameFromTitle } from '@shared/branch-words.ts'

/**
 * Returns the folder for a worktree with this name. `docker compose` calls its project after the folder, and keeps only a-z, 0-9, "-"
 * and "_". Worktrees with the same letters would share containers and data bases. So the folder's name has the project's, from the
 * folder of all its worktrees (`parent`), and ends with letters of its own. It isn't longer than other names of worktrees.
 */
export function worktreeFolder(parent: string, name: string): string {
  const project = basename(parent).replace(/-[0-9a-f]{8}$/, '')
  const digest = createHash('sha1').update(join(parent, name)).digest()
  const own = digest.readUInt32BE().toString(36).padStart(4, '0').slice(-4)
  return join(parent, [nameFromTitle(project, 12), nameFromTitle(name, 22), own].filter(Boolean).join('-'))
}
