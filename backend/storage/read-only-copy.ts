import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeSync } from '@system/files.ts'
import Sqlite from 'better-sqlite3'

/** Reads the database by way of a copy in another folder. */
function readByCopy(path: string, place: string): Sqlite.Database {
  const folder = mkdtempSync(join(place, 'orvo-records-'))
  try {
    const copy = join(folder, 'copy.db')
    // Writes the files anew, because a copy would be write-protected as well.
    for (const end of ['', '-wal'])
      if (existsSync(path + end)) writeFileSync(copy + end, readFileSync(path + end))
    const sql = new Sqlite(copy)
    try {
      // A database in memory can't have a separate log.
      sql.pragma('journal_mode = DELETE')
      return new Sqlite(sql.serialize())
    } finally {
      sql.close()
    }
  } finally {
    removeSync(folder)
  }
}

/**
 * Reads the database into memory, if its folder can't be written. SQLite can't open it there: the latest changes are in a
 * separate log, and to read that, SQLite has to write.
 */
export function readIntoMemory(path: string): Sqlite.Database {
  // Throws if the folder is closed to this person. Its records would otherwise seem to be gone.
  if (!statSync(path, { throwIfNoEntry: false })) return new Sqlite(':memory:')
  try {
    // Linux keeps this folder in memory. The usual temporary folder is often on the same full disk.
    return readByCopy(path, '/dev/shm')
  } catch {
    // /dev/shm exists only on Linux, and in containers it is small.
    return readByCopy(path, tmpdir())
  }
}
