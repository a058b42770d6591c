/*
 * Makes a sentence from the path in a Node error and a reason looked up by its code, and leaves
 * missing target folders to `explainFolder`.
 */
import { dirname } from 'node:path'
import { explainFolder } from './explain-folder.ts'

/**
 * Each text continues a sentence that begins with the path.
 */
const REASONS: Record<string, string> = {
  ENOENT: 'does not exist',
  EEXIST: 'is there already',
  EACCES: 'is closed to Orvo: check its access rights',
  EPERM: 'is closed to Orvo: check its access rights',
  EBUSY: 'is open in another program: close it there',
  EROFS: 'lies on a disk that takes no changes',
  EISDIR: 'is a folder',
  ENOTDIR: 'lies in something that is no folder',
  ENOSPC: 'has no room: the disk is full',
}

/** Explains in plain words why a file couldn't be read or written. Null for errors that aren't about a file. */
export function explainFile(error: unknown, about?: string): string | null {
  const { code = '', dest, path, syscall } = error as NodeJS.ErrnoException & { dest?: string }
  const named = about ?? dest ?? path
  const reason = REASONS[code]
  if (!named || !reason) return null
  if (syscall === 'mkdir' && code === 'EEXIST') return `${named} is no folder, and Orvo needs one there.`
  // When copying, ENOENT can mean the source or the target's folder. If `explainFolder` finds no
  // fault with that folder, the source is named.
  if (dest && code === 'ENOENT') return explainFolder(dirname(dest)) ?? `${path} ${reason}.`
  return `${named} ${reason}.`
}
