import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'

/**
 * The database at `path`, read into memory. For a folder that takes no new files: there the database itself can't be
 * opened, because its latest changes lie in a second file that only a writer can bring in.
 */
export function readIntoMemory(path: string): Sqlite.Database {
  if (!existsSync(path)) return new Sqlite(':memory:')
  const folder = mkdtempSync(join(tmpdir(), 'orvo-records-'))
  try {
    const copy = join(folder, 'copy.db')
    // Not copied as files: the copy must be writable.
    for (const end of ['', '-wal'])
      if (existsSync(path + end)) writeFileSync(copy + end, readFileSync(path + end))
    const sql = new Sqlite(copy)
    try {
      // A database in memory has no second file.
      sql.pragma('journal_mode = DELETE')
      return new Sqlite(sql.serialize())
    } finally {
      sql.close()
    }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
