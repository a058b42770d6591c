/*
 * Prepares changed files for display: shortens their paths and writes their changes as a unified
 * diff that git can apply. The line diff of both texts is cut into hunks, and each hunk becomes a
 * header with its line numbers followed by its marked lines.
 */
import type { ChangedFile } from '@shared/ai/session-records.ts'
import { type DiffLine, diffTextLines } from '@shared/line-diff.ts'
import { getRelativePath } from '@shared/paths.ts'
import { resolveAgainstCwd } from './reply-paths.ts'

const withSlashes = (path: string) => path.replaceAll('\\', '/')

/** The path relative to `cwd`, or unchanged if the file is elsewhere. */
export function fileChangeDisplayPath(path: string, cwd?: string | null): string {
  const normalized = withSlashes(path).replace(/^\.\/+/, '')
  if (!cwd) return normalized
  return getRelativePath(resolveAgainstCwd(path, cwd) ?? '', cwd) || normalized
}

const CONTEXT = 3
const MARKS = { context: ' ', removed: '-', added: '+' } as const

/** Groups changed lines with their context, as index ranges without the last index. */
function findHunks(lines: readonly DiffLine[]): [from: number, to: number][] {
  const hunks: [number, number][] = []
  for (const [index, { kind }] of lines.entries()) {
    if (kind === 'context') continue
    const [from, to] = [Math.max(0, index - CONTEXT), Math.min(lines.length, index + CONTEXT + 1)]
    const last = hunks.at(-1)
    // Ranges that overlap or touch are joined: changes at indexes 5 and 12 give 2 to 9 and 9 to
    // 16, so one hunk from 2 to 16, while a change at 13 would start its own at 10.
    if (last && from <= last[1]) last[1] = to
    else hunks.push([from, to])
  }
  return hunks
}

export function fileChangeDiffText(
  { kind, newText, oldText }: Pick<ChangedFile, 'kind' | 'oldText' | 'newText'>,
  path: string,
): string {
  const lines = diffTextLines(oldText, newText)
  const ends = { removed: oldText ?? '', added: newText }
  const side = (hunk: readonly DiffLine[], key: 'oldNumber' | 'newNumber') => {
    // Lines missing on this side have no number and drop out. A side with one line is written
    // without a count and an empty one as `0,0`, so a new file of one line gets `@@ -0,0 +1 @@`.
    const numbers = hunk.flatMap(line => line[key] ?? [])
    return `${numbers[0] ?? 0}${numbers.length === 1 ? '' : `,${numbers.length}`}`
  }
  const isLastWithoutEnd = (line: DiffLine) => {
    const text = line.kind === 'removed' ? ends.removed : ends.added
    const number = line.kind === 'removed' ? line.oldNumber : line.newNumber
    return !text.endsWith('\n') && number === text.split('\n').length
  }
  const body = findHunks(lines).flatMap(([from, to]) => {
    const hunk = lines.slice(from, to)
    return [
      `@@ -${side(hunk, 'oldNumber')} +${side(hunk, 'newNumber')} @@`,
      ...hunk.flatMap(line => [
        MARKS[line.kind] + line.text,
        ...(isLastWithoutEnd(line) ? ['\\ No newline at end of file'] : []),
      ]),
    ]
  })
  const names = [
    `--- ${oldText === null ? '/dev/null' : `a/${path}`}`,
    `+++ ${kind === 'deleted' ? '/dev/null' : `b/${path}`}`,
  ]
  return `${[...names, ...body].join('\n')}\n`
}
