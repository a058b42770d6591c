/*
 * Counts how often each emoji is used and keeps the counts in localStorage. They are read once,
 * when the module loads; after that each use puts a new map in place of the old one, since a
 * shallowRef doesn't react to changes inside its value.
 */
import { type Ref, shallowRef } from 'vue'

const KEY = 'orvo:emoji-usage'
const MAX_KEPT = 200

function load(): ReadonlyMap<string, number> {
  try {
    const stored = JSON.parse(localStorage.getItem(KEY) ?? '{}') as Record<string, unknown>
    // Entries without a whole number are dropped. Broken JSON, or a stored null, throws and ends
    // in an empty map.
    return new Map(
      Object.entries(stored).filter((entry): entry is [string, number] => Number.isInteger(entry[1])),
    )
  } catch {
    return new Map()
  }
}
const usage = shallowRef(load())

export const emojiUsage: Readonly<Ref<ReadonlyMap<string, number>>> = usage

export function recordEmojiUse(emoji: string): void {
  let entries = [...new Map(usage.value).set(emoji, (usage.value.get(emoji) ?? 0) + 1)]
  if (entries.length > MAX_KEPT) entries = entries.toSorted((a, b) => b[1] - a[1]).slice(0, MAX_KEPT)
  usage.value = new Map(entries)
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(entries)))
  } catch {
    // The storage is full. The new counts are lost when the application is closed.
  }
}
