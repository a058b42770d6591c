import { closeSync, existsSync, linkSync, openSync, rmSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { setImmediate as letOthersRun } from 'node:timers/promises'
import { moveSync, removeSync } from '@system/files.ts'
import Sqlite from 'better-sqlite3'
import { databasePath, openPrivately } from './database.ts'
import { DatabasePages, type StoredRow } from './database-pages.ts'

const MAX_HOLD_MS = 20

interface Column {
  name: string
  type: string
  /** Place in the primary key, from 1; 0 outside of it. */
  pk: number
}

/** Returns a function that adds a row to a table, or leaves it out if damage has made it impossible there. */
function insertInto(fresh: Sqlite.Database, table: string, hasRowid: boolean) {
  const inTable = fresh.prepare('SELECT name, type, pk FROM pragma_table_info(?)').all(table) as Column[]
  const keys = inTable.filter(({ pk }) => pk).toSorted((a, b) => a.pk - b.pk)
  // A table without row numbers is kept in the order of its key, which stands first in each row.
  const stored = hasRowid ? inTable : [...keys, ...inTable.filter(({ pk }) => !pk)]
  // A key that is an integer is the row's number, and its own place in the row is empty.
  const numbered =
    hasRowid && keys.length === 1 && keys[0]!.type === 'INTEGER' ? stored.indexOf(keys[0]!) : -1
  const quote = (name: string) => `"${name.replaceAll('"', '""')}"`
  const inserts = new Map<number, Sqlite.Statement>()
  return ({ rowid, values }: StoredRow) => {
    if (values.length > stored.length) return
    if (numbered >= 0) values[numbered] = rowid
    let insert = inserts.get(values.length)
    if (!insert) {
      // Rows lack the columns that were added to their table later.
      const names = stored.slice(0, values.length).map(({ name }) => quote(name))
      const places = names.map(() => '?').join()
      insert = fresh.prepare(`INSERT OR IGNORE INTO ${quote(table)} (${names.join()}) VALUES (${places})`)
      inserts.set(values.length, insert)
    }
    insert.run(values)
  }
}

const SCHEMA_PAGE = 1
async function copyReadable(file: number, fresh: Sqlite.Database): Promise<void> {
  const pages = new DatabasePages(file)
  const parts = [...pages.rows(SCHEMA_PAGE)]
    .map(({ values: [type, name, , root, sql] }) => ({ type, name: String(name), root: Number(root), sql }))
    .filter(({ name, sql }) => typeof sql === 'string' && !name.startsWith('sqlite_'))
  const tables = parts.filter(({ type }) => type === 'table')
  for (const { sql } of tables) fresh.exec(sql as string)
  let since = performance.now()
  for (const { name, root } of tables) {
    const hasRowid = !fresh.prepare('SELECT wr FROM pragma_table_list(?)').pluck().get(name)
    const insert = insertInto(fresh, name, hasRowid)
    for (const row of pages.rows(root, hasRowid)) {
      insert(row)
      if (performance.now() - since < MAX_HOLD_MS) continue
      // Copies in small steps, so that the backend isn't blocked.
      fresh.exec('COMMIT; BEGIN')
      await letOthersRun()
      since = performance.now()
    }
  }
  for (const { type, sql } of parts) if (type !== 'table') fresh.exec(sql as string)
}

/** Moves the latest changes from SQLite's log into the database's file. */
function emptyLog(path: string): void {
  const old = new Sqlite(path)
  try {
    old.pragma('wal_checkpoint(TRUNCATE)')
  } catch (error) {
    console.error('[storage] the latest changes could not be read:', error)
  } finally {
    old.close()
  }
}

/**
 * Keeps the damaged file under a second name. If the file system allows it, there is also one at `path` all the time, in case of
 * a crash.
 */
function keepUnder(path: string, kept: string): void {
  try {
    linkSync(path, kept)
  } catch {
    moveSync(path, kept) // Some file systems have no hard links.
  }
}

/**
 * Replaces a damaged database by a new one, with all records that can still be read. No other process may use it meanwhile.
 * Returns the path of the damaged file. Undefined if another process has repaired it already.
 */
export async function repairDatabase(folder: string): Promise<string | undefined> {
  const path = databasePath(folder)
  const { ino } = statSync(path)
  const repaired = `${path}.repaired-${process.pid}`
  removeSync(repaired)
  const fresh = openPrivately(repaired)
  // The new file needs no protection against a crash, because it is only used once it is complete.
  fresh.pragma('journal_mode = OFF')
  fresh.pragma('synchronous = OFF')
  try {
    emptyLog(path)
    const old = openSync(path, 'r')
    try {
      fresh.exec('BEGIN')
      await copyReadable(old, fresh)
      fresh.exec('COMMIT')
    } finally {
      closeSync(old)
    }
    fresh.close()
    const file = await open(repaired, 'r+')
    await file.sync().finally(() => file.close())
    if (statSync(path).ino !== ino) {
      rmSync(repaired)
      return undefined
    }
    const kept = `${path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`
    keepUnder(path, kept)
    for (const end of ['-wal', '-shm']) if (existsSync(path + end)) moveSync(path + end, kept + end)
    moveSync(repaired, path)
    return kept
  } catch (error) {
    fresh.close()
    removeSync(repaired)
    throw error
  }
}
