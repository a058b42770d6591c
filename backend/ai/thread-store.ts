import type { AiSessionView, AiTurn, QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { type AiViewPatch, type AiViewPatchOp, applyAiSessionViewPatch } from '@shared/ai/view-patches.ts'
import type { Database } from '../storage/database.ts'
import type { Migration } from '../storage/migration.ts'

/**
 * A thread consists of a row of fields, a row for each turn, and the patches since those rows were written. Patches are stored
 * before they are sent, and cost as little to write as to send.
 */
export const threadTables: Migration[] = [
  {
    name: 'ai-threads',
    sql: `
      CREATE TABLE ai_thread (id TEXT PRIMARY KEY, fields TEXT NOT NULL, details TEXT NOT NULL, summary TEXT NOT NULL)
        WITHOUT ROWID;
      CREATE TABLE ai_turn (thread TEXT, n INTEGER, body TEXT NOT NULL, PRIMARY KEY (thread, n)) WITHOUT ROWID;
      CREATE TABLE ai_patch (thread TEXT, revision INTEGER, ops TEXT NOT NULL, PRIMARY KEY (thread, revision))
        WITHOUT ROWID;
      CREATE TABLE ai_file (thread TEXT, turn TEXT, path TEXT, before BLOB, after TEXT, state TEXT NOT NULL,
        PRIMARY KEY (thread, turn, path));`,
  },
  {
    // Lists read all summaries at each start. In a table of their own, several fit on one page of the database.
    name: 'ai-thread-summaries',
    sql: `
      CREATE TABLE ai_summary (thread TEXT PRIMARY KEY, body TEXT NOT NULL);
      INSERT INTO ai_summary (thread, body) SELECT id, summary FROM ai_thread;
      ALTER TABLE ai_thread DROP COLUMN summary;
      CREATE INDEX ai_thread_open_files ON ai_thread (id) WHERE instr(details, '"openFilesTurn":') > 0;`,
  },
  {
    // Long rows take two thirds of the room in an ordinary table. Moving gigabytes at once would hold up a start, so each
    // thread's turns move when it is next written.
    name: 'ai-turn-rows',
    sql: `
      ALTER TABLE ai_turn RENAME TO ai_turn_before;
      CREATE TABLE ai_turn (thread TEXT, n INTEGER, body TEXT NOT NULL, PRIMARY KEY (thread, n));`,
  },
]

/** Data of a thread that isn't part of its view. */
export interface ThreadDetails {
  createdAtMs: number
  updatedAtMs: number
  generatedTitle: string | null
  firstPrompt: string | null
  pinned: boolean
  systemPrompt: string | null
  lastTurnCompletedAtMs: number | null
  /** The account in which the agent's conversation began. */
  account?: string
  goalOperationId?: string
  /** Custom agents that this thread's agent may call without a question. */
  allowedAgents?: string[]
  agentNotification?: AiThreadSummary['agentNotification']
  /** Reports by custom agents since the last prompt, for the next one. */
  reports?: { agent: string; text: string }[]
  /** A turn that was interrupted by the app's end, and whose changed files aren't listed yet. */
  openFilesTurn?: string
  /** The last prompt, as long as its turn holds no answer. */
  unanswered?: { turnId: string; prompt: QueuedPrompt }
}
export interface StoredThread {
  view: AiSessionView
  details: ThreadDetails
  /** The turns as they are stored in rows. Patches may have changed the view's turns since. */
  rows: readonly AiTurn[]
}

/** Prepared statements belong to one connection, which a repair replaces. */
function prepare({ sql }: Database) {
  return {
    sql,
    fields: sql.prepare('SELECT fields, details FROM ai_thread WHERE id = ?'),
    turns: sql.prepare('SELECT body FROM ai_turn WHERE thread = ? ORDER BY n').pluck(),
    turnsBefore: sql.prepare('SELECT body FROM ai_turn_before WHERE thread = ? ORDER BY n').pluck(),
    moveTurns: sql.prepare(
      'INSERT INTO ai_turn (thread, n, body) SELECT thread, n, body FROM ai_turn_before WHERE thread = ?',
    ),
    dropMovedTurns: sql.prepare('DELETE FROM ai_turn_before WHERE thread = ?'),
    patches: sql.prepare('SELECT revision, ops FROM ai_patch WHERE thread = ? ORDER BY revision'),
    append: sql.prepare('INSERT OR REPLACE INTO ai_patch (thread, revision, ops) VALUES (?, ?, ?)'),
    dropPatches: sql.prepare('DELETE FROM ai_patch WHERE thread = ?'),
    putThread: sql.prepare('INSERT OR REPLACE INTO ai_thread (id, fields, details) VALUES (?, ?, ?)'),
    putTurn: sql.prepare('INSERT OR REPLACE INTO ai_turn (thread, n, body) VALUES (?, ?, ?)'),
    dropTurns: sql.prepare('DELETE FROM ai_turn WHERE thread = ? AND n >= ?'),
    putDetails: sql.prepare('UPDATE ai_thread SET details = ? WHERE id = ?'),
    putSummary: sql.prepare(
      'INSERT INTO ai_summary (thread, body) VALUES (?, ?) ON CONFLICT (thread) DO UPDATE SET body = excluded.body',
    ),
    summaries: sql.prepare('SELECT body FROM ai_summary').pluck(),
    unsent: sql.prepare(`SELECT body FROM ai_summary WHERE body ->> '$.turnCount' = 0`).pluck(),
    interrupted: sql
      .prepare(
        `SELECT thread FROM ai_patch GROUP BY thread
          UNION SELECT thread FROM ai_summary WHERE body ->> '$.busy' OR body ->> '$.background.running' > 0`,
      )
      .pluck(),
    openRuns: sql
      .prepare(
        `SELECT thread FROM ai_summary WHERE thread GLOB 'run-*' AND body ->> '$.origin.threadId' IS NOT NULL
          AND body ->> '$.origin.outcome' IS NULL`,
      )
      .pluck(),
    // Same expression as in the index; any other would read every thread.
    unsummarized: sql
      .prepare(`SELECT id FROM ai_thread WHERE instr(details, '"openFilesTurn":') > 0`)
      .pluck(),
    unlisted: sql.prepare('SELECT id FROM ai_thread WHERE id NOT IN (SELECT thread FROM ai_summary)').pluck(),
  }
}

function textOfSegment(turns: readonly AiTurn[], id: string | null): string {
  const { items = [] } = turns.findLast(({ role }) => role === 'assistant') ?? {}
  const written = items.flatMap(item =>
    item.kind === 'text' || item.kind === 'reasoning' ? [item.segment] : [],
  )
  return written.find(segment => segment.id === id)?.text ?? ''
}

export class ThreadStore {
  private prepared: ReturnType<typeof prepare> | undefined

  constructor(private readonly database: () => Database) {}

  private get statements(): ReturnType<typeof prepare> {
    const database = this.database()
    if (this.prepared?.sql !== database.sql) this.prepared = prepare(database)
    return this.prepared!
  }

  load(id: string): StoredThread | null {
    const row = this.statements.fields.get(id) as { fields: string; details: string } | undefined
    if (!row) return null
    const { turns, turnsBefore } = this.statements
    const texts = turns.all(id)
    const rows = ((texts.length ? texts : turnsBefore.all(id)) as string[]).map(
      body => JSON.parse(body) as AiTurn,
    )
    const view = { ...(JSON.parse(row.fields) as AiSessionView), turns: [...rows] }
    view.currentStreamingText = textOfSegment(rows, view.currentStreamingTextSegmentId)
    view.currentReasoningText = textOfSegment(rows, view.currentStreamingReasoningSegmentId)
    const own = new Set<AiTurn>()
    for (const { revision, ops } of this.statements.patches.all(id) as { revision: number; ops: string }[]) {
      for (const op of JSON.parse(ops) as AiViewPatchOp[]) applyAiSessionViewPatch(view, op, own)
      view.revision = revision
    }
    return { view, details: JSON.parse(row.details) as ThreadDetails, rows }
  }

  append({ threadId, revision, ops }: AiViewPatch): number {
    const text = JSON.stringify(ops)
    this.statements.append.run(threadId, revision, text)
    return text.length
  }

  /** Writes the thread's rows. Turns are written only if `rows` doesn't hold them. */
  save({ view, details, rows }: StoredThread, summary: AiThreadSummary): void {
    // The streaming texts are part of the last turn already. Stored here too, they would be written again with each save.
    const { turns, currentStreamingText: _, currentReasoningText: __, ...fields } = view
    const { threadId } = view
    this.database().transaction(() => {
      const { statements } = this
      if (statements.moveTurns.run(threadId).changes) statements.dropMovedTurns.run(threadId)
      statements.putThread.run(threadId, JSON.stringify(fields), JSON.stringify(details))
      statements.putSummary.run(threadId, JSON.stringify(summary))
      for (const [n, turn] of turns.entries())
        if (rows[n] !== turn) statements.putTurn.run(threadId, n, JSON.stringify(turn))
      if (rows.length > turns.length) statements.dropTurns.run(threadId, turns.length)
      statements.dropPatches.run(threadId)
    })
  }
  saveSummary(summary: AiThreadSummary, details: ThreadDetails): void {
    const { threadId } = summary
    this.database().transaction(() => {
      const { putDetails, putSummary } = this.statements
      // A thread without a row gets its summary with the first save.
      if (putDetails.run(JSON.stringify(details), threadId).changes)
        putSummary.run(threadId, JSON.stringify(summary))
    })
  }
  listSummaries(): AiThreadSummary[] {
    return (this.statements.summaries.all() as string[]).map(text => JSON.parse(text) as AiThreadSummary)
  }
  listUnsent(): AiThreadSummary[] {
    return (this.statements.unsent.all() as string[]).map(text => JSON.parse(text) as AiThreadSummary)
  }
  /** Threads that were working when the app ended, or had background tasks. */
  listInterrupted(): string[] {
    return this.statements.interrupted.all() as string[]
  }
  listOpenRuns(): string[] {
    return this.statements.openRuns.all() as string[]
  }
  /** Threads whose last turn hasn't been searched for changed files. */
  listUnsummarized(): string[] {
    return this.statements.unsummarized.all() as string[]
  }
  /** Threads whose summary was lost with a damaged part of the database. */
  listUnlisted(): string[] {
    return this.statements.unlisted.all() as string[]
  }
  delete(id: string): void {
    const database = this.database()
    const { sql } = database
    database.transaction(() => {
      sql.prepare('DELETE FROM ai_thread WHERE id = ?').run(id)
      for (const table of ['ai_summary', 'ai_turn', 'ai_turn_before', 'ai_patch', 'ai_file'])
        sql.prepare(`DELETE FROM ${table} WHERE thread = ?`).run(id)
    })
  }
}
