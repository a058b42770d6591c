import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type Sqlite from 'better-sqlite3'
import type { Migration, TellPerson } from './migration.ts'

export interface Documents {
  get<T>(kind: string, id: string): T | undefined
  list<T>(kind: string): T[]
  put(kind: string, id: string, body: unknown): void
  delete(kind: string, id: string): void
  /** Clears the cache. Called after a transaction has failed, or SQL has changed the records directly. */
  forget(): void
}

export const documentTables: Migration[] = [
  {
    name: 'documents',
    sql: 'CREATE TABLE doc (kind TEXT, id TEXT, body TEXT NOT NULL, PRIMARY KEY (kind, id)) WITHOUT ROWID',
  },
]

/**
 * Kinds of records that are read very often, so they are kept in memory. All callers get the same objects, which can't be
 * changed, and the same list until one of them is replaced. Kinds that grow with use don't belong here.
 */
const HELD_KINDS = new Set([
  'project',
  'dashboard',
  'automation',
  'library-item',
  'template',
  'app-data',
  'settings',
  'agent-registry',
])
interface HeldKind {
  byId: Map<string, unknown>
  list: unknown[] | undefined
}

function freeze(value: unknown): void {
  if (typeof value !== 'object' || value === null) return
  Object.freeze(value)
  for (const part of Object.values(value)) freeze(part)
}

export function createDocuments(sql: Sqlite.Database, folder: string, tell: TellPerson): Documents {
  const get = sql.prepare('SELECT body FROM doc WHERE kind = ? AND id = ?').pluck()
  const list = sql.prepare('SELECT id, body FROM doc WHERE kind = ? ORDER BY id')
  const put = sql.prepare('INSERT OR REPLACE INTO doc (kind, id, body) VALUES (?, ?, ?)')
  const remove = sql.prepare('DELETE FROM doc WHERE kind = ? AND id = ?')
  /**
   * Reads a number that changes when another process has written something. That can happen while an earlier backend is still
   * ending.
   */
  const othersWrites = sql.prepare('PRAGMA data_version').pluck()

  /** Saves a record that can't be read to a file. The next write would otherwise replace it. */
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

  function read(kind: string, id: string, body: string): unknown {
    try {
      return JSON.parse(body)
    } catch {
      // In a copy that is only in memory, nothing is ever changed.
      if (!sql.memory) setAside(kind, id, body)
      return undefined
    }
  }
  function readAll(kind: string): [id: string, record: unknown][] {
    const rows = list.all(kind) as { id: string; body: string }[]
    return rows.flatMap(({ id, body }) => {
      const record = read(kind, id, body)
      return record === undefined ? [] : [[id, record]]
    })
  }

  const held = new Map<string, HeldKind>()
  let seenWrites: unknown
  function hold(kind: string): HeldKind {
    const writes = othersWrites.get()
    if (writes !== seenWrites) held.clear()
    seenWrites = writes
    let own = held.get(kind)
    if (!own) {
      own = { byId: new Map(readAll(kind)), list: undefined }
      for (const record of own.byId.values()) freeze(record)
      held.set(kind, own)
    }
    return own
  }
  /** Updates what is kept in memory after a record was written. `body` is null if the record was deleted. */
  function follow(kind: string, id: string, body: string | null): void {
    const own = held.get(kind)
    if (!own) return
    own.list = undefined
    if (body === null) return void own.byId.delete(id)
    const record: unknown = JSON.parse(body)
    freeze(record)
    own.byId.set(id, record)
  }

  return {
    get<T>(kind: string, id: string) {
      if (HELD_KINDS.has(kind)) return hold(kind).byId.get(id) as T | undefined
      const body = get.get(kind, id) as string | undefined
      return body === undefined ? undefined : (read(kind, id, body) as T | undefined)
    },
    list<T>(kind: string) {
      if (!HELD_KINDS.has(kind)) return readAll(kind).map(([, record]) => record as T)
      const own = hold(kind)
      return (own.list ??= Object.freeze([...own.byId.values()]) as unknown[]) as T[]
    },
    put(kind, id, body) {
      const text = JSON.stringify(body)
      put.run(kind, id, text)
      follow(kind, id, text)
    },
    delete(kind, id) {
      remove.run(kind, id)
      follow(kind, id, null)
    },
    forget: () => held.clear(),
  }
}
