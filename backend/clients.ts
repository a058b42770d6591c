/** A page that uses this backend, in the program's own window or on a paired device. */
export interface Client {
  /** The id of the paired device; null for the program's own window. */
  readonly device: string | null
}
export const OWN_WINDOW: Client = { device: null }

/** The ids for which each page wants to receive events. */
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
