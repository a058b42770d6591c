import { copyFile, rm, stat, utimes } from 'node:fs/promises'
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A copy of what is staged in a checkout, which can be changed by itself; it belongs to whoever asked for it. */
export async function copyIndex(gitDir: string): Promise<string> {
  const index = join(tmpdir(), `orvo-index-${randomUUID()}`)
  const original = join(gitDir, 'index')
  await copyFile(original, index)
  // Git reads a file again that is as new as its list: a newer copy would hide an edit made right after a checkout.
  const time = Math.floor((await stat(original)).mtimeMs / 1000)
  await utimes(index, time, time)
  return index
}

/** Runs git commands on such a copy: what is staged stays as it is. */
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
