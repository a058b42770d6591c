import { cpSync, existsSync, readdirSync, rmdirSync } from 'node:fs'
import { moveSync, removeSync } from '@system/files.ts'

type Migration = 'target-exists' | 'no-legacy' | 'moved' | 'copied' | 'failed'

/** True if the folder contains anything or can't be read. */
function isOccupied(folder: string): boolean {
  try {
    return readdirSync(folder).length > 0
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT'
  }
}

/** Copies a profile, or removes the partial copy if that fails. */
export function copyProfile(legacy: string, target: string): void {
  const staging = `${target}.migrating-${process.pid}`
  try {
    cpSync(legacy, staging, { recursive: true, force: false, errorOnExist: true, verbatimSymlinks: true })
    moveSync(staging, target)
  } catch (error) {
    removeSync(staging)
    throw error
  }
}

/** Migrates the profile of an earlier version, unless a new one exists. */
export function migrateLegacyProfile(legacy: string, target: string): Migration {
  if (isOccupied(target)) return 'target-exists'
  if (!existsSync(legacy)) return 'no-legacy'
  try {
    if (existsSync(target)) rmdirSync(target)
    moveSync(legacy, target)
    console.warn(`[profile] moved ${legacy} to ${target}`)
    return 'moved'
  } catch (renameError) {
    try {
      copyProfile(legacy, target)
      console.warn(
        `[profile] copied ${legacy} to ${target} (rename failed: ${(renameError as Error).message})`,
      )
      return 'copied'
    } catch (error) {
      console.warn(`[profile] could not migrate ${legacy} to ${target}:`, error)
      return 'failed'
    }
  }
}
