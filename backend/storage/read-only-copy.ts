import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'

/**
 * Reads the database into memory, for a folder that isn't writable. SQLite can't open it there, because the latest changes are in
 * the write-ahead log, which only a writer can merge.
 */
export function readIntoMemory(path: string): Sqlite.Database {
  if (!existsSync(path)) return new Sqlite(':memory:')
  const folder = mkdtempSync(join(tmpdir(), 'orvo-records-'))
  try {
    const copy = join(folder, 'copy.db')
    // Written anew, because copying would keep the read-only flag.
    for (const end of ['', '-wal'])
      if (existsSync(path + end)) writeFileSync(copy + end, readFileSync(path + end))
    const sql = new Sqlite(copy)
    try {
      // A database in memory can't have a write-ahead log.
      sql.pragma('journal_mode = DELETE')
      return new Sqlite(sql.serialize())
    } finally {
      sql.close()
    }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
