import { renameSync, rmSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

// Windows refuses to rename or delete what another program has open, and an antivirus opens each new file for a moment. So what
// works at once on other systems has to be tried again there.

const TRIES = 10
const WAIT_MS = 100
export const isHeld = (error: unknown): boolean =>
  ['EACCES', 'EBUSY', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')
const isWorthWaiting = (error: unknown, triesLeft: number) =>
  process.platform === 'win32' && triesLeft > 0 && isHeld(error)

/** Renames a file or folder. */
export async function move(from: string, to: string, triesLeft = TRIES): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    if (!isWorthWaiting(error, triesLeft)) throw error
    await wait(WAIT_MS)
    await move(from, to, triesLeft - 1)
  }
}
export function moveSync(from: string, to: string, triesLeft = TRIES): void {
  try {
    renameSync(from, to)
  } catch (error) {
    if (!isWorthWaiting(error, triesLeft)) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, WAIT_MS)
    moveSync(from, to, triesLeft - 1)
  }
}

const WITH_PATIENCE = { recursive: true, force: true, maxRetries: 5, retryDelay: WAIT_MS }
/** Deletes a file or folder, if there is one. */
export const remove = (path: string): Promise<void> => rm(path, WITH_PATIENCE)
export const removeSync = (path: string): void => rmSync(path, WITH_PATIENCE)
