/** Gives the items of a list as they are to stand, from the order that they have now. */
export type KeepPlaces = <T>(list: string, items: readonly T[], idOf: (item: T) => string) => readonly T[]

export const asTheyAre: KeepPlaces = (_, items) => items

/**
 * All stand as they did. What has only just come waits, as it would move the others;
 * what stood in another list before, as one that was pinned, comes to its place at once.
 */
export function keepOrder<T>(
  items: readonly T[],
  idOf: (item: T) => string,
  stood: readonly string[],
  isKnown: (id: string) => boolean,
): readonly T[] {
  const found = new Map(items.map(item => [idOf(item), item]))
  const before = new Set(stood)
  const kept: T[] = stood.filter(id => found.has(id)).map(id => found.get(id)!)
  items.forEach((item, index) => {
    const id = idOf(item)
    if (before.has(id) || !isKnown(id)) return
    kept.splice(index ? kept.indexOf(items[index - 1]!) + 1 : 0, 0, item)
  })
  return kept
}
