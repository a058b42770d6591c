import { withoutTrailingSeparators } from '@shared/paths.ts'
/** Removes the prefix of long Windows paths, such as `\\?\C:\`. */
const withoutLongPrefix = (path: string) =>
  path.replace(/^\\\\\?\\UNC\\/i, '\\\\').replace(/^\\\\\?\\(?=[a-z]:)/i, '')

export function abbreviateHomePath(fullPath: string, homeFolder: string): string {
  const path = withoutLongPrefix(fullPath)
  const home = withoutTrailingSeparators(withoutLongPrefix(homeFolder))
  if (!home) return fullPath
  const isWindows = /^([a-z]:[/\\]|[a-z]:$|\\\\)/i.test(home)
  const comparable = (text: string) => (isWindows ? text.replaceAll('\\', '/').toLowerCase() : text)
  const [wanted, root] = [comparable(path), comparable(home)]
  if (wanted === root || wanted === `${root}/`) return '~'
  return wanted.startsWith(`${root}/`) ? `~${path.slice(home.length)}` : fullPath
}
