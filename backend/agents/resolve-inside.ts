import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { getRelativePath, isPathInside } from '@shared/paths.ts'
import { findHead, findRepositoryFolder } from '../git/branch-of-folder.ts'

/** A longer chain of links is taken for a loop. */
const MAX_LINKS = 40

/**
 * The real path, even if the file doesn't exist yet. Also follows links to missing files, because writing to such a link creates
 * its target.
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

/** The full path of a file that an agent names; null if it is outside of the agent's folder. */
export function resolveInside(folder: string, path: string): string | null {
  const full = isAbsolute(path) ? resolve(path) : resolve(folder, path)
  const [real, root] = [realPath(full), realPath(folder)]
  return real !== null && root !== null && isPathInside(real, root) ? full : null
}

/** Names that Windows and macOS also open as `.git`: in capitals, shortened, with trailing dots or invisible characters. */
const GIT_FOLDER = /^(\.git|git~1)[ .]*(:.*)?$/i
const INVISIBLE = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g

/** Whether a path leads into a repository's Git folder, be it by a link or another name. */
export function isInGitFolder(folder: string, path: string): boolean {
  const [root = folder, real = path] = [folder, path].map(place => realPath(place) ?? place)
  const names = (getRelativePath(real, root) ?? '').split(/[/\\]/)
  if (names.some(name => GIT_FOLDER.test(name.replace(INVISIBLE, '')))) return true
  // The `.git` file may point to a Git folder of any name.
  const { file, text } = findHead(folder)
  const records = text ? [dirname(file), findRepositoryFolder(folder)] : []
  return records.some(place => isPathInside(place, root) && isPathInside(real, place))
}

/** Checked before writing or deleting: a link in a project's code could lead anywhere. */
export function requireInside(root: string | null, folder: string): void {
  if (root !== null && !resolveInside(root, folder))
    throw new Error(`${folder} is a link that leads out of the project. Nothing was changed there.`)
}
