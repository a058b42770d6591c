import { stat } from 'node:fs/promises'
import { isAbsolute, relative, sep } from 'node:path'

/** Whether `path` is `folder` or lies somewhere in it. */
export function isInside(path: string, folder: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    found => found.isDirectory(),
    () => false,
  )
