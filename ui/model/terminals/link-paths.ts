/*
 * Recognises texts that have the form of a path and turns them into absolute paths. The checks
 * look at the text alone, never at the disk. Resolving doesn't repeat them: whatever is neither a
 * file URL nor absolute is joined to the working folder.
 */
import { isAbsolutePath, isWindowsPath } from '@shared/paths.ts'

export const hasFileExtension = (text: string) => /\.[a-z\d]{1,10}$/i.test(text)
const isFileUrlText = (text: string) => /^file:\/\//i.test(text)
const isDotRelativePath = (text: string) => /^\.{1,2}[\\/]/.test(text)
const isUnmistakable = (text: string) => isAbsolutePath(text) || isDotRelativePath(text)

/** Whether a text is a path that begins with a name, such as "src/app.txt". */
export function isBareRelativePath(text: string): boolean {
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text) || isUnmistakable(text)) return false
  const parts = text.split(/[\\/]/)
  return parts.length > 1 && parts.every(part => part && !/[\s"'`<>]/.test(part))
}
export const isPathForm = (text: string) =>
  isFileUrlText(text) || isUnmistakable(text) || isBareRelativePath(text)

function fileUrlToPath(text: string): string | null {
  try {
    const { protocol, host, pathname } = new URL(text)
    if (protocol !== 'file:') return null
    const path = decodeURIComponent(pathname)
    if (host && host !== 'localhost') return `//${host}${path}`
    return /^\/[a-z]:/i.test(path) ? path.slice(1) : path
  } catch {
    // Malformed URLs and broken percent escapes both throw and end here.
    return null
  }
}

/** The absolute path; null for a relative path without a working folder. */
export function resolveLinkPath(path: string, cwd: string | null): string | null {
  if (isFileUrlText(path)) return fileUrlToPath(path)
  if (isAbsolutePath(path)) return path
  if (!cwd) return null
  const base = isWindowsPath(cwd) ? cwd.replaceAll('\\', '/') : cwd
  // The root is a network share, a drive or nothing. It is kept out of the parts so that `..`
  // can't remove it: `../../b` in `C:\a` gives `C:/b`.
  const root = /^(?:\/\/[^/]+\/[^/]+|[a-z]:|)(?=\/|$)/i.exec(base)?.[0] ?? ''
  const parts: string[] = []
  for (const part of `${base.slice(root.length)}/${path.replaceAll('\\', '/')}`.split('/'))
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  return `${root}/${parts.join('/')}`
}
