/*
 * Finds out which file header or diff line an element belongs to, from the data attributes of its
 * nearest marked ancestors. A header takes precedence, and a missing key, path or line number
 * gives null.
 */
import type { DiffSide } from '@/model/git/diff-types.ts'

export type DiffContextTarget =
  | { kind: 'fileHeader'; fileKey: string; path: string }
  | { kind: 'line'; fileKey: string; path: string; line: number; side: DiffSide; text: string }

export function readDiffContextTarget(element: Element): DiffContextTarget | null {
  const header = element.closest<HTMLElement>('[data-context-file-header]')
  if (header) {
    const { contextFileKey: fileKey, filePath: path } = header.dataset
    return fileKey && path ? { kind: 'fileHeader', fileKey, path } : null
  }
  const row = element.closest<HTMLElement>('[data-context-line]')
  const fileKey = row?.closest<HTMLElement>('[data-context-file-key]')?.dataset.contextFileKey
  const { contextPath: path, contextLine, contextLineSide } = row?.dataset ?? {}
  // Without a row or number, this parses an empty string to NaN, which the next check rejects.
  const line = parseInt(contextLine ?? '', 10)
  if (!row || !fileKey || !path || !Number.isFinite(line)) return null
  const text = row.querySelector('[data-diff-code]')?.textContent ?? ''
  // A side other than `old`, even a missing one, counts as new.
  return { kind: 'line', fileKey, path, line, side: contextLineSide === 'old' ? 'old' : 'new', text }
}
