import { lstatSync, readFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/**
 * Lists of files that were in a worktree before anybody worked there, kept in its git folder: copies of the project's local files,
 * and files that the checkout itself left changed. Git LFS, for example, installs its hooks in a new worktree.
 */
export type NoteName = 'orvo-copies' | 'orvo-first-files'

/** Returns a text that changes whenever the file does. */
const stateOf = (file: string): string | null => {
  const found = lstatSync(file, { throwIfNoEntry: false })
  return found ? `${found.size} ${found.mtimeMs}` : null
}

interface Noted {
  gitDir: string
  root: string
}
export async function noteFiles(
  { gitDir, root }: Noted,
  name: NoteName,
  paths: readonly string[],
): Promise<void> {
  const states = Object.fromEntries(paths.map(path => [path, stateOf(join(root, path))]))
  await writeFile(join(gitDir, name), JSON.stringify(states))
}

function readStates(list: string): Record<string, string | null> {
  try {
    return JSON.parse(readFileSync(list, 'utf8')) as Record<string, string | null>
  } catch {
    // Most worktrees have no such list, and a power cut may have emptied one. All their files count as work then.
    return {}
  }
}
/** Returns those files on a list that haven't changed since. `root` is the worktree's folder, which may have been moved. */
export function readNoted({ gitDir, root }: Noted, name: NoteName): Set<string> {
  const states = Object.entries(readStates(join(gitDir, name)))
  return new Set(states.flatMap(([path, state]) => (state === stateOf(join(root, path)) ? path : [])))
}
