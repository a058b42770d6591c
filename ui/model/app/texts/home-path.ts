import { getRelativePath, withoutTrailingSeparators } from '@shared/paths.ts'

/** Removes the prefix of long Windows paths, such as `\\?\C:\`. */
const withoutLongPrefix = (path: string) =>
  path.replace(/^\\\\\?\\UNC\\/i, '\\\\').replace(/^\\\\\?\\(?=[a-z]:)/i, '')

export function abbreviateHomePath(fullPath: string, homeFolder: string): string {
  const path = withoutLongPrefix(fullPath)
  const home = withoutLongPrefix(homeFolder)
  const inner = getRelativePath(path, home)
  if (inner === null) return fullPath
  return inner ? `~${path.slice(withoutTrailingSeparators(home).length)}` : '~'
}
