import type { FileReference } from '../../terminals/terminal-links.ts'
import { findContainingRoot, isAbsolutePathText, type PathExists, resolveAgainstCwd } from './reply-paths.ts'

export type FileLinkDecision =
  /** `check` names a path to ask about, so that a later look finds the right folder. */
  | { kind: 'link'; path: string; check: string | null }
  | { kind: 'needs-check'; check: string }
  | { kind: 'reject' }

/** Whether a text that looks like a file is one, as far as that is known. */
export function decideFileLink(
  { line, path }: FileReference,
  roots: readonly string[],
  exists: PathExists,
): FileLinkDecision {
  if (!path) return { kind: 'reject' }
  if (isAbsolutePathText(path)) return { kind: 'link', path, check: null }
  if (!roots.length) return { kind: 'reject' }
  const root = findContainingRoot(path, roots, exists)
  const resolved = resolveAgainstCwd(path, root ?? roots[0])!
  if (line !== null || /^\.{1,2}\//.test(path))
    return { kind: 'link', path: resolved, check: roots.length > 1 ? path : null }
  return root === null ? { kind: 'needs-check', check: path } : { kind: 'link', path: resolved, check: null }
}
