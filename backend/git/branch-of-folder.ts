import { dirname, join, resolve } from 'node:path'
import { readPlainFileSync } from '../read-plain-file.ts'

const MAX_HEAD = 4096
function readText(path: string): string {
  try {
    return String(readPlainFileSync(path, MAX_HEAD) ?? '')
  } catch {
    return ''
  }
}

/**
 * Finds HEAD without git. In a worktree `.git` is a file that names the real folder; a subfolder has none, so its parents are
 * searched.
 */
export function findHead(folder: string): { file: string; text: string } {
  const [, place = '.git'] = /^gitdir: (.*)$/m.exec(readText(join(folder, '.git'))) ?? []
  const file = resolve(folder, place, 'HEAD')
  const text = readText(file)
  const above = dirname(folder)
  return text || above === folder ? { file, text } : findHead(above)
}
/** The branch as HEAD names it: starting git would take longer. Empty when HEAD is detached. */
export const findBranch = (folder: string): string =>
  /^ref: refs\/heads\/(.+)$/m.exec(findHead(folder).text)?.[1] ?? ''

/** The folder that all worktrees of a repository share, with its branches. */
export function findRepositoryFolder(folder: string): string {
  const own = dirname(findHead(folder).file)
  return resolve(own, readText(join(own, 'commondir')).trim())
}
