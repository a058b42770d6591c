import { createHash, randomBytes } from 'node:crypto'
import { chmodSync, lstatSync, readdirSync, renameSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { findMount } from './folder-use.ts'
import { surveyFolder, walkFolders } from './survey-folder.ts'

/**
 * A folder goes by one rename to a name beside it, a second look, and only then the slow part. Its name tells how far it is, so
 * that whoever finds it after an accident can put it back or finish: nothing is ever left half. A full disk allows renames.
 */
const MOVED = '.orvo-moved-'
const REMOVED = '.orvo-removed-'
const MARK_BYTES = 4
/** Windows gives a folder free some time after the program that used it has ended. */
const RELEASE_TRIES = 10
const RELEASE_MS = 100
/** The backend that asked; killed, it makes another process our parent. */
const asker = process.ppid
/** Several folders of one name may wait in one place. */
const markOf = (path: string) => createHash('sha1').update(path).digest('hex').slice(0, 8)

const nameIn = (folder: string, path: string, kind: string, mark: string) =>
  join(folder, `${kind}${mark}-${basename(path)}`)

/** What keeps a folder from being removed whole, in a sentence; null when nothing does. */
export function findObstacle(folder: string): string | null {
  const mount = findMount(folder)
  if (mount) return `${mount} is mounted from another place. Unmount it first.`
  const { foreign } = surveyFolder(folder)
  return foreign && `${foreign} belongs to another user, so it can't be deleted from here.`
}

/** A rename replaces nothing but an empty folder. */
function putBack(from: string, path: string): void {
  try {
    renameSync(from, path)
  } catch {
    throw new Error(`${path} was made anew while it was being removed. What it held before is in ${from}.`)
  }
}

/**
 * Takes a folder from its place. `look` sees it where nobody finds it by its old name any more, so what is true then stays true;
 * with a reason it comes back. Gives where the folder waits to be deleted, or that reason.
 */
export async function takeAway(
  path: string,
  look: (place: string) => Promise<string | null>,
  /** Where it waits to be deleted, on the same disk. */
  folder = dirname(path),
): Promise<{ gone: string } | { reason: string }> {
  const before = lstatSync(path)
  if (!before.isDirectory()) throw new Error(`${path} is no folder.`)
  // The next backend may have settled this removal by now, and would never find what we move.
  if (process.ppid !== asker) throw new Error('Nobody waits for this removal any more.')
  const mark = markOf(path) + randomBytes(MARK_BYTES).toString('hex')
  const moved = nameIn(folder, path, MOVED, mark)
  for (let triesLeft = process.platform === 'win32' ? RELEASE_TRIES : 0; ; triesLeft--)
    try {
      renameSync(path, moved)
      break
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (!['EACCES', 'EBUSY', 'EPERM'].includes(code)) throw error
      if (triesLeft > 0) {
        await setTimeout(RELEASE_MS)
        continue
      }
      throw new Error(`${path} can't be removed: a program uses it, or its access rights forbid it.`, {
        cause: error,
      })
    }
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
      renameSync(moved, gone)
      return { gone }
    }
    putBack(moved, path)
    return { reason }
  } catch (error) {
    if (lstatSync(moved, { throwIfNoEntry: false })) putBack(moved, path)
    throw error
  }
}

/** Deletes a folder that was taken away. On anything that is mounted the system stops it. */
export async function deleteTree(folder: string): Promise<{ hadToUnlock: boolean }> {
  const options = { recursive: true, force: true, maxRetries: 3 }
  try {
    await rm(folder, options)
    return { hadToUnlock: false }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code !== 'EACCES' && code !== 'EPERM') throw error
    // Some tools write-protect what they install.
    const folders = walkFolders(folder, place => chmodSync(place, 0o700))
    while (!folders.next().done);
    await rm(folder, options)
    return { hadToUnlock: true }
  }
}

/**
 * After an accident: puts back what was only moved, and deletes what was to go. Work whose place was taken meanwhile stays where it
 * is, and is tried again at the next start.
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
  // Work comes back first, and one that can't be dealt with keeps no other waiting.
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
