import { markRaw } from 'vue'

export interface Dated {
  fetchedAtMs: number
}

/**
 * Keeps a record unless a newer one is there. Records are replaced, never changed, and can be large: they are watched
 * as a whole.
 */
export function keepNewer<T extends Dated>(cache: Record<string, T>, key: string, next: T): boolean {
  const kept = cache[key]
  if (kept && kept.fetchedAtMs > next.fetchedAtMs) return false
  cache[key] = markRaw(next)
  return true
}
