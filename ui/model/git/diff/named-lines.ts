import { compareLines } from '@shared/line-diff.ts'
import type { DiffLineTable } from './diff-line-table.ts'

/**
 * The lines of a file with a name for each. A line keeps its name when others are added or removed, so that a selection, an open
 * fold and the scroll position stay with their text while an agent writes.
 */
export interface NamedLines {
  table: DiffLineTable
  names: Int32Array
  /** The lowest name that no line of the file has had. */
  unused: number
}

/** Finds which lines of a file's former version are left. Reads only the changed part closely, as a file may be very long. */
function compareVersions(before: DiffLineTable, now: DiffLineTable) {
  const shorter = Math.min(before.count, now.count)
  let [head, tail] = [0, 0]
  while (head < shorter && before.textAt(head) === now.textAt(head)) head++
  const fromEnd = (table: DiffLineTable) => table.textAt(table.count - 1 - tail)
  while (tail < shorter - head && fromEnd(before) === fromEnd(now)) tail++
  const [was, is] = [before, now].map(table => table.listTexts(head, table.count - tail))
  const keep = (kept: number) => ({ kept, removed: 0, added: 0 })
  return [keep(head), ...compareLines(was!, is!), keep(tail)]
}

/** Gives each line of a file a name (a number). Lines that were in the former version keep theirs. */
export function nameLines(table: DiffLineTable, before: NamedLines | null): NamedLines {
  if (before?.table === table) return before
  const names = new Int32Array(table.count)
  let unused = before?.unused ?? 0
  let [from, to] = [0, 0]
  const runs = before ? compareVersions(before.table, table) : [{ kept: 0, removed: 0, added: table.count }]
  for (const { kept, removed, added } of runs) {
    if (before) names.set(before.names.subarray(from, from + kept), to)
    from += kept + removed
    to += kept
    for (const end = to + added; to < end; to++) names[to] = unused++
  }
  return { table, names, unused }
}
