import type { FileDiff } from '@shared/ai/session-records.ts'

const MAX_LENGTH = 16_000
const CONTEXT_LINES = 20

/** Keeps the place that changed, with some lines around it, of a file that is too long to be sent with every view. */
export function shortenDiff<T extends FileDiff>(diff: T): T {
  const { oldText, newText } = diff
  if ((oldText?.length ?? 0) + newText.length <= MAX_LENGTH) return diff
  const [from, to] = [(oldText ?? '').split('\n'), newText.split('\n')]
  let start = 0
  while (start < from.length && start < to.length && from[start] === to[start]) start++
  let end = 0
  while (end < from.length - start && end < to.length - start && from.at(-1 - end) === to.at(-1 - end)) end++
  const cut = (lines: string[]) =>
    lines
      .slice(Math.max(0, start - CONTEXT_LINES), lines.length - Math.max(0, end - CONTEXT_LINES))
      .join('\n')
      .slice(0, MAX_LENGTH)
  return { ...diff, oldText: oldText === null ? null : cut(from), newText: cut(to) }
}
