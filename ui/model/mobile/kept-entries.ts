/** An entry of a phone's list: a caption, a row, or something else that has no state. */
export interface MobileEntry {
  id: string
  kind: string
  /** For rows, the caption below which they stand. */
  section?: string
  /** For captions, how many rows belong there. */
  count?: number
}

/** Rows below this caption wait for the person. */
export const NEEDS_YOU = 'needsYou'

/** Returns what an entry's place shows now. Its height depends on its section, so a row keeps that. */
export function settleEntry<Entry extends MobileEntry>(
  before: Entry,
  now: Entry | undefined,
): Entry | undefined {
  if (now) return now.kind === 'row' ? { ...now, section: before.section } : now
  // Without the caption, all rows below it would move.
  return before.kind === 'caption' ? { ...before, count: 0 } : undefined
}

/** Counts the rows that are not shown yet, or not as waiting for the person. */
export function countNews(shown: readonly MobileEntry[], now: readonly MobileEntry[]): number {
  const places = new Map(shown.map(({ id, section }) => [id, section]))
  return now.filter(({ id, kind, section }) => {
    if (kind !== 'row') return false
    return !places.has(id) || (section === NEEDS_YOU && places.get(id) !== NEEDS_YOU)
  }).length
}
