import { copyFile, rm, stat, utimes } from 'node:fs/promises'
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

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
    await rm(index, { force: true })
  }
}
