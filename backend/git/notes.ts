import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readPlainFileSync } from '../read-plain-file.ts'

const MAX_BYTES = 64 * 1024 * 1024

/**
 * Files that Orvo keeps in git's own folders. Those of a worktree lie beside git's records of it: git deletes them with the worktree,
 * and keeps them when the repository moves.
 */
const NOTES = {
  /**
   * Full name of the branch on which a worktree works. Another branch may be checked out there later, and its commits would count
   * as the worktree's work.
   */
  branch: 'orvo-branch',
  /** Commit on which the work begins, and the branch that had it then. */
  start: 'orvo-start',
  /** The project's local files that were copied into the worktree. */
  copies: 'orvo-copies',
  /** Files that the checkout itself has left changed. Git LFS, for example, installs its hooks in a new worktree. */
  firstFiles: 'orvo-first-files',
  /** Tells the worktree from a later one at the same path. */
  identity: 'orvo-identity',
  /** The state whose changes were brought into the project's folder as uncommitted ones. */
  brought: 'orvo-brought',
  /** Commits that were merged without being in the target branch, as by a squash. In the folder that all worktrees share. */
  arrived: 'orvo-arrived',
} as const
export type NoteName = keyof typeof NOTES

/** Reads a note. Empty if there is none, as in worktrees that another program or an earlier version has made. */
export function readNote(gitDir: string, name: NoteName): string {
  try {
    return String(readPlainFileSync(join(gitDir, NOTES[name]), MAX_BYTES) ?? '')
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!)) return ''
    throw error
  }
}
/** Writes a note to the disk at once. A power cut could otherwise leave it empty, which has another meaning. */
export const writeNote = (gitDir: string, name: NoteName, text: string): void =>
  writeFileSync(join(gitDir, NOTES[name]), text, { flush: true })
export const addToNote = (gitDir: string, name: NoteName, line: string): void =>
  writeFileSync(join(gitDir, NOTES[name]), `${line}\n`, { flag: 'a' })
