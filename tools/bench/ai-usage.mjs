/*
 * Times the AI usage report of the backend, without a window, over a database that holds a year of
 * turns. A first backend start creates the database, `fill` writes the rows straight into it while
 * no backend runs, and a second start answers the timed requests.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { startBackend } from './ai-threads.mjs'
import { median } from './start.mjs'

export const title = 'AI usage, with a year of 300,000 turns'

const TURNS = 300_000
const DAY = 86_400_000

function fill(path, now) {
  const sql = new Sqlite(path)
  const put = sql.prepare(
    `INSERT INTO ai_usage VALUES (:atMs, :turnId, :threadId, 'A thread', :projectRoot, :providerId, :model, :model, NULL,
      'apiKey', 2000, 300, 0.01)`,
  )
  // A single transaction for all rows; otherwise each insert would be a commit of its own and
  // filling would take far longer.
  sql.transaction(() => {
    for (let n = 0; n < TURNS; n++) {
      const thread = Math.floor(n / 40)
      // Rows run evenly backwards from `now`: n = 150,000 lies 182.5 days ago. Forty turns in a
      // row share a thread.
      put.run({
        atMs: now - Math.floor((n / TURNS) * 365 * DAY),
        turnId: `turn-${n}`,
        threadId: `thread-${thread}`,
        projectRoot: `/projects/${thread % 50}`,
        providerId: ['claude', 'codex', 'gemini'][thread % 3],
        model: `model-${thread % 5}`,
      })
    }
  })()
  sql.close()
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  let backend = startBackend(folder)
  try {
    // An answer shows that the backend is up, and the search for the `.db` file below relies on
    // it.
    await backend.invoke('get_ai_usage_today', null)
    await backend.end()
    const now = Date.now()
    fill(
      join(
        folder,
        readdirSync(folder).find(name => name.endsWith('.db')),
      ),
      now,
    )
    backend = startBackend(folder)
    // Waits for the start to be over, so that the first report does not include it.
    await backend.invoke('health_check', null)
    const report = async days => {
      // The row for n = 0 lies exactly at `now`; the extra millisecond keeps it in the range even
      // if the end is excluded.
      const query = { fromMs: now - days * DAY, toMs: now + 1, utcOffsetMinutes: 0 }
      const times = []
      for (let n = 0; n < 7; n++) {
        const asked = performance.now()
        await backend.invoke('get_ai_usage_report', { query })
        times.push(performance.now() - asked)
      }
      return `${median(times).toFixed(0)} ms, the first ${times[0].toFixed(0)} ms`
    }
    return [
      ['a report of 30 days (aim: 100 ms)', await report(30)],
      ['a report of the whole year', await report(365)],
    ]
  } finally {
    await backend.end()
    rmSync(folder, { recursive: true, force: true })
  }
}
