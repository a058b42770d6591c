import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { getRelativePath, isPathInside } from '@shared/paths.ts'
import { findHead, findRepositoryFolder } from '../git/branch-of-folder.ts'

/** How many links are followed. A longer chain is taken for a loop. */
const MAX_LINKS = 40

/**
 * Returns the path without links, even if the file doesn't exist yet. A link to a missing file is followed, too, because writing
 * to it creates the file it leads to.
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

/** Returns the full path of a file that an agent names. Null if the file is outside of the agent's folder. */
export function resolveInside(folder: string, path: string): string | null {
  const full = isAbsolute(path) ? resolve(path) : resolve(folder, path)
  const [real, root] = [realPath(full), realPath(folder)]
  return real !== null && root !== null && isPathInside(real, root) ? full : null
}

/**
 * Matches all names by which Windows and macOS open the folder `.git`: in capitals, shortened, with dots at the end or invisible
 * characters.
 */
const GIT_FOLDER = /^(\.git|git~1)[ .]*(:.*)?$/i
const INVISIBLE = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g

/** Tells if a path leads into git's own folder, even through a link or under another name. */
export function isInGitFolder(folder: string, path: string): boolean {
  const [root = folder, real = path] = [folder, path].map(place => realPath(place) ?? place)
  const names = (getRelativePath(real, root) ?? '').split(/[/\\]/)
  if (names.some(name => GIT_FOLDER.test(name.replace(INVISIBLE, '')))) return true
  // In a worktree, `.git` is a file that names the real folder, which may be called anything.
  const { file, text } = findHead(folder)
  const records = text ? [dirname(file), findRepositoryFolder(folder)] : []
  return records.some(place => isPathInside(place, root) && isPathInside(real, place))
}

/**
 * Throws if a folder is really outside of the project. Called before something is written or deleted there, because a link in the
 * project could lead anywhere.
 */
export function requireInside(root: string | null, folder: string): void {
  if (root !== null && !resolveInside(root, folder))
    throw new Error(`${folder} is a link that leads out of the project. Nothing was changed there.`)
}
