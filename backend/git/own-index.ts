import { existsSync, readdirSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, stat, utimes, writeFile } from 'node:fs/promises'
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { remove, removeFile } from '@system/files.ts'
import type { Repository } from './repository.ts'
import { type GitError, lockedError } from './git-error.ts'

/** Copies a checkout's index to a temporary file, which the caller has to delete. */
export async function copyIndex(gitDir: string): Promise<string> {
  const index = join(tmpdir(), `orvo-index-${randomUUID()}`)
  const original = join(gitDir, 'index')
  await copyFile(original, index)
  // Gives the copy the original's time. Git reads a file again only if it isn't older than the index, so a newer index would hide
  // a recent edit.
  const time = Math.floor((await stat(original)).mtimeMs / 1000)
  await utimes(index, time, time)
  return index
}

/** Runs git commands on a copy of the index, so that the person's staged files stay as they are. */
export async function withOwnIndex<T>(
  gitDir: string,
  work: (env: { GIT_INDEX_FILE: string }) => Promise<T>,
): Promise<T> {
  const index = await copyIndex(gitDir)
  try {
    return await work({ GIT_INDEX_FILE: index })
  } finally {
    await removeFile(index)
  }
}

/** Tells if a repository was cloned without all of its files. Git marks each pack from the remote with a file `.promisor` then. */
export const isPartial = (objects: string): boolean =>
  existsSync(join(objects, 'pack')) &&
  readdirSync(join(objects, 'pack')).some(name => name.endsWith('.promisor'))

/** Environment for git commands that write their objects elsewhere than into the repository. */
export interface OwnObjects {
  GIT_OBJECT_DIRECTORY?: string
}
/**
 * Runs git commands that only look, such as a trial merge. What they write lies in a folder of its own and is deleted with it. In the
 * repository, each look would leave copies of all changed files for weeks.
 */
export async function withOwnObjects<T>(
  { commonDir }: Pick<Repository, 'commonDir'>,
  look: (env: OwnObjects) => Promise<T>,
): Promise<T> {
  const objects = join(commonDir, 'objects')
  // For a partial clone, git downloads the files that it compares. In the temporary folder they would be lost, and downloaded again
  // next time.
  if (isPartial(objects)) return await look({})
  // Git itself gives such names to temporary folders, and `git gc` deletes those that were left behind.
  const folder = await mkdtemp(join(objects, 'tmp_objdir-look-'))
  try {
    await mkdir(join(folder, 'info'))
    await writeFile(join(folder, 'info', 'alternates'), `${objects}\n`)
    return await look({ GIT_OBJECT_DIRECTORY: folder })
  } finally {
    await remove(folder)
  }
}

const LOCK_TRIES = 25
const LOCK_MS = 200
/**
 * Runs a change of the index, and retries it while the index is locked: agents' git commands lock it for a moment. Git's error doesn't
 * always name the lock.
 */
export async function onceUnlocked<T>(gitDir: string, run: () => Promise<T>): Promise<T> {
  const lock = join(gitDir, 'index.lock')
  for (let tries = 1; ; tries++) {
    try {
      return await run()
    } catch (error) {
      const { output = '' } = error as Partial<GitError>
      const isLocked = output.includes("index.lock': File exists") || existsSync(lock)
      // An error without text may come from a lock that is gone by now, so the command is retried once.
      const isUnexplained = !output.trim() && tries === 1
      if (!isLocked && !isUnexplained) throw error
      if (tries === LOCK_TRIES) throw lockedError(lock, output)
      await wait(LOCK_MS)
    }
  }
}
