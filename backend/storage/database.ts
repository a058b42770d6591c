import { chmodSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { createDocuments, type Documents } from './documents.ts'

/** A change of the tables, run once in each database; the name is what tells it from the others. */
export interface Migration {
  name: string
  sql: string
}

export interface Database {
  readonly documents: Documents
  /** For what grows, in tables of its own. */
  readonly sql: Sqlite.Database
  /** All of `work` or nothing. */
  transaction<T>(work: () => T): T
  close(): void
}

/** Something stored could not be read; `keptCopy` is where the original stays. */
export type OnDamage = (message: string, keptCopy?: string) => void

const DAMAGED = new Set(['SQLITE_CORRUPT', 'SQLITE_NOTADB', 'SQLITE_IOERR_SHORT_READ'])
const FILE = 'orvo.db'
/** Beside a database in which damage was found while it was in use. */
const DAMAGE_MARK = 'orvo.db.found-damaged'

export const isDamage = (error: unknown) => DAMAGED.has((error as { code?: string }).code ?? '')

/** Lets the next start replace the database. */
export function markDamaged(folder: string): void {
  writeFileSync(join(folder, DAMAGE_MARK), '')
}

function connect(path: string): Sqlite.Database {
  const sql = new Sqlite(path)
  try {
    sql.pragma('busy_timeout = 5000')
    sql.pragma('journal_mode = WAL')
    sql.pragma('synchronous = NORMAL')
    sql.prepare('SELECT count(*) FROM sqlite_master').get()
    return sql
  } catch (error) {
    sql.close()
    throw error
  }
}

function migrate(sql: Sqlite.Database, migrations: readonly Migration[]): void {
  // Several starts may meet here; the first one holds the others back.
  sql.exec('BEGIN IMMEDIATE')
  try {
    sql.exec('CREATE TABLE IF NOT EXISTS migration (name TEXT PRIMARY KEY) WITHOUT ROWID')
    const done = new Set(sql.prepare('SELECT name FROM migration').pluck().all())
    for (const { name, sql: change } of migrations) {
      if (done.has(name)) continue
      sql.exec(change)
      sql.prepare('INSERT INTO migration (name) VALUES (?)').run(name)
    }
    sql.exec('COMMIT')
  } catch (error) {
    sql.exec('ROLLBACK')
    throw error
  }
}

/** Every row of the damaged file that can still be read. */
function bringOver(damaged: string, sql: Sqlite.Database): void {
  let old: Sqlite.Database | undefined
  try {
    old = new Sqlite(damaged)
    const tables = sql
      .prepare("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all() as string[]
    for (const table of tables) {
      try {
        for (const row of old.prepare(`SELECT * FROM "${table}"`).iterate() as Iterable<
          Record<string, unknown>
        >) {
          const names = Object.keys(row)
          const places = names.map(() => '?').join()
          sql
            .prepare(`INSERT OR IGNORE INTO "${table}" (${names.join()}) VALUES (${places})`)
            .run(Object.values(row))
        }
      } catch {
        // The rest of this table is lost; the copy stays for whoever can read more of it.
      }
    }
  } catch {
    // Not a database any more.
  } finally {
    old?.close()
  }
}

export function openDatabase(folder: string, migrations: readonly Migration[], onDamage: OnDamage): Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, FILE)
  const mark = join(folder, DAMAGE_MARK)
  let sql: Sqlite.Database
  try {
    if (existsSync(mark)) throw Object.assign(new Error('Damage was found.'), { code: 'SQLITE_CORRUPT' })
    sql = connect(path)
    migrate(sql, migrations)
  } catch (error) {
    if (!isDamage(error)) throw error
    const kept = `${path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`
    for (const end of ['', '-wal', '-shm']) if (existsSync(path + end)) renameSync(path + end, kept + end)
    sql = connect(path)
    migrate(sql, migrations)
    bringOver(kept, sql)
    rmSync(mark, { force: true })
    onDamage('Some of what Orvo had stored was damaged. What could still be read was kept.', kept)
  }
  chmodSync(path, 0o600)
  return {
    documents: createDocuments(sql, onDamage),
    sql,
    transaction: work => (sql.inTransaction ? work() : sql.transaction(work).immediate()),
    close: () => sql.close(),
  }
}
