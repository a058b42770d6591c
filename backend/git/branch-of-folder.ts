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

/** In a worktree it stands apart from the folder, and in a folder below the top of a repository above that. */
export function findHead(folder: string): { file: string; text: string } {
  const [, place = '.git'] = /^gitdir: (.*)$/m.exec(readText(join(folder, '.git'))) ?? []
  const file = resolve(folder, place, 'HEAD')
  const text = readText(file)
  const above = dirname(folder)
  return text || above === folder ? { file, text } : findHead(above)
}
/** Without asking git, which takes its time to start. Empty where there is none, as between two branches. */
export const findBranch = (folder: string): string =>
  /^ref: refs\/heads\/(.+)$/m.exec(findHead(folder).text)?.[1] ?? ''

/** All worktrees of a repository have the same branches. */
export function findRepositoryFolder(folder: string): string {
  const own = dirname(findHead(folder).file)
  return resolve(own, readText(join(own, 'commondir')).trim())
}
