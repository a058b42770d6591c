/**
 * Cache that drops the least recently used entries once their number or total weight exceeds a
 * limit. It relies on a Map iterating in insertion order: reading or writing an entry moves it to
 * the end. Without options nothing is dropped and each entry weighs 1.
 */
export class WeightedLruCache<K, V> {
  /** The least recently used entry comes first. */
  private readonly entries = new Map<K, { value: V; weight: number }>()
  private totalWeight = 0

  constructor(
    private readonly options: {
      maxEntries?: number
      maxWeight?: number
      weigh?: (value: V, key: K) => number
    },
  ) {}

  get size(): number {
    return this.entries.size
  }
  get(key: K): V | undefined {
    const entry = this.entries.get(key)
    if (!entry) return undefined
    this.entries.delete(key)
    this.entries.set(key, entry)
    return entry.value
  }
  /** A value that exceeds the maximum weight alone isn't stored. */
  set(key: K, value: V): void {
    const { maxEntries = Infinity, maxWeight = Infinity, weigh } = this.options
    // Takes off the old weight first. If the new value is too heavy, the old one is gone as well.
    this.delete(key)
    const weight = weigh?.(value, key) ?? 1
    if (weight > maxWeight) return
    this.entries.set(key, { value, weight })
    this.totalWeight += weight
    for (const oldest of this.entries.keys()) {
      // With maxWeight 10 and weights 4, 4 and 5, the total of 13 drops the first entry and the
      // loop stops at 9.
      if (this.entries.size <= maxEntries && this.totalWeight <= maxWeight) break
      this.delete(oldest)
    }
  }
  delete(key: K): boolean {
    // An unknown key takes off 0.
    this.totalWeight -= this.entries.get(key)?.weight ?? 0
    return this.entries.delete(key)
  }
  clear(): void {
    this.entries.clear()
    this.totalWeight = 0
  }
}
