import type Sqlite from 'better-sqlite3'
import type { Migration, OnDamage } from './database.ts'

/** The small records of all kinds, each a JSON document under its kind and id. */
export interface Documents {
  get<T>(kind: string, id: string): T | undefined
  list<T>(kind: string): T[]
  put(kind: string, id: string, body: unknown): void
  delete(kind: string, id: string): void
}

export const documentTables: Migration[] = [
  {
    name: 'documents',
    sql: `CREATE TABLE doc (kind TEXT, id TEXT, body TEXT NOT NULL, PRIMARY KEY (kind, id)) WITHOUT ROWID;
      CREATE TABLE unreadable_doc (kind TEXT, id TEXT, body TEXT, found_at TEXT)`,
  },
]

export function createDocuments(sql: Sqlite.Database, onDamage: OnDamage): Documents {
  const get = sql.prepare('SELECT body FROM doc WHERE kind = ? AND id = ?').pluck()
  const list = sql.prepare('SELECT id, body FROM doc WHERE kind = ? ORDER BY id')
  const put = sql.prepare('INSERT OR REPLACE INTO doc (kind, id, body) VALUES (?, ?, ?)')
  const remove = sql.prepare('DELETE FROM doc WHERE kind = ? AND id = ?')
  const setAside = sql.transaction((kind: string, id: string, body: string) => {
    sql
      .prepare('INSERT INTO unreadable_doc (kind, id, body, found_at) VALUES (?, ?, ?, ?)')
      .run(kind, id, body, new Date().toISOString())
    remove.run(kind, id)
  })

  function read<T>(kind: string, id: string, body: string): T | undefined {
    try {
      return JSON.parse(body) as T
    } catch {
      setAside(kind, id, body)
      onDamage(`A stored record (${kind}) could not be read and was set aside.`, sql.name)
      return undefined
    }
  }
  return {
    get<T>(kind: string, id: string) {
      const body = get.get(kind, id) as string | undefined
      return body === undefined ? undefined : read<T>(kind, id, body)
    },
    list<T>(kind: string) {
      const rows = list.all(kind) as { id: string; body: string }[]
      return rows.map(({ id, body }) => read<T>(kind, id, body)).filter(record => record !== undefined) as T[]
    },
    put: (kind, id, body) => void put.run(kind, id, JSON.stringify(body)),
    delete: (kind, id) => void remove.run(kind, id),
  }
}
