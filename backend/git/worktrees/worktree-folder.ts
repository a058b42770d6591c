import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import { nameFromTitle } from '@shared/branch-words.ts'

/**
 * Returns the folder for a worktree with this name. `docker compose` names containers and volumes after the folder, and drops all
 * but a-z, 0-9, "-" and "_" from its name. Worktrees that differ only in the rest, or belong to different projects, would share
 * their databases. So the folder's name contains that of the project, which comes from `parent`, and ends with four letters of its
 * own.
 */
export function worktreeFolder(parent: string, name: string): string {
  const project = basename(parent).replace(/-[0-9a-f]{8}$/, '')
  const digest = createHash('sha1').update(join(parent, name)).digest()
  const own = digest.readUInt32BE().toString(36).padStart(4, '0').slice(-4)
  return join(parent, [nameFromTitle(project, 12), nameFromTitle(name, 22), own].filter(Boolean).join('-'))
}
