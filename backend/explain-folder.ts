/*
 * Tries out whether a folder exists, may be entered and passes `requireInRepository`, and turns
 * the first failure into a message for the person.
 */
import { accessSync, constants, statSync } from 'node:fs'
import type { Failure } from '@shared/errors.ts'
import { requireInRepository } from './resolve-inside.ts'

/** Finds out why no program can be started in a folder. Null if it can. */
export function findFolderFault(path: string): Failure | null {
  try {
    if (!statSync(path).isDirectory()) return { message: `${path} is not a folder.` }
    // For a folder, this right means that it may be entered.
    accessSync(path, constants.X_OK)
    requireInRepository(path)
    return null
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    // Errors of the file system have a code. Others are told in their own words.
    if (!code) return { message }
    return ['EACCES', 'EPERM'].includes(code)
      ? { message: `Orvo may not open this folder, check its access rights: ${path}` }
      : { message: `The folder is gone: ${path}`, reason: 'folderGone' }
  }
}
export const explainFolder = (path: string): string | null => findFolderFault(path)?.message ?? null
