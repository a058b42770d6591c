import type { Backend } from '../service.ts'

const MAX_KEPT = 2000
/** How far the table may exceed its limit before the oldest rows are deleted, so that this happens rarely. */
const ROOM = 200

export interface Kept<T> {
  value: T
  fetchedAtMs: number
}

/** The last answers of forges. They are stored, so that they can be shown at once, even after a restart and without a network. */
export class KeptAnswers {
  private readonly recent = new Map<string, Kept<unknown>>()
  private count: number | undefined

  constructor(private readonly backend: Backend) {}

  get<T>(key: string): Kept<T> | undefined {
    const found = this.recent.get(key) as Kept<T> | undefined
    if (found) return found
    const { sql } = this.backend.database
    const row = sql.prepare('SELECT at, body FROM forge_answer WHERE key = ?').get(key) as
      | { at: number; body: string }
      | undefined
    if (!row) return undefined
    const kept = { value: JSON.parse(row.body) as T, fetchedAtMs: row.at }
    this.remember(key, kept)
    return kept
  }
  /** Stores an answer. Its time is always later than that of the last one, because pages ignore older answers. */
  put<T>(key: string, value: T): Kept<T> {
    const fetchedAtMs = Math.max(Date.now(), (this.get(key)?.fetchedAtMs ?? 0) + 1)
    const kept = { value, fetchedAtMs }
    this.remember(key, kept)
    const { sql } = this.backend.database
    try {
      this.count ??= sql.prepare('SELECT count(*) FROM forge_answer').pluck().get() as number
      sql
        .prepare('INSERT OR REPLACE INTO forge_answer (key, at, body) VALUES (?, ?, ?)')
        .run(key, fetchedAtMs, JSON.stringify(value))
      if (++this.count > MAX_KEPT + ROOM) {
        const oldest = 'SELECT key FROM forge_answer ORDER BY at DESC LIMIT -1 OFFSET ?'
        sql.prepare(`DELETE FROM forge_answer WHERE key IN (${oldest})`).run(MAX_KEPT)
        this.count = undefined
      }
    } catch {
      // On a full disk the answer isn't stored, but it is still in memory.
    }
    return kept
  }
  /** Deletes all answers of a forge, because its account has changed. */
  forget(prefix: string): void {
    for (const key of this.recent.keys()) if (key.startsWith(prefix)) this.recent.delete(key)
    this.backend.database.sql
      .prepare('DELETE FROM forge_answer WHERE substr(key, 1, ?) = ?')
      .run(prefix.length, prefix)
  }
  private remember(key: string, kept: Kept<unknown>): void {
    this.recent.delete(key)
    this.recent.set(key, kept)
    if (this.recent.size > ROOM) this.recent.delete(this.recent.keys().next().value!)
  }
}
