import { closeSync, mkdirSync, openSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { createDocuments, type Documents } from './documents.ts'
import { isWriteRefusal } from './explain-failure.ts'
import type { Migration, TellPerson } from './migration.ts'
import { readIntoMemory } from './read-only-copy.ts'

/** Read its members anew for each use: a repair replaces them. */
export interface Database {
  readonly documents: Documents
  /** For what grows, in tables of its own. */
  readonly sql: Sqlite.Database
  /** All of `work` or nothing. */
  transaction<T>(work: () => T): T
  close(): void
}

/** The whole program waits meanwhile, and the host takes it for dead after two seconds. */
const BUSY_MS = 1500

export const databasePath = (folder: string) => join(folder, 'orvo.db')

/** Pages of news after which they are worked into the database: each time waits for the disk. SQLite would after 1000. */
const CHECKPOINT_PAGES = 4000

/** SQLite itself doesn't wait here when several start on a new database at once. */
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

/** Created here, the file is never readable by anybody else; its companions take over the rights. */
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
  // Records that a later version has moved elsewhere would seem to be gone, and what is written now be lost to it.
  if (![...before].every(name => known.has(name)))
    throw new Error('These records were stored by a newer version of Orvo. Update Orvo to open them.')
  // Nothing is written when nothing is new: a full disk must not keep anybody out.
  if (migrations.every(({ name }) => before.has(name))) return
  const run = sql.transaction(() => {
    sql.exec('CREATE TABLE IF NOT EXISTS migration (name TEXT PRIMARY KEY) WITHOUT ROWID')
    // Another start may have been faster.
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

/** For a database that could only be read so far: the one to use from now on, if its folder takes changes by now. */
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
