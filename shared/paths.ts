export const withoutTrailingSeparators = (path: string): string => path.replace(/[/\\]+$/, '')
/** Whether two paths name the same folder. Separators at the end don't matter. */
export const isSameFolder = (a: string, b: string): boolean =>
  withoutTrailingSeparators(a) === withoutTrailingSeparators(b)

/** Whether a path begins with a drive, or names a folder in the network as Windows does. */
export const isWindowsPath = (path: string): boolean => /^(?:[a-z]:(?:[/\\]|$)|\\\\)/i.test(path)
/** Whether a path doesn't depend on the working folder. People and agents also write it with `~`. */
export const isAbsolutePath = (path: string): boolean =>
  /^(?:\/|~(?:[/\\]|$))/.test(path) || isWindowsPath(path)

/** Makes Windows paths comparable, because Windows accepts both separators and ignores case. */
const toComparable = (path: string) => (isWindowsPath(path) ? path.replaceAll('/', '\\').toLowerCase() : path)

/** The path relative to a folder, with slashes. Empty for the folder itself, null for a path outside. */
export function getRelativePath(path: string, root: string): string | null {
  const [inner, outer] = [path, root].map(withoutTrailingSeparators) as [string, string]
  if (!outer.trim()) return null
  const [known, around] = [toComparable(inner), toComparable(outer)]
  if (known === around) return ''
  if (!known.startsWith(around) || !/[/\\]/.test(inner.charAt(outer.length))) return null
  return inner.slice(outer.length + 1).replaceAll('\\', '/')
}
export function isPathInside(path: string, root: string): boolean {
  return getRelativePath(path, root) !== null
}
/** The folder that contains a path; null if there is none. */
export function getParentPath(path: string): string | null {
  const text = withoutTrailingSeparators(path)
  const end = Math.max(text.lastIndexOf('/'), text.lastIndexOf('\\'))
  return end < 0 ? null : text.slice(0, end || 1)
}
/** The last part of a path of any system. */
export const fileNameOf = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path
