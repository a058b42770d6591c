import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Returns the nearest `.git`, either in this folder or in one above it. In a worktree, it is a file. */
export function findGitFolder(path: string): string | null {
  for (let place = path; ; place = dirname(place)) {
    const git = join(place, '.git')
    if (existsSync(git)) return git
    if (dirname(place) === place) return null
  }
}
