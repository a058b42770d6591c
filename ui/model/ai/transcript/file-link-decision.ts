import { isAbsolutePath } from '@shared/paths.ts'
import type { FileReference } from '../../terminals/terminal-links.ts'
import { findContainingRoot, type PathExists, resolveAgainstCwd } from './reply-paths.ts'

export type FileLinkDecision =
  /**
   * If `check` is set, the caller should look up whether that path exists: with several roots, the link may point to the wrong
   * one until then.
   */
  | { kind: 'link'; path: string; check: string | null }
  | { kind: 'needs-check'; check: string }
  | { kind: 'reject' }

/** Decides whether a text that looks like a path becomes a link. */
export function decideFileLink(
  { line, path }: FileReference,
  roots: readonly string[],
  exists: PathExists,
): FileLinkDecision {
  if (!path) return { kind: 'reject' }
  if (isAbsolutePath(path)) return { kind: 'link', path, check: null }
  if (!roots.length) return { kind: 'reject' }
  const root = findContainingRoot(path, roots, exists)
  const resolved = resolveAgainstCwd(path, root ?? roots[0])!
  if (line !== null || /^\.{1,2}\//.test(path))
    return { kind: 'link', path: resolved, check: roots.length > 1 ? path : null }
  return root === null ? { kind: 'needs-check', check: path } : { kind: 'link', path: resolved, check: null }
}
