import { markRaw } from 'vue'

export interface Dated {
  fetchedAtMs: number
}

/**
 * Caches a record unless the cached one is newer. Records can be large and are replaced as a whole, so `markRaw` keeps Vue from
 * tracking their contents.
 */
export function keepNewer<T extends Dated>(cache: Record<string, T>, key: string, next: T): boolean {
  const kept = cache[key]
  if (kept && kept.fetchedAtMs > next.fetchedAtMs) return false
  cache[key] = markRaw(next)
  return true
}
