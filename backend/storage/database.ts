import { closeSync, mkdirSync, openSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { createDocuments, type Documents } from './documents.ts'
import { isWriteRefusal } from './explain-failure.ts'
import type { Migration, TellPerson } from './migration.ts'
import { readIntoMemory } from './read-only-copy.ts'

/** Connection to the database. Read `documents` and `sql` anew each time, because a repair replaces them. */
export interface Database {
  readonly documents: Documents
  /** The SQL database itself, for data that grows and has tables of its own. */
  readonly sql: Sqlite.Database
  transaction<T>(work: () => T): T
  /**
   * Empties the log of latest changes. What was deleted would stay readable there until it is overwritten. If that isn't possible
   * now, such as on a full disk, the log is emptied when the database is closed.
   */
  clearLog(): void
  close(): void
}

/**
 * How long to wait if another process has locked the database. The backend is blocked meanwhile. If that takes two seconds, the
 * host takes it for dead.
 */
const BUSY_MS = 1500

export const databasePath = (folder: string) => join(folder, 'orvo.db')

/**
 * New records are first written to a log. When it has this many pages, they are moved to the database itself. With SQLite's usual
 * 1000 pages, that would often have to wait for the disk.
 */
const CHECKPOINT_PAGES = 4000

/**
 * Turns on SQLite's write-ahead log. SQLite doesn't wait for a lock here, although `busy_timeout` is set. So this function does,
 * in case several processes open a new database at once.
 */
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

/** Creates a database that only the person can read. SQLite gives the same rights to its other files. */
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
    // Overwrites deleted records with zeros. Otherwise, their text would stay readable in the file.
    sql.pragma('secure_delete = ON')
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
  // A newer version may have moved records elsewhere. They would seem to be missing, and new ones would be lost when the person
  // updates Orvo.
  if (![...before].every(name => known.has(name)))
    throw new Error('These records were stored by a newer version of Orvo. Update Orvo to open them.')
  // If there is nothing to change, nothing is written, because the database has to open even on a full disk.
  if (migrations.every(({ name }) => before.has(name))) return
  const run = sql.transaction(() => {
    sql.exec('CREATE TABLE IF NOT EXISTS migration (name TEXT PRIMARY KEY) WITHOUT ROWID')
    // Another process may have made the changes meanwhile.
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

const MUCH_SPACE = 50 * 2 ** 20
/** Rewriting more than this would make the person wait when Orvo closes. */
const MOST_TO_REWRITE = 200 * 2 ** 20
/** Shrinks the file if most of it is the space of deleted records. SQLite alone only reuses that space. */
function giveBackSpace(sql: Sqlite.Database): void {
  try {
    const pageSize = Number(sql.pragma('page_size', { simple: true }))
    const sizeOf = (pages: string) => Number(sql.pragma(`${pages}_count`, { simple: true })) * pageSize
    const free = sizeOf('freelist')
    const used = sizeOf('page') - free
    if (free > Math.max(used, MUCH_SPACE) && used < MOST_TO_REWRITE) sql.exec('VACUUM')
  } catch (error) {
    console.error('[storage] free space not given back:', error)
  }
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
    clearLog() {
      try {
        // Doesn't wait for another program that reads the database, because the backend would be blocked meanwhile.
        sql.pragma('busy_timeout = 0')
        sql.pragma('wal_checkpoint(TRUNCATE)')
      } catch (error) {
        console.error('[storage] log not emptied:', error)
      } finally {
        sql.pragma(`busy_timeout = ${BUSY_MS}`)
      }
    },
    close() {
      if (!sql.memory) giveBackSpace(sql)
      sql.close()
    },
  }
}

/** Opens the database. Throws if the file is damaged. Then `repairDatabase` can replace it. */
export function openDatabase(folder: string, migrations: readonly Migration[], tell: TellPerson): Database {
  try {
    return createDatabase(openToWrite(folder, migrations), folder, tell)
  } catch (error) {
    if (!isWriteRefusal(error)) throw error
    const readable = openToRead(folder, migrations)
    tell({
      title: "Changes can't be saved",
      message: `Free some space, or check the access rights of ${folder}.`,
      failed: true,
    })
    return createDatabase(readable, folder, tell)
  }
}

/** Opens the database again in place of one that could only be read. Null if its folder still can't be written. */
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
