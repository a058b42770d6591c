import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** The folder in which git keeps what it knows of a place; null where no repository lies around it. */
export function findGitFolder(path: string): string | null {
  for (let place = path; ; place = dirname(place)) {
    const git = join(place, '.git')
    if (existsSync(git)) return git
    if (dirname(place) === place) return null
  }
}
