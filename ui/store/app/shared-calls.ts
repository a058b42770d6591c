export interface SharedCalls<T> {
  /** Sends a request. If one with the same key is already running, returns its promise instead. */
  share: (key: string, ask: () => Promise<T>) => Promise<T>
  forget: () => void
}

export function createSharedCalls<T>(): SharedCalls<T> {
  const running = new Map<string, Promise<T>>()
  return {
    forget: () => running.clear(),
    share(key, ask) {
      const known = running.get(key)
      if (known) return known
      const call = ask().finally(() => running.get(key) === call && running.delete(key))
      running.set(key, call)
      return call
    },
  }
}
