import { createHash, randomBytes } from 'node:crypto'
import { chmodSync, lstatSync, readdirSync, renameSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { findMount } from './folder-use.ts'
import { surveyFolder, walkFolders } from './survey-folder.ts'

/**
 * A folder is removed in steps: it is renamed, checked once more, renamed again and then deleted. Its name shows the step, so
 * that after a crash it can be put back or deleted, and nothing is left half done. Renaming works on a full disk, too.
 */
const MOVED = '.orvo-moved-'
const REMOVED = '.orvo-removed-'
const MARK_BYTES = 4
/** Windows releases a folder some time after the program that used it has ended. */
const RELEASE_TRIES = 10
const RELEASE_MS = 100
/** The backend that started this process. If it is killed, the parent process changes. */
const asker = process.ppid
/** Tells apart several folders of the same name in the same place. */
const markOf = (path: string) => createHash('sha1').update(path).digest('hex').slice(0, 8)

const nameIn = (folder: string, path: string, kind: string, mark: string) =>
  join(folder, `${kind}${mark}-${basename(path)}`)

/** Why a folder can't be removed completely; null when it can. */
export function findObstacle(folder: string): string | null {
  const mount = findMount(folder)
  if (mount) return `${mount} is mounted from another place. Unmount it first.`
  const { foreign } = surveyFolder(folder)
  return foreign && `${foreign} belongs to another user, so it can't be deleted from here.`
}

/** Fails when there is a new folder at the old place: a rename replaces only an empty one. */
function putBack(from: string, path: string): void {
  try {
    renameSync(from, path)
  } catch {
    throw new Error(`${path} was made anew while it was being removed. What it held before is in ${from}.`)
  }
}

/**
 * Renames a folder and calls `look` to check it once more, as nothing new can use it under its old name. With a reason to keep
 * it, it is put back; otherwise its new path is returned for the deletion.
 */
export async function takeAway(
  path: string,
  look: (place: string) => Promise<string | null>,
  /** The folder is kept here until its deletion. Must be on the same disk. */
  folder = dirname(path),
): Promise<{ gone: string } | { reason: string }> {
  const before = lstatSync(path)
  if (!before.isDirectory()) throw new Error(`${path} is no folder.`)
  // The backend was killed. Its successor may have completed this removal and wouldn't find a folder that is moved now.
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

/** Deletes a folder that `takeAway` has moved. Fails at anything mounted in it. */
export async function deleteTree(folder: string): Promise<{ hadToUnlock: boolean }> {
  const options = { recursive: true, force: true, maxRetries: 3 }
  try {
    await rm(folder, options)
    return { hadToUnlock: false }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code !== 'EACCES' && code !== 'EPERM') throw error
    // Some tools write-protect the files that they install.
    const folders = walkFolders(folder, place => chmodSync(place, 0o700))
    while (!folders.next().done);
    await rm(folder, options)
    return { hadToUnlock: true }
  }
}

/**
 * Completes removals after a crash: puts back folders that were only moved, and deletes the others. If there is a new folder at
 * the old place, the old one stays where it is until the next start.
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
  // Puts work back first. An error doesn't affect the other folders.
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
