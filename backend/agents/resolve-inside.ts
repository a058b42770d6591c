import { realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { isPathInside } from '@shared/paths.ts'

/** Follows links as far as the path exists, so that none leads out of a folder unseen. */
function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(realPath(parent), basename(path))
  }
}

/** The full path of a file that an agent names; nothing when it lies outside the folder it works in. */
export function resolveInside(folder: string, path: string): string | null {
  const full = isAbsolute(path) ? resolve(path) : resolve(folder, path)
  return isPathInside(realPath(full), realPath(folder)) ? full : null
}
