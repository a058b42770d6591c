/*
 * Holds the stored values of extensions in memory for a short while and writes them to the
 * database as one document per installation. The first access loads the document and starts a
 * timer; when it fires, changed stores are written and all are let go. The next access loads them
 * anew.
 */
import type { Backend } from '../../service.ts'

const KIND = 'extension-storage'
const MAX_STORED = 1 << 20
const REST_MS = 300

interface Store {
  values: Map<string, unknown>
  sizes: Map<string, number>
  size: number
  isChanged: boolean
}

/**
 * The added one stands for the comma between entries. For the key "a" and the value 1 the text is
 * ["a",1], so the size is 7 + 1 = 8.
 */
const sizeOf = (key: string, value: unknown) => JSON.stringify([key, value]).length + 1

/**
 * Data that extensions store. All data of an extension is read and written at once, because it may read hundreds of entries in a
 * row.
 */
export class ExtensionStorage {
  private readonly open = new Map<string, Store>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly backend: Pick<Backend, 'database'>) {}

  get(installationId: string, key: string): unknown {
    return this.read(installationId).values.get(key)
  }
  set(installationId: string, key: string, value: unknown): void {
    const store = this.read(installationId)
    const isGone = value === undefined || value === null
    const own = isGone ? 0 : sizeOf(key, value)
    // The old entry's size is taken off first. If the store has 100 and an entry grows from 30 to
    // 50, the new size is 120.
    const size = store.size - (store.sizes.get(key) ?? 0) + own
    // This comes before any change, so a refused value leaves the store as it was. Removing an
    // entry is not refused, as its own size is 0.
    if (own && size > MAX_STORED) throw new Error('This extension stores too much.')
    if (isGone) {
      store.values.delete(key)
      store.sizes.delete(key)
    } else {
      store.values.set(key, value)
      store.sizes.set(key, own)
    }
    Object.assign(store, { size, isChanged: true })
  }
  forget(installationId: string): void {
    // The open store must go too, or the pending timer could write the deleted data back.
    this.open.delete(installationId)
    this.backend.database.documents.delete(KIND, installationId)
  }
  /**
   * Runs from the timer as well as from outside. Changes since the last write are lost if the
   * process ends without it.
   */
  close(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    for (const [installationId, { isChanged, values }] of this.open)
      if (isChanged) this.backend.database.documents.put(KIND, installationId, [...values])
    this.open.clear()
  }

  private read(installationId: string): Store {
    // Later accesses don't push the timer back, so a busy extension can't delay its writing
    // endlessly.
    this.timer ??= setTimeout(() => this.close(), REST_MS)
    const known = this.open.get(installationId)
    if (known) return known
    const stored = this.backend.database.documents.get<[string, unknown][]>(KIND, installationId) ?? []
    const sizes = new Map(stored.map(([key, value]) => [key, sizeOf(key, value)]))
    const size = [...sizes.values()].reduce((sum, one) => sum + one, 0)
    const store: Store = { values: new Map(stored), sizes, size, isChanged: false }
    this.open.set(installationId, store)
    return store
  }
}
