import { shallowReactive } from 'vue'

/** A reactive map: setting a key again replaces its entry. */
export interface KeyedEntries<T> {
  /** The returned function removes this entry, but not a later one under the same key. */
  set: (key: string, entry: T) => () => void
  get: (key: string) => T | null
  list: () => T[]
}

export function createKeyedEntries<T>(): KeyedEntries<T> {
  const entries = shallowReactive(new Map<string, { entry: T }>())
  return {
    set(key, entry) {
      const held = { entry }
      // A replaced entry moves to the end of the list.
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
