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

/** Without asking git, which takes its time to start. Empty where there is none, as between two branches. */
export function findBranch(folder: string): string {
  // In a worktree it is a file that says where the rest is.
  const [, place = '.git'] = /^gitdir: (.*)$/m.exec(readText(join(folder, '.git'))) ?? []
  const head = readText(resolve(folder, place, 'HEAD'))
  const above = dirname(folder)
  if (!head && above !== folder) return findBranch(above)
  return /^ref: refs\/heads\/(.+)$/m.exec(head)?.[1] ?? ''
}
