import { rm } from 'node:fs/promises'

/**
 * Deletes a test's folder although children of a killed program may still write to it. Unlike `rmSync`, each retry also deletes
 * files that were added since.
 */
export const removeFolder = (path: string): Promise<void> =>
  rm(path, { recursive: true, force: true, maxRetries: 10 })
