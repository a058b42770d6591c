import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { isPathInside } from '@shared/paths.ts'

/** A chain of links that is longer than this goes round in a circle. */
const MAX_LINKS = 40

/**
 * Follows links as far as the path exists, so that none leads out of a folder unseen; a link to nothing counts, since
 * writing to it makes a file where it leads.
 */
function realPath(path: string, links = 0): string | null {
  try {
    return realpathSync(path)
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const folder = realPath(parent, links)
    if (folder === null || links > MAX_LINKS) return null
    const full = join(folder, basename(path))
    const isLink = lstatSync(full, { throwIfNoEntry: false })?.isSymbolicLink()
    return isLink ? realPath(resolve(folder, readlinkSync(full)), links + 1) : full
  }
}

/** The full path of a file that an agent names; nothing when it lies outside the folder it works in. */
export function resolveInside(folder: string, path: string): string | null {
  const full = isAbsolute(path) ? resolve(path) : resolve(folder, path)
  const [real, root] = [realPath(full), realPath(folder)]
  return real !== null && root !== null && isPathInside(real, root) ? full : null
}

/** Before something is written or deleted: a link that came with a project's code could lead anywhere. */
export function requireInside(root: string | null, folder: string): void {
  if (root !== null && !resolveInside(root, folder))
    throw new Error(`${folder} is a link that leads out of the project. Nothing was changed there.`)
}
