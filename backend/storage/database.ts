import type { Database as Sqlite } from 'better-sqlite3'

/** The small records of all kinds, each a JSON document under its kind and id. */
export interface Documents {
  get<T>(kind: string, id: string): T | undefined
  list<T>(kind: string): T[]
  put(kind: string, id: string, body: unknown): void
  delete(kind: string, id: string): void
}

export interface Database {
  readonly documents: Documents
  /** For what grows, in tables of its own. */
  readonly sql: Sqlite
  /** All of `work` or nothing. */
  transaction<T>(work: () => T): T
  close(): void
}
