/*
 * Runs the storage code on real files in a new folder for each test. One test overwrites pages of
 * a closed database and counts what a repair saves, the other deletes most records and measures
 * the file after closing.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { databasePath, openDatabase } from './database.ts'
import { migrations } from '../migrations.ts'
import { repairDatabase } from './repair.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-repair-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const PAGE = 4096
/**
 * 11,200 characters, but 20,400 bytes in UTF-8. Such a row goes on over several pages, and a page
 * may end within a character, so the parts must be joined before they are decoded.
 */
const LONG = 'Пожалуйста, почини корзину. '.repeat(400)

test('a repair loses only what stood on the damaged pages', async () => {
  const database = openDatabase(folder, migrations, () => {})
  database.transaction(() => {
    const turn = database.sql.prepare('INSERT INTO ai_turn VALUES (?, ?, ?)')
    const doc = database.sql.prepare('INSERT INTO doc VALUES (?, ?, ?)')
    const part = database.sql.prepare(
      "INSERT INTO task_part (n, id, kind, task, body) VALUES (?, ?, 'comment', 'task', ?)",
    )
    for (let n = 0; n < 3000; n++) {
      turn.run(`thread-${n % 100}`, n, n % 500 ? `turn ${n}` : LONG)
      doc.run('note', `${n}`.padStart(5, '0'), JSON.stringify({ n, text: 'x'.repeat(100) }))
      // Numbers above 2 ** 33 don't fit into 32 bits, so the repair has to keep larger integers
      // too.
      part.run(2 ** 33 + n, `part-${n}`, `{"n":${n}}`)
    }
  })
  const count = (sql: Sqlite.Database, table: string) =>
    sql.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number
  // Closing moves the log into the database file. Without it, the bytes read below could lack
  // rows.
  database.close()

  const file = databasePath(folder)
  const bytes = readFileSync(file)
  const damaged = ['"turn 700"', '"turn 1400"', '"turn 2100"'].map(text => {
    // The search leaves out the outer quotes. An offset of 10,000 would give the page that starts
    // at 8192.
    const at = bytes.indexOf(text.slice(1, -1))
    return Math.floor(at / PAGE) * PAGE
  })
  for (const text of ['"n":800,"text"', '"n":2500,"text"', '{"n":1500}'])
    damaged.push(Math.floor(bytes.indexOf(text) / PAGE) * PAGE)
  expect(new Set(damaged).size).toBe(6)
  // 0xff is none of the page kinds in `KINDS`.
  for (const page of damaged) bytes.fill(0xff, page, page + PAGE)
  writeFileSync(file, bytes)

  expect(await repairDatabase(folder)).toContain('.damaged-')
  const repaired = openDatabase(folder, migrations, () => {})
  const { sql } = repaired
  const left = ['ai_turn', 'doc', 'task_part'].map(table => count(sql, table))
  // Together, the two limits say that each table lost some rows, but fewer than 500.
  expect(Math.min(...left)).toBeGreaterThan(2500)
  expect(Math.max(...left)).toBeLessThan(3000)
  expect(sql.prepare('SELECT body FROM ai_turn WHERE n = 1000').pluck().get()).toBe(LONG)
  expect(sql.prepare("SELECT body FROM doc WHERE id = '01700'").pluck().get()).toContain('"n":1700')
  expect(sql.prepare("SELECT n FROM task_part WHERE id = 'part-2900'").pluck().get()).toBe(2 ** 33 + 2900)
  expect(sql.pragma('integrity_check', { simple: true })).toBe('ok')
  repaired.close()
})

test('the space of many deleted records is given back to the disk', () => {
  const database = openDatabase(folder, migrations, () => {})
  const turn = database.sql.prepare('INSERT INTO ai_turn VALUES (?, ?, ?)')
  database.transaction(() => {
    for (let n = 0; n < 60; n++) turn.run('long thread', n, 'x'.repeat(2 ** 20))
  })
  // Frees about 59 MB, which is more than `MUCH_SPACE` and than the one row left, so `close`
  // rewrites the file.
  database.sql.exec('DELETE FROM ai_turn WHERE n > 0')
  database.close()
  expect(statSync(databasePath(folder)).size).toBeLessThan(5 * 2 ** 20)
  const again = openDatabase(folder, migrations, () => {})
  expect(again.sql.prepare('SELECT count(*) FROM ai_turn').pluck().get()).toBe(1)
  again.close()
})
