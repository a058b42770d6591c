import { existsSync, realpathSync } from 'node:fs'
import { dirname, isAbsolute, join, sep } from 'node:path'
import { readPlainFileSync } from '../read-plain-file.ts'

const MAX_LENGTH = 4096
/** Reads one of the short files in which git keeps a name or path. Empty if there is none. */
export function readText(path: string): string {
  try {
    return String(readPlainFileSync(path, MAX_LENGTH) ?? '')
  } catch {
    return ''
  }
}

/**
 * Finds what a path in one of git's files leads to, or null. Git follows the links in it before it goes up at `..`. So the path
 * isn't shortened first, as `resolve` does: that could lead to another folder than git's.
 */
function follow(folder: string, path: string): string | null {
  // Git reads bytes. Those that are no text were replaced by this character, which could also lead elsewhere.
  if (path.includes('\uFFFD')) return null
  try {
    return realpathSync.native(isAbsolute(path) ? path : `${folder}${sep}${path}`)
  } catch {
    return null
  }
}
const withoutLineEnd = (text: string) => text.replace(/[\r\n]+$/, '')
/** Finds what a file in git's own folder leads to. Without such a file, that is the folder itself. */
export const followFile = (gitDir: string, file: string) =>
  follow(gitDir, withoutLineEnd(readText(join(gitDir, file))))
/** Finds git's own folder for a checkout. In worktrees and submodules, `.git` is a file that names it. */
export function findGitDir(root: string): string | null {
  const [, path = '.git'] = /^gitdir: (.+)$/s.exec(withoutLineEnd(readText(join(root, '.git')))) ?? []
  return follow(root, path)
}

/** Finds a repository's HEAD file without starting git. A subfolder has no `.git`, so its parent folders are searched. */
export function findHead(folder: string): { file: string; text: string } {
  const file = join(findGitDir(folder) ?? join(folder, '.git'), 'HEAD')
  const text = readText(file)
  const above = dirname(folder)
  return text || above === folder ? { file, text } : findHead(above)
}
/** Reads the current branch from the HEAD file, which is faster than starting git. Empty when HEAD is detached. */
export const findBranch = (folder: string): string =>
  /^ref: refs\/heads\/(.+)$/m.exec(findHead(folder).text)?.[1] ?? ''

/** Returns the folder that all worktrees of a repository share. It contains the branches. */
export function findRepositoryFolder(folder: string): string {
  const own = dirname(findHead(folder).file)
  return followFile(own, 'commondir') ?? own
}
/** Tells if the repository was cloned with only its latest commits (`--depth`). */
export const isShallow = (folder: string): boolean =>
  existsSync(join(findRepositoryFolder(folder), 'shallow'))
