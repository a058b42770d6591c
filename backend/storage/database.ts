import { closeSync, mkdirSync, openSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { createDocuments, type Documents } from './documents.ts'
import { isWriteRefusal } from './explain-failure.ts'
import type { Migration, TellPerson } from './migration.ts'
import { readIntoMemory } from './read-only-copy.ts'

/** Read the properties anew for each use, because a repair replaces them. */
export interface Database {
  readonly documents: Documents
  /** For growing data, which has its own tables. */
  readonly sql: Sqlite.Database
  transaction<T>(work: () => T): T
  close(): void
}

/** Longest wait for a lock. It blocks the backend, and the host takes one for dead that doesn't answer for two seconds. */
const BUSY_MS = 1500

export const databasePath = (folder: string) => join(folder, 'orvo.db')

/**
 * Size of the write-ahead log at which it is merged into the database. SQLite's default of 1000 pages would wait for the disk
 * more often.
 */
const CHECKPOINT_PAGES = 4000

/** SQLite doesn't apply `busy_timeout` to this change, so wait here if several backends open a new database at once. */
function writeAhead(sql: Sqlite.Database): void {
  const until = performance.now() + BUSY_MS
  for (;;) {
    try {
      sql.pragma('journal_mode = WAL')
      return
    } catch (error) {
      if ((error as { code?: string }).code !== 'SQLITE_BUSY' || performance.now() > until) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10)
    }
  }
}

/** Creates the file with access for the person only. SQLite gives its other files the same rights. */
export function openPrivately(path: string): Sqlite.Database {
  closeSync(openSync(path, 'a', 0o600))
  return new Sqlite(path)
}

function connect(path: string): Sqlite.Database {
  const sql = openPrivately(path)
  try {
    sql.pragma(`busy_timeout = ${BUSY_MS}`)
    writeAhead(sql)
    sql.pragma('synchronous = NORMAL')
    sql.pragma(`wal_autocheckpoint = ${CHECKPOINT_PAGES}`)
    return sql
  } catch (error) {
    sql.close()
    throw error
  }
}

function migrate(sql: Sqlite.Database, migrations: readonly Migration[]): void {
  const readDone = () => new Set(sql.prepare('SELECT name FROM migration').pluck().all())
  const isOld = sql.prepare("SELECT count(*) FROM sqlite_master WHERE name = 'migration'").pluck().get()
  const before = isOld ? readDone() : new Set()
  const known = new Set<unknown>(migrations.map(({ name }) => name))
  // A newer version may have moved records: they would seem to be missing, and new ones would be lost to it.
  if (![...before].every(name => known.has(name)))
    throw new Error('These records were stored by a newer version of Orvo. Update Orvo to open them.')
  // Write nothing if nothing is new, because the database must also open on a full disk.
  if (migrations.every(({ name }) => before.has(name))) return
  const run = sql.transaction(() => {
    sql.exec('CREATE TABLE IF NOT EXISTS migration (name TEXT PRIMARY KEY) WITHOUT ROWID')
    // Another backend may have applied the migrations meanwhile.
    const done = readDone()
    for (const { name, sql: change } of migrations) {
      if (done.has(name)) continue
      sql.exec(change)
      sql.prepare('INSERT INTO migration (name) VALUES (?)').run(name)
    }
  })
  run.immediate()
}

function openToWrite(folder: string, migrations: readonly Migration[]): Sqlite.Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const sql = connect(databasePath(folder))
  try {
    migrate(sql, migrations)
    return sql
  } catch (error) {
    sql.close()
    throw error
  }
}

function openToRead(folder: string, migrations: readonly Migration[]): Sqlite.Database {
  const sql = readIntoMemory(databasePath(folder))
  migrate(sql, migrations)
  sql.pragma('query_only = ON')
  return sql
}

function createDatabase(sql: Sqlite.Database, folder: string, tell: TellPerson): Database {
  const documents = createDocuments(sql, folder, tell)
  return {
    documents,
    sql,
    transaction(work) {
      if (sql.inTransaction) return work()
      try {
        return sql.transaction(work).immediate()
      } catch (error) {
        documents.forget()
        throw error
      }
    },
    close: () => sql.close(),
  }
}

/** Throws for a damaged file, which `repairDatabase` can replace. */
export function openDatabase(folder: string, migrations: readonly Migration[], tell: TellPerson): Database {
  try {
    return createDatabase(openToWrite(folder, migrations), folder, tell)
  } catch (error) {
    if (!isWriteRefusal(error)) throw error
    tell({
      title: "Changes can't be saved",
      message: `Free some space, or check the access rights of ${folder}.`,
      failed: true,
    })
    return createDatabase(openToRead(folder, migrations), folder, tell)
  }
}

/** Replaces a read-only database once its folder is writable again. Null if it isn't yet. */
export function reopenToWrite(
  folder: string,
  migrations: readonly Migration[],
  tell: TellPerson,
): Database | null {
  try {
    const database = createDatabase(openToWrite(folder, migrations), folder, tell)
    tell({ title: 'Changes are saved again', message: 'What you change from now on is kept.' })
    return database
  } catch {
    return null
  }
}
