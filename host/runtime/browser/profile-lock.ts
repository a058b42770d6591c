import { readlinkSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { readComputerId } from '@system/computer.ts'
import { read, write } from './browser-profile.ts'

function readLock(userDataDir: string): string | null {
  try {
    return readlinkSync(join(userDataDir, 'SingletonLock'))
  } catch {
    return null
  }
}

/** Orvo may be open on another computer with the same home folder. Only the person knows if it is, so the lock stays. */
export class ForeignLockError extends Error {
  override readonly name = 'ForeignLockError'

  constructor(computer: string, lock: string) {
    super(
      `Orvo seems to be open on the computer ${computer}: close it there. If it isn't, for example because its data was copied here, delete ${lock} and start again.`,
    )
  }
}

/**
 * Removes the lock that a browser has left in its profile before this computer was renamed. The browser would take it for the lock
 * of another computer with the same home folder, and refuse to start. Only call this while no browser on this computer uses the
 * profile.
 */
export function removeRenamedLock(userDataDir: string, computer = readComputerId()): void {
  if (!computer) return
  const note = join(userDataDir, 'locked-by')
  const lock = readLock(userDataDir)
  // The lock is a link to "<host name>-<process id>".
  const name = lock?.replace(/-\d+$/, '') ?? hostname()
  const path = join(userDataDir, 'SingletonLock')
  if (name === hostname()) write(note, computer)
  // Without this note, the lock may be from another computer.
  else if (read(note) === computer) rmSync(path)
  else throw new ForeignLockError(name, path)
}
