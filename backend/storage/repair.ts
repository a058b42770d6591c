import { existsSync, linkSync, renameSync, rmSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { setImmediate as letOthersRun } from 'node:timers/promises'
import Sqlite from 'better-sqlite3'
import { databasePath, openPrivately } from './database.ts'

const MAX_HOLD_MS = 20

/** Copies the rows of one table that can be read: from the front up to the damage, then from the back. */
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
        break // Here lies the damage.
      }
      if (row.done) return
      insert.run(row.value)
      if (performance.now() - since < MAX_HOLD_MS) continue
      // Small steps also when it is written.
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
    return // Not a database any more.
  }
  const tables = parts.filter(({ type }) => type === 'table')
  for (const { sql } of tables) fresh.exec(sql)
  for (const { name } of tables) await copyTable(old, fresh, name)
  for (const { type, sql } of parts) if (type !== 'table') fresh.exec(sql)
}

/** Gives the file a second name, so that there is always one at `path`, whenever we are stopped. */
function keepUnder(path: string, kept: string): void {
  try {
    linkSync(path, kept)
  } catch {
    renameSync(path, kept) // Not every disk knows second names.
  }
}

/**
 * Puts a sound database in the place of the damaged one, with every record that can still be read. Nobody may have it
 * open meanwhile. Answers where the damaged one was kept; nothing when another backend was faster.
 */
export async function repairDatabase(folder: string): Promise<string | undefined> {
  const path = databasePath(folder)
  const { ino } = statSync(path)
  const repaired = `${path}.repaired-${process.pid}`
  rmSync(repaired, { force: true })
  const fresh = openPrivately(repaired)
  // It counts only once it is complete and on the disk.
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
    for (const end of ['-wal', '-shm']) if (existsSync(path + end)) renameSync(path + end, kept + end)
    renameSync(repaired, path)
    return kept
  } catch (error) {
    fresh.close()
    rmSync(repaired, { force: true })
    throw error
  }
}
