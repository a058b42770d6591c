/** A page that uses this backend. It is either in the desktop window or on a paired device, such as a phone. */
export interface Client {
  /** Id of the paired device. Null for the desktop window. */
  readonly device: string | null
}
export const OWN_WINDOW: Client = { device: null }

/** For each page, the ids of the things (such as threads) whose events it wants to get. */
export class Interests {
  private readonly wanted = new Map<Client, ReadonlySet<string>>()

  set(client: Client, ids: Iterable<string>): void {
    this.wanted.set(client, new Set(ids))
  }
  drop(client: Client): void {
    this.wanted.delete(client)
  }
  of(client: Client): ReadonlySet<string> {
    return this.wanted.get(client) ?? new Set()
  }
  has(id: string): boolean {
    for (const ids of this.wanted.values()) if (ids.has(id)) return true
    return false
  }
  clientsOf(id: string): Client[] {
    return [...this.wanted].flatMap(([client, ids]) => (ids.has(id) ? client : []))
  }
}
