import { existsSync, linkSync, rmSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { setImmediate as letOthersRun } from 'node:timers/promises'
import { moveSync, removeSync } from '@system/files.ts'
import Sqlite from 'better-sqlite3'
import { databasePath, openPrivately } from './database.ts'

const MAX_HOLD_MS = 20

/**
 * Copies all rows of a table that can be read. Begins at the start and goes up to the damage, and then from the end back to it.
 */
async function copyTable(old: Sqlite.Database, fresh: Sqlite.Database, table: string): Promise<void> {
  const name = `"${table.replaceAll('"', '""')}"`
  const keys = old
    .prepare('SELECT name FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk')
    .pluck()
    .all(table) as string[]
  for (const direction of ['ASC', 'DESC']) {
    const order = (keys.length ? keys : ['rowid']).map(key => `"${key}" ${direction}`).join()
    const select = old.prepare(`SELECT * FROM ${name} ORDER BY ${order}`).raw()
    const places = select.columns().map(() => '?')
    const insert = fresh.prepare(`INSERT OR IGNORE INTO ${name} VALUES (${places.join()})`)
    const rows = select.iterate() as IterableIterator<unknown[]>
    let since = performance.now()
    for (;;) {
      let row: IteratorResult<unknown[]>
      try {
        row = rows.next()
      } catch {
        break // The damage is here.
      }
      if (row.done) return
      insert.run(row.value)
      if (performance.now() - since < MAX_HOLD_MS) continue
      // Copies in small steps, so that the backend isn't blocked.
      fresh.exec('COMMIT; BEGIN')
      await letOthersRun()
      since = performance.now()
    }
  }
}

async function copyReadable(old: Sqlite.Database, fresh: Sqlite.Database): Promise<void> {
  let parts: { type: string; name: string; sql: string }[]
  try {
    parts = old
      .prepare("SELECT type, name, sql FROM sqlite_master WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%'")
      .all() as typeof parts
  } catch {
    return // The file is no database any more.
  }
  const tables = parts.filter(({ type }) => type === 'table')
  for (const { sql } of tables) fresh.exec(sql)
  for (const { name } of tables) await copyTable(old, fresh, name)
  for (const { type, sql } of parts) if (type !== 'table') fresh.exec(sql)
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
    const old = new Sqlite(path, { readonly: true })
    try {
      fresh.exec('BEGIN')
      await copyReadable(old, fresh)
      fresh.exec('COMMIT')
    } finally {
      old.close()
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
