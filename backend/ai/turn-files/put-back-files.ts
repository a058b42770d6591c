import { randomUUID } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { chmod, link, mkdir, rmdir, symlink, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isOpenElsewhere, move, removeFile } from '@system/files.ts'
import { inRealFolder } from '@system/places.ts'
import { NO_FILE, readFileState, readStamp } from './file-state.ts'

export interface OldFile {
  path: string
  /** Name of the file in messages to the person. */
  name: string
  /** Digest of the file's current content. The file is only replaced as long as it has that content. */
  now: string
  /** Reads the old content. Null if the file didn't exist then. */
  read: () => Promise<Buffer | null>
  mode?: number
  /** True if the old content is the path to which a link led. */
  wasLink?: boolean
  /** The uppermost folder that was created for the file. It is removed again if it is empty. */
  madeFolder?: string
}
/** Undo of one file. Stored in the database, so that the next start can finish or revert it after a crash. */
export interface UndoStep {
  target: string
  /** Path of a temporary file with the old content. */
  made: string
  /** Path at which the current file is kept until the whole undo has succeeded. */
  aside: string
  /** Digest of the current file, by which later writes are noticed. */
  now: string
}

/** How long later writes are watched for. A program that had the file open may still write to it for a moment. */
const LAST_WRITE_MS = 150

/** Also true for a link that leads nowhere. */
const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined

function besides(target: string): Pick<UndoStep, 'made' | 'aside'> {
  const name = `.${basename(target).slice(0, 100)}.${randomUUID().slice(0, 8)}`
  return { made: join(dirname(target), `${name}.old`), aside: join(dirname(target), `${name}.now`) }
}

/** Writes the old content to a temporary file. Returns false if the file didn't exist before, so there is no content. */
async function prepare({ read, mode, wasLink }: OldFile, { target, made }: UndoStep): Promise<boolean> {
  const bytes = await read()
  if (bytes === null) return false
  await mkdir(dirname(target), { recursive: true })
  if (wasLink) {
    await symlink(bytes, made)
    return true
  }
  await writeFile(made, bytes, { mode: 0o600 })
  await chmod(made, mode ?? 0o644)
  return true
}
/** Replaces a file with its old content. The file exists at every moment, so that it isn't missing after a crash. */
async function place({ target, made, aside }: UndoStep, hasOld: boolean): Promise<void> {
  const found = lstatSync(target, { throwIfNoEntry: false })
  if (found) {
    const isKept =
      hasOld &&
      // On macOS, that would link the file to which a link leads.
      !found.isSymbolicLink() &&
      (await link(target, aside)
        .then(() => true)
        .catch(() => false))
    // Some file systems have no hard links. There, the current file is renamed, and is missing for a moment.
    if (!isKept) await move(target, aside)
  }
  if (hasOld) await move(made, target)
}
const isChanged = ({ aside, now }: UndoStep) => exists(aside) && readFileState(aside)?.digest !== now

/** Reverts what was done with one file. `placed` is the stamp of the restored file, or null if the file wasn't replaced yet. */
async function takeBack({ target, made, aside, now }: UndoStep, placed: string | null): Promise<void> {
  // If somebody has saved the file since, their version is kept.
  const isOurs = placed === null || readStamp(target) === placed
  if (isOurs && exists(aside)) await move(aside, target)
  else if (isOurs && placed !== null && now === NO_FILE) await removeFile(target)
  // Removes both copies. One may be left after the renaming above, because renaming a hard link to another link of the same file
  // does nothing.
  await Promise.all([made, aside].map(copy => removeFile(copy)))
}
/**
 * Cleans up after an undo that was interrupted by a crash. Each file then has either its old or its current content, and the
 * person can undo the rest.
 */
export async function settleUndo(steps: readonly UndoStep[]): Promise<void> {
  for (const step of steps) {
    const { target, made, aside } = step
    // Restores a file only if it was moved aside and is missing now. Before that step, the temporary file may be incomplete, and
    // a missing file is meant to be missing.
    if (exists(aside) && !exists(target)) {
      const rest = exists(made) ? made : isChanged(step) ? aside : null
      if (rest) await move(rest, target)
    }
    await Promise.all([made, aside].map(copy => removeFile(copy)))
  }
}
async function removeMadeFolders({ path, madeFolder }: OldFile): Promise<void> {
  if (!madeFolder) return
  try {
    for (let folder = dirname(path); folder.startsWith(madeFolder); folder = dirname(folder))
      await rmdir(folder)
  } catch {
    // The folder isn't empty, so it stays.
  }
}

export const changedSince = (names: readonly string[], remedy = 'Take back the later changes first'): Error =>
  new Error(
    `Nothing was put back: ${names.join(', ')} ${names.length > 1 ? 'were' : 'was'} changed since. ` +
      `${remedy}, or edit the file by hand.`,
  )
function explain(error: unknown, files: readonly OldFile[], steps: readonly UndoStep[]): unknown {
  const { code = '', path, dest = path } = error as NodeJS.ErrnoException & { dest?: string }
  const at = steps.findIndex(({ target }) => target === path || target === dest)
  if (at >= 0 && isOpenElsewhere(error))
    return new Error(
      `Nothing was put back: ${files[at]!.name} is open in another program. Close it there, then try again.`,
    )
  if (!dest || !['EACCES', 'EPERM', 'EROFS'].includes(code)) return error
  return new Error(
    `Nothing was put back: Orvo may not change the folder ${dirname(dest)}. Check its access rights, then try again.`,
  )
}

/**
 * Restores all given files, or none if one of them fails. All old content is written to temporary files first, where a full disk
 * does no harm.
 */
export async function putBackFiles(
  files: readonly OldFile[],
  /** Stores what the running undo does, for `settleUndo` after a crash. Null removes it again. */
  note: (steps: readonly UndoStep[] | null) => void = () => {},
): Promise<void> {
  const steps: UndoStep[] = []
  for (const { path, now } of files) {
    const target = inRealFolder(path)
    steps.push({ target, now, ...besides(target) })
  }
  const placed: string[] = []
  note(steps)
  try {
    const hasOld: boolean[] = []
    for (const [at, file] of files.entries()) hasOld.push(await prepare(file, steps[at]!))
    for (const [at, step] of steps.entries()) {
      await place(step, hasOld[at]!)
      placed.push(readStamp(step.target))
      // Somebody may have saved the file while its old content was being written.
      if (isChanged(step)) throw changedSince([files[at]!.name])
    }
    await sleep(LAST_WRITE_MS)
    const changed = files.filter((_, at) => isChanged(steps[at]!))
    if (changed.length) throw changedSince(changed.map(({ name }) => name))
  } catch (error) {
    for (const [at, step] of [...steps.entries()].toReversed())
      await takeBack(step, placed[at] ?? null).catch(() => {})
    note(null)
    throw explain(error, files, steps)
  }
  for (const { aside } of steps) await removeFile(aside).catch(() => {})
  note(null)
  for (const file of files) await removeMadeFolders(file)
}
