export interface RowGroup<Row> {
  rows: readonly Row[]
}

/**
 * Returns the groups of a list that sorts itself, with all rows where they were before. New ones follow at the end of their group.
 * Rows that moved under the pointer would lead a press to another one.
 */
export function keepPlaces<Row, Group extends RowGroup<Row>>(
  before: readonly Group[],
  now: readonly Group[],
  keyOf: (row: Row) => string,
  keyOfGroup: (group: Group) => string,
): Group[] {
  const current = new Map(now.flatMap(({ rows }) => rows.map(row => [keyOf(row), row])))
  const known = new Set(before.flatMap(({ rows }) => rows.map(keyOf)))
  const fresh = new Map(now.map(group => [keyOfGroup(group), group]))
  const kept = before.map(group => {
    const latest = fresh.get(keyOfGroup(group))
    fresh.delete(keyOfGroup(group))
    const added = latest?.rows.filter(row => !known.has(keyOf(row))) ?? []
    return {
      ...(latest ?? group),
      rows: [...group.rows.flatMap(row => current.get(keyOf(row)) ?? []), ...added],
    }
  })
  const rest = [...fresh.values()].map(group => ({
    ...group,
    rows: group.rows.filter(row => !known.has(keyOf(row))),
  }))
  const isThere = (group: Group) =>
    group.rows.length > 0 || now.some(one => keyOfGroup(one) === keyOfGroup(group))
  return [...kept.filter(isThere), ...rest.filter(({ rows }) => rows.length)]
}
