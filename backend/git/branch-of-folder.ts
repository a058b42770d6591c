import { dirname, join, resolve } from 'node:path'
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
 * Finds a repository's HEAD file without starting git. In a worktree, `.git` is a file that names the real folder. A subfolder
 * has no `.git`, so its parent folders are searched.
 */
export function findHead(folder: string): { file: string; text: string } {
  const [, place = '.git'] = /^gitdir: (.*)$/m.exec(readText(join(folder, '.git'))) ?? []
  const file = resolve(folder, place, 'HEAD')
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
  return resolve(own, readText(join(own, 'commondir')).trim())
}
