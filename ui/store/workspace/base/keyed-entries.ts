import { shallowReactive } from 'vue'

/** Entries of which a later one under the same key takes the place; a computed value that reads them follows them. */
export interface KeyedEntries<T> {
  /** The answer takes out this very entry, and leaves one alone that has taken its place. */
  set: (key: string, entry: T) => () => void
  get: (key: string) => T | null
  list: () => T[]
}

export function createKeyedEntries<T>(): KeyedEntries<T> {
  const entries = shallowReactive(new Map<string, { entry: T }>())
  return {
    set(key, entry) {
      const held = { entry }
      // At the end, also when it takes the place of an older one.
      entries.delete(key)
      entries.set(key, held)
      return () => {
        if (entries.get(key) === held) entries.delete(key)
      }
    },
    get: key => entries.get(key)?.entry ?? null,
    list: () => [...entries.values()].map(({ entry }) => entry),
  }
}
