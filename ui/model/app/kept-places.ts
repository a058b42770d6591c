/** Gives the items of a list as they are to stand, from the order that they have now. */
export type KeepPlaces = <T>(
  list: string,
  items: readonly T[],
  idOf: (item: T) => string,
  options?: {
    /** What is new comes to its place at once: people make it themselves, and look for it there. */
    placesNew?: boolean
    /** Whether something new is only the new name of what has gone, in whose place it stands then. */
    isRenamed?: (gone: T, item: T) => boolean
  },
) => readonly T[]

export const asTheyAre: KeepPlaces = (_, items) => items

/** The order in which they stood, with the new names of those that were renamed. */
export function withNewNames<T>(
  stood: readonly string[],
  gone: readonly T[],
  items: readonly T[],
  idOf: (item: T) => string,
  isRenamed: (gone: T, item: T) => boolean,
): readonly string[] {
  const added = items.filter(item => !stood.includes(idOf(item)))
  return stood.map(id => {
    const former = gone.find(item => idOf(item) === id)
    const at = former ? added.findIndex(item => isRenamed(former, item)) : -1
    return at < 0 ? id : idOf(added.splice(at, 1)[0]!)
  })
}

/**
 * All stand as they did. What has only just come stands at the end, where it moves none of them;
 * what somebody brings back, or puts into another list, comes to its place at once.
 */
export function keepOrder<T>(
  items: readonly T[],
  idOf: (item: T) => string,
  stood: readonly string[],
  isKnown: (id: string) => boolean,
): readonly T[] {
  const found = new Map(items.map(item => [idOf(item), item]))
  const before = new Set(stood)
  const kept: T[] = stood.filter(id => found.has(id)).map(id => found.get(id) as T)
  items.forEach((item, index) => {
    const id = idOf(item)
    if (before.has(id)) return
    if (!isKnown(id)) kept.push(item)
    else kept.splice(index ? kept.indexOf(items[index - 1]!) + 1 : 0, 0, item)
  })
  return kept
}
