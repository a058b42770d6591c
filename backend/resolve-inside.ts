import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { getRelativePath, isPathInside } from '@shared/paths.ts'
import { homeFolder, inRealFolder, toRealPath } from '@system/places.ts'
import { findHead, findRepositoryFolder } from './git/branch-of-folder.ts'

/**
 * Returns the full path of a file that an agent names, in the real form of its folder. Null if the file is outside of the agent's
 * folder.
 */
export function resolveInside(folder: string, path: string): string | null {
  const root = toRealPath(folder)
  const full = resolve(root, path)
  if (!isPathInside(toRealPath(full), root)) return null
  return inRealFolder(full)
}

/**
 * Matches all names by which Windows and macOS open the folder `.git`: in capitals, shortened, with dots at the end or invisible
 * characters.
 */
const GIT_FOLDER = /^(\.git|git~1)[ .]*(:.*)?$/i
const INVISIBLE = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g

/** Tells if a path leads into git's own folder, even through a link or under another name. */
export function isInGitFolder(folder: string, path: string): boolean {
  const [root, real] = [toRealPath(folder), toRealPath(path)]
  const names = (getRelativePath(real, root) ?? '').split(/[/\\]/)
  if (names.some(name => GIT_FOLDER.test(name.replace(INVISIBLE, '')))) return true
  // In a worktree, `.git` is a file that names the real folder, which may be called anything.
  const { file, text } = findHead(folder)
  const records = text ? [dirname(file), findRepositoryFolder(folder)] : []
  return records.some(place => isPathInside(place, root) && isPathInside(real, place))
}

/**
 * Throws if a folder is really outside of another one, such as its project. Called before something is written or deleted there,
 * because a link in the project could lead anywhere.
 */
export function requireInside(root: string | null, folder: string): void {
  if (root !== null && !resolveInside(root, folder))
    throw new Error(`${folder} is a link that leads out of ${root}. Nothing was changed there.`)
}

/**
 * Throws if a link leads out of a repository on the way to a file or folder. Work is often planned long before it begins, and any
 * branch that was checked out meanwhile may have brought such a link.
 */
export function requireInRepository(place: string): void {
  const path = resolve(place)
  for (let root = dirname(path); root !== dirname(root); root = dirname(root)) {
    // Some people keep their home folder in a repository. Its links to other disks are their own.
    const isRepository = existsSync(join(root, '.git')) && toRealPath(root) !== homeFolder()
    if (!isRepository || resolveInside(root, path)) continue
    const real = toRealPath(path)
    throw new Error(
      `A link in ${root} leads from ${path} to ${real}. If you want to work there, use ${real} itself.`,
    )
  }
}
