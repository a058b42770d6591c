import { shallowReactive } from 'vue'

/** A reactive map of registered entries. Registering a key again replaces its entry. */
export interface KeyedEntries<T> {
  /** Registers an entry. The returned function removes it, but not a later entry with the same key. */
  set: (key: string, entry: T) => () => void
  get: (key: string) => T | null
  list: () => T[]
}

export function createKeyedEntries<T>(): KeyedEntries<T> {
  const entries = shallowReactive(new Map<string, { entry: T }>())
  return {
    set(key, entry) {
      const held = { entry }
      // Deleted first, so that the new entry moves to the end of the list.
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
