const NONE: ReadonlySet<string> = new Set()

/** Knows which terminal each pane shows, by the terminal's key. */
export class PaneKeys {
  private readonly keys = new Map<string, string>()
  private readonly panes = new Map<string, Set<string>>()

  get(paneId: string): string | undefined {
    return this.keys.get(paneId)
  }
  of(key: string): ReadonlySet<string> {
    return this.panes.get(key) ?? NONE
  }
  set(paneId: string, key: string): void {
    this.delete(paneId)
    this.keys.set(paneId, key)
    this.panes.set(key, (this.panes.get(key) ?? new Set()).add(paneId))
  }
  delete(paneId: string): void {
    const key = this.keys.get(paneId)
    if (key === undefined) return
    this.keys.delete(paneId)
    const others = this.panes.get(key)!
    others.delete(paneId)
    if (!others.size) this.panes.delete(key)
  }
  [Symbol.iterator](): IterableIterator<[paneId: string, key: string]> {
    return this.keys.entries()
  }
}
