import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { remove } from '@system/files.ts'
import { findRepositoryFolder } from './branch-of-folder.ts'
import { findCommand } from './project-programs.ts'

/** Commands that may compare files on the disk with those in git, and add none of them. */
const LOOKS = /^(blame|diff|diff-files|diff-index|hash-object|ls-files|status)$/
/** Options with which these commands only compare, too. */
const COMPARES: Readonly<Record<string, RegExp>> = {
  'read-tree': /^(-n|--dry-run)$/,
  'update-index': /^--(info-only|refresh)$/,
}

/** Settings with which git takes the pointers of Git LFS as they are. */
const AS_POINTERS = ['process=', 'clean=', 'smudge=', 'required=false'].flatMap(part => [
  '-c',
  `filter.lfs.${part}`,
])

/** Git's message when a filter fails that the repository requires. */
const FAILED_FILTER = /^fatal: .+: clean filter '(.+)' failed$/m
/**
 * Runs a command that only looks. If a required filter fails, because a notebook's text is damaged or the filter's program is
 * gone, git takes the file as it lies on the disk. It would tell nothing about all other files otherwise.
 */
async function look<Result>(
  run: (options: readonly string[]) => Promise<Result>,
  options: readonly string[],
): Promise<Result> {
  return await run(options).catch((error: { output?: string }) => {
    const [, filter] = FAILED_FILTER.exec(error.output ?? '') ?? []
    const setting = `filter.${filter}.required=false`
    if (!filter || options.includes(setting)) throw error
    return look(run, [...options, '-c', setting])
  })
}

/**
 * Runs a git command. To compare a file, git runs its filter. So that a mere look shows all files and leaves nothing behind,
 * filters may fail then, and what that of Git LFS stores is deleted: with each save, the repository would grow by the whole file,
 * and `git gc` deletes none of that.
 */
export async function withLookFilters<Result>(
  cwd: string,
  given: readonly string[],
  env: Readonly<Record<string, string>> | undefined,
  run: (options: readonly string[]) => Promise<Result>,
): Promise<Result> {
  const [command = '', ...args] = findCommand(given)
  // To merge files on trial, git may run filters in both directions. LFS would load whole files for that, also from the remote.
  if (command === 'merge-tree') return await run(AS_POINTERS)
  const storeIn = (folder: string) => ['-c', `lfs.storage=${folder}`]
  // `withOwnObjects` deletes this folder after the look.
  if (env?.GIT_OBJECT_DIRECTORY) return await look(run, storeIn(join(env.GIT_OBJECT_DIRECTORY, 'lfs')))
  if (!LOOKS.test(command) && !args.some(arg => COMPARES[command]?.test(arg))) return await run([])
  // `git gc` deletes folders with such a name that were left behind.
  const folder = join(findRepositoryFolder(cwd), 'objects', `tmp_objdir-look-${randomUUID()}`)
  try {
    return await look(run, storeIn(folder))
  } finally {
    await remove(folder).catch(() => {})
  }
}
