import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { readNote, writeNote } from '../notes.ts'

/** Lists of files that were in a worktree before anybody worked there. */
type ListName = 'copies' | 'firstFiles'

/** Returns a text that changes whenever the file does. */
const stateOf = (file: string): string | null => {
  const found = lstatSync(file, { throwIfNoEntry: false })
  return found ? `${found.size} ${found.mtimeMs}` : null
}

interface Noted {
  gitDir: string
  root: string
}
export function noteFiles({ gitDir, root }: Noted, name: ListName, paths: readonly string[]): void {
  const states = Object.fromEntries(paths.map(path => [path, stateOf(join(root, path))]))
  writeNote(gitDir, name, JSON.stringify(states))
}

function readStates(gitDir: string, name: ListName): Record<string, string | null> {
  try {
    return JSON.parse(readNote(gitDir, name)) as Record<string, string | null>
  } catch {
    // Most worktrees have no such list, and a power cut may have emptied one. All their files count as work then.
    return {}
  }
}
/** Returns those files on a list that haven't changed since. `root` is the worktree's folder, which may have been moved. */
export function readNoted({ gitDir, root }: Noted, name: ListName): Set<string> {
  const states = Object.entries(readStates(gitDir, name))
  return new Set(states.flatMap(([path, state]) => (state === stateOf(join(root, path)) ? path : [])))
}
