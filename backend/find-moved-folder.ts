import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'

/**
 * Finds the topmost folder that moved when `from` became `to`. If the person's home folder has another name, for example, it moved
 * with all that was in it, also with worktrees far from their repository.
 */
export function findMovedFolder(from: string, to: string): { from: string; to: string } {
  const above = dirname(from)
  const hasMovedAlong = basename(from) === basename(to) && from !== to && !existsSync(above)
  return hasMovedAlong && above !== dirname(to) ? findMovedFolder(above, dirname(to)) : { from, to }
}
