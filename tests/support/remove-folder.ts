import { rm } from 'node:fs/promises'

/**
 * Removes a test's folder although the last children of a killed program still write into it. Unlike
 * `rmSync`, each further try begins anew and so also takes what has come since.
 */
export const removeFolder = (path: string): Promise<void> =>
  rm(path, { recursive: true, force: true, maxRetries: 10 })
