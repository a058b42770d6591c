import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, link, mkdir, realpath, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { NO_FILE, readFileState, readStamp } from './file-state.ts'

export interface OldFile {
  path: string
  /** The name for messages to the person. */
  name: string
  /** The digest of the present content. The file is only replaced while it matches. */
  now: string
  /** Null when there was no file. */
  read: () => Promise<Buffer | null>
  mode?: number
  /** The uppermost folder that was created for the file. */
  madeFolder?: string
}
/** One file of a running undo. Stored, so that the next start can finish or revert it after a crash. */
export interface UndoStep {
  target: string
  /** Temporary file with the old content. */
  made: string
  /** The present file is kept under this name until the whole undo has succeeded. */
  aside: string
  /** The digest of the present file, to detect later writes. */
  now: string
}

/** A program that had the file open may still write to it for a moment. */
const LAST_WRITE_MS = 150

function besides(target: string): Pick<UndoStep, 'made' | 'aside'> {
  const name = `.${basename(target).slice(0, 100)}.${randomUUID().slice(0, 8)}`
  return { made: join(dirname(target), `${name}.old`), aside: join(dirname(target), `${name}.now`) }
}

/** Writes the old content to a temporary file. Returns false if there was no old file. */
async function prepare({ read, mode }: OldFile, { target, made }: UndoStep): Promise<boolean> {
  const bytes = await read()
  if (bytes === null) return false
  await mkdir(dirname(target), { recursive: true })
  await writeFile(made, bytes, { mode: 0o600 })
  await chmod(made, mode ?? 0o644)
  return true
}
/** Replaces the file with its old content. The file exists at every moment, so a crash never leaves it missing. */
async function place({ target, made, aside }: UndoStep, hasOld: boolean): Promise<void> {
  if (existsSync(target)) {
    const isKept =
      hasOld &&
      (await link(target, aside)
        .then(() => true)
        .catch(() => false))
    // Some file systems have no hard links.
    if (!isKept) await rename(target, aside)
  }
  if (hasOld) await rename(made, target)
}
const isChanged = ({ aside, now }: UndoStep) => existsSync(aside) && readFileState(aside)?.digest !== now

/** Reverts one step. `placed` is the stamp of the restored file; null if it wasn't replaced yet. */
async function takeBack({ target, made, aside, now }: UndoStep, placed: string | null): Promise<void> {
  // If the file was saved since, keep that version.
  const isOurs = placed === null || readStamp(target) === placed
  if (isOurs && existsSync(aside)) await rename(aside, target)
  else if (isOurs && placed !== null && now === NO_FILE) await rm(target, { force: true })
  // Renaming one hard link to another of the same file does nothing, so both remain.
  await Promise.all([made, aside].map(copy => rm(copy, { force: true })))
}
/**
 * Cleans up after an undo that a crash interrupted. Each file then has its old or its present content, and the person can undo
 * the rest.
 */
export async function settleUndo(steps: readonly UndoStep[]): Promise<void> {
  for (const step of steps) {
    const { target, made, aside } = step
    // Only if the present file was moved aside. Before that, the temporary file may be incomplete, and a missing file is meant to
    // be missing.
    if (existsSync(aside) && !existsSync(target)) {
      const rest = existsSync(made) ? made : isChanged(step) ? aside : null
      if (rest) await rename(rest, target)
    }
    await Promise.all([made, aside].map(copy => rm(copy, { force: true })))
  }
}
async function removeMadeFolders({ path, madeFolder }: OldFile): Promise<void> {
  if (!madeFolder) return
  try {
    for (let folder = dirname(path); folder.startsWith(madeFolder); folder = dirname(folder))
      await rmdir(folder)
  } catch {
    // The folder isn't empty.
  }
}

export const changedSince = (names: readonly string[], remedy = 'Take back the later changes first'): Error =>
  new Error(
    `Nothing was put back: ${names.join(', ')} ${names.length > 1 ? 'were' : 'was'} changed since. ` +
      `${remedy}, or edit the file by hand.`,
  )
function explain(error: unknown): unknown {
  const { code = '', path, dest = path } = error as NodeJS.ErrnoException & { dest?: string }
  if (!dest || !['EACCES', 'EPERM', 'EROFS'].includes(code)) return error
  return new Error(
    `Nothing was put back: Orvo may not change the folder ${dirname(dest)}. Check its access rights, then try again.`,
  )
}

/** Restores all files or none. All content is written to temporary files first, where a full disk does no harm. */
export async function putBackFiles(
  files: readonly OldFile[],
  /** Stores the steps of a running undo for `settleUndo`; null removes them. */
  note: (steps: readonly UndoStep[] | null) => void = () => {},
): Promise<void> {
  const steps: UndoStep[] = []
  for (const { path, now } of files) {
    const target = await realpath(path).catch(() => path)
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
      // The file may have been saved while the old content was written.
      if (isChanged(step)) throw changedSince([files[at]!.name])
    }
    await sleep(LAST_WRITE_MS)
    const changed = files.filter((_, at) => isChanged(steps[at]!))
    if (changed.length) throw changedSince(changed.map(({ name }) => name))
  } catch (error) {
    for (const [at, step] of [...steps.entries()].toReversed())
      await takeBack(step, placed[at] ?? null).catch(() => {})
    note(null)
    throw explain(error)
  }
  for (const { aside } of steps) await rm(aside, { force: true }).catch(() => {})
  note(null)
  for (const file of files) await removeMadeFolders(file)
}
