export const withoutTrailingSeparators = (path: string): string => path.replace(/[/\\]+$/, '')
/** However the ends are written. */
export const isSameFolder = (a: string, b: string): boolean =>
  withoutTrailingSeparators(a) === withoutTrailingSeparators(b)

/** As comparisons see it: Windows has two signs between names, and minds no case. */
const toComparable = (path: string) =>
  /^([a-z]:[/\\]|\\\\)/i.test(path) ? path.replaceAll('/', '\\').toLowerCase() : path

/** The path from a folder to what lies in it, with slashes; empty for the folder itself, null for what lies elsewhere. */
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
/** Null when the path names no folder. */
export function getParentPath(path: string): string | null {
  const text = withoutTrailingSeparators(path)
  const end = Math.max(text.lastIndexOf('/'), text.lastIndexOf('\\'))
  return end < 0 ? null : text.slice(0, end || 1)
}
/** The last part of a path, in the way of any system. */
export const fileNameOf = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path
