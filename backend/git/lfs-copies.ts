import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { findRepositoryFolder } from './branch-of-folder.ts'
import { findCommand } from './fork-hooks.ts'

/** Commands that may compare files on the disk with those in git, and add none of them. */
const LOOKS = /^(blame|diff|diff-files|diff-index|hash-object|ls-files|status)$/
/** Options with which these commands only compare, too. */
const COMPARES: Readonly<Record<string, RegExp>> = {
  'read-tree': /^(-n|--dry-run)$/,
  'update-index': /^--(info-only|refresh)$/,
}

/**
 * Runs a git command, and deletes the copies that Git LFS made of large files if the command only looked. To compare a file, git
 * runs its filter, and that of LFS stores whatever it reads. With each save, the repository would grow by the whole file, and
 * `git gc` deletes none of that.
 */
export async function withoutLfsCopies<Result>(
  cwd: string,
  given: readonly string[],
  env: Readonly<Record<string, string>> | undefined,
  run: (options: readonly string[]) => Promise<Result>,
): Promise<Result> {
  const storeIn = (folder: string) => ['-c', `lfs.storage=${folder}`]
  // Whoever names a folder for git's objects deletes it after the look.
  if (env?.GIT_OBJECT_DIRECTORY) return await run(storeIn(join(env.GIT_OBJECT_DIRECTORY, 'lfs')))
  const [command = '', ...args] = findCommand(given)
  if (!LOOKS.test(command) && !args.some(arg => COMPARES[command]?.test(arg))) return await run([])
  // `git gc` deletes folders with such a name that were left behind.
  const folder = join(findRepositoryFolder(cwd), 'objects', `tmp_objdir-look-${randomUUID()}`)
  try {
    return await run(storeIn(folder))
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
