import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, link, mkdir, realpath, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { NO_FILE, readFileState, readStamp } from './file-state.ts'

/** A file as it shall stand again. */
export interface OldFile {
  path: string
  /** For the person. */
  name: string
  /** The digest of what stands there now, and may be replaced. */
  now: string
  /** Null when there was no file. */
  read: () => Promise<Buffer | null>
  mode?: number
  /** The uppermost folder that was made for the file. */
  madeFolder?: string
}
/** One file on its way, with what the next start needs to know should this one end now. */
export interface UndoStep {
  target: string
  /** The old content, until it takes the file's place. */
  made: string
  /** The present file, until all is well. */
  aside: string
  /** Its digest, when nobody has written into it since. */
  now: string
}

/** Who opened a file before it was replaced may still be writing. */
const LAST_WRITE_MS = 150

function besides(target: string): Pick<UndoStep, 'made' | 'aside'> {
  const name = `.${basename(target).slice(0, 100)}.${randomUUID().slice(0, 8)}`
  return { made: join(dirname(target), `${name}.old`), aside: join(dirname(target), `${name}.now`) }
}

/** Gives whether there is an old file at all. */
async function prepare({ read, mode }: OldFile, { target, made }: UndoStep): Promise<boolean> {
  const bytes = await read()
  if (bytes === null) return false
  await mkdir(dirname(target), { recursive: true })
  await writeFile(made, bytes, { mode: 0o600 })
  await chmod(made, mode ?? 0o644)
  return true
}
/** The file is there at every moment: killed here, it is either the old one or the present one. */
async function place({ target, made, aside }: UndoStep, hasOld: boolean): Promise<void> {
  if (existsSync(target)) {
    const isKept =
      hasOld &&
      (await link(target, aside)
        .then(() => true)
        .catch(() => false))
    // Not every disk lets a file have two names.
    if (!isKept) await rename(target, aside)
  }
  if (hasOld) await rename(made, target)
}
const isChanged = ({ aside, now }: UndoStep) => existsSync(aside) && readFileState(aside)?.digest !== now

/** `placed` is the stamp that the file had in its place; null for one that didn't get there. */
async function takeBack({ target, made, aside, now }: UndoStep, placed: string | null): Promise<void> {
  // Whoever saved it since has the last word.
  const isOurs = placed === null || readStamp(target) === placed
  if (isOurs && existsSync(aside)) await rename(aside, target)
  else if (isOurs && placed !== null && now === NO_FILE) await rm(target, { force: true })
  // Of two names for one file a rename leaves both.
  await Promise.all([made, aside].map(copy => rm(copy, { force: true })))
}
/**
 * After an undo that was cut each file is the old or the present one, so that the person can undo the rest. Only where a disk
 * doesn't let a file have two names one may be missing.
 */
export async function settleUndo(steps: readonly UndoStep[]): Promise<void> {
  for (const step of steps) {
    const { target, made, aside } = step
    // Before the present file went aside the old one may be half written, and what isn't there shall not be there.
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
    // Something else lies in it by now.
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

/**
 * Puts back all files or, when one of them can't be written, none: everything is written beside the files first, where
 * a full disk does no harm, and then takes their places.
 */
export async function putBackFiles(
  files: readonly OldFile[],
  /** Keeps what an accident would leave to be settled, until it is called with null. */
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
      // Somebody may have saved it while the old files were written.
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
