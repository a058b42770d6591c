import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type Sqlite from 'better-sqlite3'
import type { Migration, TellPerson } from './migration.ts'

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
    sql: 'CREATE TABLE doc (kind TEXT, id TEXT, body TEXT NOT NULL, PRIMARY KEY (kind, id)) WITHOUT ROWID',
  },
]

export function createDocuments(sql: Sqlite.Database, folder: string, tell: TellPerson): Documents {
  const get = sql.prepare('SELECT body FROM doc WHERE kind = ? AND id = ?').pluck()
  const list = sql.prepare('SELECT id, body FROM doc WHERE kind = ? ORDER BY id')
  const put = sql.prepare('INSERT OR REPLACE INTO doc (kind, id, body) VALUES (?, ?, ?)')
  const remove = sql.prepare('DELETE FROM doc WHERE kind = ? AND id = ?')

  /** Keeps the text in a file of its own, so that the next record written in its place doesn't take it away. */
  function setAside(kind: string, id: string, body: string): void {
    const kept = join(folder, 'unreadable', `${kind}-${randomUUID()}.txt`)
    mkdirSync(join(folder, 'unreadable'), { recursive: true, mode: 0o700 })
    writeFileSync(kept, body, { mode: 0o600 })
    remove.run(kind, id)
    tell({
      title: 'Saved data recovered',
      message: `A stored record (${kind}) could not be read and was set aside.`,
      keptCopy: kept,
    })
  }

  function read<T>(kind: string, id: string, body: string): T | undefined {
    try {
      return JSON.parse(body) as T
    } catch {
      // What was only read into memory is neither overwritten nor removed.
      if (!sql.memory) setAside(kind, id, body)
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
