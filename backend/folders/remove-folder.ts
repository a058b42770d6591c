import { createHash, randomBytes } from 'node:crypto'
import { chmodSync, lstatSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isHeld, move, moveSync, remove } from '@system/files.ts'
import { quoteWord } from '@system/shells.ts'
import { findMount } from './folder-use.ts'
import { surveyFolder, walkFolders } from './survey-folder.ts'

/**
 * Beginnings of the names that a folder has while it is being removed. It is renamed, checked once more, renamed again and then
 * deleted. So after a crash, its name tells if it has to be moved back or deleted. Renaming works even on a full disk.
 */
const MOVED = '.orvo-moved-'
const REMOVED = '.orvo-removed-'
const MARK_BYTES = 4
/** Id of the process that started this one. If the backend is killed, it changes. */
const asker = process.ppid
/** Returns a short text by which folders are told apart that had the same name. */
const markOf = (path: string) => createHash('sha1').update(path).digest('hex').slice(0, 8)

const nameIn = (folder: string, path: string, kind: string, mark: string) =>
  join(folder, `${kind}${mark}-${basename(path)}`)

/** Finds a reason why a folder can't be deleted completely. Null if it can. */
export function findObstacle(folder: string): string | null {
  const mount = findMount(folder)
  if (mount) return `${mount} is mounted from another place. Unmount it first.`
  const { foreign } = surveyFolder(folder)
  return (
    foreign &&
    `${foreign} belongs to another user, so it can't be deleted from here. If a container made it, run in a terminal: sudo chown -R "$USER" ${quoteWord(folder)}`
  )
}

/** Moves a folder back. Throws if there is a new one at its old place, because renaming only replaces empty folders. */
function putBack(from: string, path: string): void {
  try {
    moveSync(from, path)
  } catch {
    throw new Error(`${path} was made anew while it was being removed. What it held before is in ${from}.`)
  }
}

/**
 * Renames a folder and calls `look`, to check it once more. Nothing new can begin to use it under its old name. If `look` returns
 * a reason to keep the folder, it is moved back. Otherwise, returns its new path, so that it can be deleted.
 */
export async function takeAway(
  path: string,
  look: (place: string) => Promise<string | null>,
  /** The folder is moved in here until it is deleted. Has to be on the same disk. */
  folder = dirname(path),
): Promise<{ gone: string } | { reason: string }> {
  const before = lstatSync(path)
  if (!before.isDirectory()) throw new Error(`${path} is no folder.`)
  // The backend was killed. Its next start may have completed this removal already, and wouldn't find the folder if it were moved
  // now.
  if (process.ppid !== asker) throw new Error('Nobody waits for this removal any more.')
  const mark = markOf(path) + randomBytes(MARK_BYTES).toString('hex')
  const moved = nameIn(folder, path, MOVED, mark)
  await move(path, moved).catch((error: unknown) => {
    if (!isHeld(error)) throw error
    throw new Error(`${path} can't be removed: a program uses it, or its access rights forbid it.`, {
      cause: error,
    })
  })
  try {
    const { dev, ino } = lstatSync(moved)
    const isOther = dev !== before.dev || ino !== before.ino
    const mount = findMount(moved)
    const reason =
      (isOther && 'another folder was put in its place') ||
      (mount && `${mount} is mounted`) ||
      (await look(moved))
    if (!reason) {
      const gone = nameIn(folder, path, REMOVED, mark)
      moveSync(moved, gone)
      return { gone }
    }
    putBack(moved, path)
    return { reason }
  } catch (error) {
    if (lstatSync(moved, { throwIfNoEntry: false })) putBack(moved, path)
    throw error
  }
}

/** Deletes a folder that was moved away by `takeAway`. Throws if something is mounted in it. */
export async function deleteTree(folder: string): Promise<{ hadToUnlock: boolean }> {
  try {
    await remove(folder)
    return { hadToUnlock: false }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code !== 'EACCES' && code !== 'EPERM') throw error
    // Some tools write-protect what they install, so the folders are made writable first.
    const folders = walkFolders(folder, place => chmodSync(place, 0o700))
    while (!folders.next().done);
    await remove(folder)
    return { hadToUnlock: true }
  }
}

/**
 * Completes removals after a crash. Folders that were only moved are moved back, and the others are deleted. If there is a new
 * folder at the old place, the old one stays where it is until the next start.
 */
export async function settleRemoval({
  path,
  folder: parent = dirname(path),
}: {
  path: string
  folder?: string
}): Promise<null> {
  const isOf = (name: string, kind: string) =>
    name.startsWith(kind + markOf(path)) && name.endsWith(`-${basename(path)}`)
  const names = readdirSync(parent)
  const errors: unknown[] = []
  // Folders with the person's work are moved back first. If one of them fails, the others are still handled.
  for (const name of names)
    if (isOf(name, MOVED))
      try {
        putBack(join(parent, name), path)
      } catch (error) {
        errors.push(error)
      }
  for (const name of names)
    if (isOf(name, REMOVED))
      await deleteTree(join(parent, name)).catch((error: unknown) => errors.push(error))
  if (errors.length) throw errors[0]
  return null
}
