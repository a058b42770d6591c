const counts = new WeakMap<Set<string>, Map<string, number>>()

/** Adds the key to the set while `work` runs. If several calls use the same key, it stays until the last one has ended. */
export async function whileLoading<T>(set: Set<string>, key: string, work: () => Promise<T>): Promise<T> {
  const running = counts.get(set) ?? new Map<string, number>()
  counts.set(set, running.set(key, (running.get(key) ?? 0) + 1))
  set.add(key)
  try {
    return await work()
  } finally {
    const left = running.get(key)! - 1
    running.set(key, left)
    if (!left) {
      running.delete(key)
      set.delete(key)
    }
  }
}
