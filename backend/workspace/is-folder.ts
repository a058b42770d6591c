/*
 * Tells whether a path leads to a folder; failed lookups give false.
 */
import { stat } from 'node:fs/promises'

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    found => found.isDirectory(),
    () => false,
  )
