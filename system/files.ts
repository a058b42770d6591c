import { type Dirent, lstatSync, readdirSync, renameSync, rmSync, type Stats } from 'node:fs'
import { lstat, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

// Windows refuses to rename or delete what another program has open, and an antivirus opens each new file for a moment. So what
// works at once on other systems has to be tried again there.

const TRIES = 10
const WAIT_MS = 100
export const isHeld = (error: unknown): boolean =>
  ['EACCES', 'EBUSY', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')
/**
 * Tells if Windows refused to change a file because another program has it open. Missing access rights look the same there, but are
 * rarer.
 */
export const isOpenElsewhere = (error: unknown): boolean => process.platform === 'win32' && isHeld(error)
const isWorthWaiting = (error: unknown, triesLeft: number) => triesLeft > 0 && isOpenElsewhere(error)

async function patiently(act: () => Promise<void>, triesLeft = TRIES): Promise<void> {
  try {
    await act()
  } catch (error) {
    if (!isWorthWaiting(error, triesLeft)) throw error
    await wait(WAIT_MS)
    await patiently(act, triesLeft - 1)
  }
}
function patientlySync(act: () => void, triesLeft = TRIES): void {
  try {
    act()
  } catch (error) {
    if (!isWorthWaiting(error, triesLeft)) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, WAIT_MS)
    patientlySync(act, triesLeft - 1)
  }
}

/** Renames a file or folder. */
export const move = (from: string, to: string): Promise<void> => patiently(() => rename(from, to))
export const moveSync = (from: string, to: string): void => patientlySync(() => renameSync(from, to))

/** Deletes a file, if there is one. Fails if a folder has taken its place, which may hold work of the person. */
export const removeFile = (path: string): Promise<void> => patiently(() => rm(path, { force: true }))
export const removeFileSync = (path: string): void => patientlySync(() => rmSync(path, { force: true }))

const WITH_PATIENCE = { recursive: true, force: true, maxRetries: 5, retryDelay: WAIT_MS }
/** Deletes a file or folder, if there is one. */
export const remove = (path: string): Promise<void> => rm(path, WITH_PATIENCE)
export const removeSync = (path: string): void => rmSync(path, WITH_PATIENCE)

/** Tells if the person has forbidden Orvo to read a folder when macOS asked. Other systems use this code for other reasons. */
export const isForbiddenByPerson = (error: unknown): boolean =>
  process.platform === 'darwin' && (error as NodeJS.ErrnoException).code === 'EPERM'

/** An entry of a folder, with its kind. */
export type Entry = Pick<Dirent, 'name' | 'isDirectory' | 'isFile' | 'isSymbolicLink'>
/**
 * On Windows, Node.js takes everything for a link that OneDrive keeps, also the folders of whole projects. Only a closer look tells
 * what such an entry is.
 */
const needsLook = (entry: Dirent) => process.platform === 'win32' && entry.isSymbolicLink()
const withKind = (entry: Dirent, found: Stats | null | undefined): Entry =>
  found ? Object.assign(found, { name: entry.name }) : entry
/** Reads a folder. */
export async function readEntries(folder: string): Promise<Entry[]> {
  const look = async (entry: Dirent) =>
    needsLook(entry) ? withKind(entry, await lstat(join(folder, entry.name)).catch(() => null)) : entry
  return await Promise.all((await readdir(folder, { withFileTypes: true })).map(look))
}
export const readEntriesSync = (folder: string): Entry[] =>
  readdirSync(folder, { withFileTypes: true }).map(entry =>
    needsLook(entry)
      ? withKind(entry, lstatSync(join(folder, entry.name), { throwIfNoEntry: false }))
      : entry,
  )
