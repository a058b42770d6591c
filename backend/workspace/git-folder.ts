import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The nearest `.git` folder or file, in this folder or above it. */
export function findGitFolder(path: string): string | null {
  for (let place = path; ; place = dirname(place)) {
    const git = join(place, '.git')
    if (existsSync(git)) return git
    if (dirname(place) === place) return null
  }
}
