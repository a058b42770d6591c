import { linkSync, lstatSync, rmSync } from 'node:fs'
import { cp, mkdir, mkdtemp, readFile, readlink, rename, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { toErrorMessage } from '@shared/errors.ts'
import { onceUnlocked } from './own-index.ts'
import type { Repository } from './repository.ts'
import { GitError, runGit, runGitBytes } from './run-git.ts'

/** A file that a command may write or delete. */
export interface TouchedFile {
  path: string
  /** Ids of the texts that git has for the file. If a file has another text, a person or an agent wrote it. */
  known: string[]
}

/** Git's mode for a nested repository. */
const REPOSITORY = '160000'
/** Lists the files that differ by `git diff-tree`, `diff-index` or `diff-files`. */
export async function listTouched(
  root: string,
  command: string,
  ...args: readonly string[]
): Promise<TouchedFile[]> {
  const fields = (await runGit(root, [command, '-r', '--raw', '--no-renames', '-z', ...args, '--'])).split(
    '\0',
  )
  return Array.from({ length: Math.floor(fields.length / 2) }, (_, at) => {
    const [before = '', after, ...ids] = fields[2 * at]!.split(' ')
    const isRepository = [before.slice(1), after].includes(REPOSITORY)
    return isRepository ? [] : { path: fields[2 * at + 1]!, known: ids.slice(0, 2) }
  }).flat()
}

/** Reads the size and times of a file. A folder counts as no file. */
function find(path: string) {
  const file = lstatSync(path, { throwIfNoEntry: false })
  return file?.isFile() || file?.isSymbolicLink() ? file : null
}

/**
 * Gives a file a second name. That takes no space, and the text stays: git doesn't write into existing files, but replaces them.
 * Does nothing when there is no file. Works without promises, which would take seconds for ten thousand files.
 */
async function keep(path: string, name: string): Promise<void> {
  const file = find(path)
  if (!file) return
  try {
    // A symbolic link is copied, because macOS would give the name to the file that it leads to.
    if (file.isFile()) return linkSync(path, name)
  } catch {
    // This disk has no second names, so the file is copied.
  }
  await cp(path, name, { preserveTimestamps: true, verbatimSymlinks: true, force: false, errorOnExist: true })
}

/** Tells if a file is still the one that was kept, or if there is none as before. */
function isUntouched(path: string, kept: string): boolean {
  const [now, before] = [find(path), find(kept)]
  return now?.size === before?.size && Math.floor(now?.mtimeMs ?? 0) === Math.floor(before?.mtimeMs ?? 0)
}

async function isWrittenByGit(root: string, { path, known }: TouchedFile): Promise<boolean> {
  const file = join(root, path)
  const isLink = lstatSync(file).isSymbolicLink()
  const id = isLink ? '' : await runGit(root, ['hash-object', '--', path]).catch(() => '')
  if (known.includes(id.trim())) return true
  const text = isLink ? Buffer.from(await readlink(file)) : await readFile(file)
  for (const one of known) {
    const args = ['cat-file', '--filters', `--path=${path}`, one]
    const whole = await runGitBytes(root, args).catch(() => null)
    // A full disk cuts files short, so the beginning of the text is enough.
    if (whole?.subarray(0, text.length).equals(text)) return true
  }
  // The known text of a file in conflict has other names in its marks.
  return /^<{7} [^]*^>{7} /m.test(text.toString('latin1'))
}

/** Deletes a file, and the folders that are empty without it, as git does. */
async function removeFile(root: string, path: string): Promise<void> {
  await rm(join(root, path))
  try {
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) await rmdir(join(root, folder))
  } catch {
    // The folder has other files.
  }
}

/** Puts back the kept files and index. Returns false if nothing had changed. */
async function takeBack(
  { root, gitDir }: Repository,
  files: readonly TouchedFile[],
  kept: string,
): Promise<boolean> {
  const written: { path: string; before: string }[] = []
  for (const [at, file] of files.entries()) {
    const [path, before] = [join(root, file.path), join(kept, `${at}`)]
    if (isUntouched(path, before)) continue
    const isThere = find(path)
    if (isThere && !(await isWrittenByGit(root, file))) continue
    written.push({ path, before })
    // All new files are deleted before the former ones return, because a new folder may have the name of a former file.
    if (isThere) await removeFile(root, file.path)
  }
  for (const { path, before } of written) {
    if (!find(before)) continue
    await mkdir(dirname(path), { recursive: true })
    await rename(before, path)
  }
  const [index, indexBefore] = [join(gitDir, 'index'), join(kept, 'index')]
  if (isUntouched(index, indexBefore)) return written.length > 0
  await onceUnlocked(gitDir, async () => {
    await keep(indexBefore, `${index}.lock`)
    await rename(`${index}.lock`, index)
  })
  return true
}

/** Not all files could be put back. */
export class HalfDoneError extends GitError {}

/**
 * Runs a command that writes files. If it fails midway, for example because the disk is full, the files and the index become what
 * they were. What a person or an agent has written meanwhile stays.
 */
export async function allOrNothing<T>(
  repository: Repository,
  files: readonly TouchedFile[],
  run: () => Promise<T>,
  /** Tells if the command has done its work in spite of the error, for example because it stopped at conflicts. */
  isDone: (error: GitError) => boolean | Promise<boolean> = () => false,
): Promise<T> {
  const { root, gitDir } = repository
  const kept = await mkdtemp(join(gitDir, 'kept-files-'))
  function forget(): void {
    try {
      rmSync(kept, { recursive: true, force: true })
    } catch {
      // Leftover files do no harm.
    }
  }
  try {
    await Promise.all([
      keep(join(gitDir, 'index'), join(kept, 'index')),
      ...files.map(({ path }, at) => keep(join(root, path), join(kept, `${at}`))),
    ])
  } catch (error) {
    forget()
    throw new GitError(`Nothing was changed: ${toErrorMessage(error)}`)
  }
  try {
    const result = await run()
    forget()
    return result
  } catch (error) {
    const { message, reason, output = '' } = error as Partial<GitError>
    const isHalf =
      !(await isDone(error as GitError)) &&
      (await takeBack(repository, files, kept).catch((fault: unknown) => {
        const left = `Not all files could be put back: ${toErrorMessage(fault)}. They are kept in ${kept}.`
        throw new HalfDoneError(`${message} ${left}`, reason, output)
      }))
    forget()
    if (!isHalf) throw error
    // The line before only says that a filter failed, and not at which file.
    const [, filter] = /^fatal: (.+ filter .+ failed)$/m.exec(output) ?? []
    const hint = output.includes('unable to write file') ? '. The disk may be full.' : ''
    throw new GitError(`Nothing was changed: ${filter ?? message}${hint}`, reason, output)
  }
}
