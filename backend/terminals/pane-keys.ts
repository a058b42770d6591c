const NONE: ReadonlySet<string> = new Set()

/** Knows which terminals each open pane shows and has shown, by the terminal's key. */
export class PaneKeys {
  private readonly keys = new Map<string, string>()
  private readonly panes = new Map<string, Set<string>>()
  /** The terminals that each pane showed earlier, such as the same script in another worktree. They keep running. */
  private readonly former = new Map<string, Set<string>>()

  get(paneId: string): string | undefined {
    return this.keys.get(paneId)
  }
  of(key: string): ReadonlySet<string> {
    return this.panes.get(key) ?? NONE
  }
  /** Tells if an open pane shows the terminal, or has shown it before. */
  hasShown(key: string): boolean {
    return this.panes.has(key) || [...this.former.values()].some(keys => keys.has(key))
  }
  set(paneId: string, key: string): void {
    const before = this.leave(paneId)
    if (before !== undefined) this.former.set(paneId, (this.former.get(paneId) ?? new Set()).add(before))
    this.keys.set(paneId, key)
    this.panes.set(key, (this.panes.get(key) ?? new Set()).add(paneId))
  }
  /** Forgets a pane that was closed. Returns all terminals that it has shown. */
  close(paneId: string): Set<string> {
    const shown = new Set(this.former.get(paneId))
    this.former.delete(paneId)
    const last = this.leave(paneId)
    return last === undefined ? shown : shown.add(last)
  }
  private leave(paneId: string): string | undefined {
    const key = this.keys.get(paneId)
    if (key === undefined) return undefined
    this.keys.delete(paneId)
    const others = this.panes.get(key)!
    others.delete(paneId)
    if (!others.size) this.panes.delete(key)
    return key
  }
  [Symbol.iterator](): IterableIterator<[paneId: string, key: string]> {
    return this.keys.entries()
  }
}
