import { accessSync, constants, statSync } from 'node:fs'
import { FOLDER_GONE } from '@shared/errors.ts'

/** Why nothing can be started in a folder; null when that isn't the reason. */
export function explainFolder(path: string): string | null {
  try {
    if (!statSync(path).isDirectory()) return `${path} is not a folder.`
    accessSync(path, constants.X_OK)
    return null
  } catch (error) {
    return ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')
      ? `Orvo may not open this folder, check its access rights: ${path}`
      : `${FOLDER_GONE} ${path}`
  }
}
