export interface RowGroup<Row> {
  rows: readonly Row[]
}

/**
 * Returns the groups of a list that sorts itself, with all rows where they were before. New ones follow at the end of their group.
 * Rows that moved under the pointer would lead a press to another one. `settle` returns what a row's place shows now, and nothing if
 * the place is given up. With `holdsNew`, new rows are left out.
 */
export function keepPlaces<Row, Group extends RowGroup<Row>>(
  before: readonly Group[],
  now: readonly Group[],
  keyOf: (row: Row) => string,
  keyOfGroup: (group: Group) => string,
  settle: (before: Row, now: Row | undefined) => Row | undefined = (_, row) => row,
  holdsNew = false,
): Group[] {
  const current = new Map(now.flatMap(({ rows }) => rows.map(row => [keyOf(row), row])))
  const known = new Set(before.flatMap(({ rows }) => rows.map(keyOf)))
  const fresh = new Map(now.map(group => [keyOfGroup(group), group]))
  const isNew = (row: Row) => !holdsNew && !known.has(keyOf(row))
  const kept = before.map(group => {
    const latest = fresh.get(keyOfGroup(group))
    fresh.delete(keyOfGroup(group))
    const added = latest?.rows.filter(isNew) ?? []
    return {
      ...(latest ?? group),
      rows: [...group.rows.flatMap(row => settle(row, current.get(keyOf(row))) ?? []), ...added],
    }
  })
  const rest = [...fresh.values()].map(group => ({
    ...group,
    rows: group.rows.filter(isNew),
  }))
  const isThere = (group: Group) =>
    group.rows.length > 0 || now.some(one => keyOfGroup(one) === keyOfGroup(group))
  return [...kept.filter(isThere), ...rest.filter(({ rows }) => rows.length)]
}
