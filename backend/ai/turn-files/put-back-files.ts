import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, mkdir, realpath, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { readFileState } from './file-state.ts'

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
interface Step {
  file: OldFile
  target: string
  /** Holds the old content until it takes the file's place. */
  made: string | null
  /** Where the present file waits until all is well. */
  aside: string | null
  isPlaced: boolean
}

const besides = (path: string) =>
  join(dirname(path), `.${basename(path).slice(0, 100)}.${randomUUID().slice(0, 8)}`)

async function prepare(file: OldFile): Promise<Step> {
  const { path, read, mode } = file
  const target = await realpath(path).catch(() => path)
  const bytes = await read()
  const step: Step = { file, target, made: null, aside: null, isPlaced: false }
  if (bytes === null) return step
  await mkdir(dirname(target), { recursive: true })
  const made = besides(target)
  try {
    await writeFile(made, bytes, { mode: 0o600 })
    await chmod(made, mode ?? 0o644)
  } catch (error) {
    await rm(made, { force: true })
    throw error
  }
  return { ...step, made }
}
async function place(step: Step): Promise<void> {
  const { file, target, made } = step
  if (existsSync(target)) {
    const aside = besides(target)
    await rename(target, aside)
    step.aside = aside
  }
  if (made) await rename(made, target)
  step.isPlaced = true
  // Somebody may have saved it while the old files were written.
  if (step.aside && readFileState(step.aside)?.digest !== file.now) throw changedSince([file.name])
}
async function undo({ target, made, aside, isPlaced }: Step): Promise<void> {
  if (aside) await rename(aside, target)
  else if (isPlaced && made) await rm(target, { force: true })
  if (made && !isPlaced) await rm(made, { force: true })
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

export const changedSince = (names: readonly string[]): Error =>
  new Error(
    `Nothing was undone: ${names.join(', ')} ${names.length > 1 ? 'were' : 'was'} changed since. ` +
      'Take back the later changes first, or edit the file by hand.',
  )
function explain(error: unknown): unknown {
  const { code = '', path, dest = path } = error as NodeJS.ErrnoException & { dest?: string }
  if (!dest || !['EACCES', 'EPERM', 'EROFS'].includes(code)) return error
  return new Error(
    `Nothing was undone: Orvo may not change the folder ${dirname(dest)}. Check its access rights, then try again.`,
  )
}

/**
 * Puts back all files or, when one of them can't be written, none: everything is written beside the files first, where
 * a full disk does no harm, and then takes their places.
 */
export async function putBackFiles(files: readonly OldFile[]): Promise<void> {
  const steps: Step[] = []
  try {
    for (const file of files) steps.push(await prepare(file))
    for (const step of steps) await place(step)
  } catch (error) {
    for (const step of steps.toReversed()) await undo(step).catch(() => {})
    throw explain(error)
  }
  for (const { aside } of steps) if (aside) await rm(aside, { force: true }).catch(() => {})
  for (const file of files) await removeMadeFolders(file)
}
