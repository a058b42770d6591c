import type { AiSessionView, AiTurn, QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { type AiViewPatch, type AiViewPatchOp, applyAiSessionViewPatch } from '@shared/ai/view-patches.ts'
import type { Database } from '../storage/database.ts'
import type { Migration } from '../storage/migration.ts'

/**
 * Tables for threads. A thread consists of one row with its fields, one row for each turn, and the patches made since those rows
 * were written. A change is stored as a small patch, because writing a whole thread each time would be slow.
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
    // Lists of threads read all summaries at each start. In a table of their own, several summaries fit on one page of the
    // database, so fewer pages are read.
    name: 'ai-thread-summaries',
    sql: `
      CREATE TABLE ai_summary (thread TEXT PRIMARY KEY, body TEXT NOT NULL);
      INSERT INTO ai_summary (thread, body) SELECT id, summary FROM ai_thread;
      ALTER TABLE ai_thread DROP COLUMN summary;
      CREATE INDEX ai_thread_open_files ON ai_thread (id) WHERE instr(details, '"openFilesTurn":') > 0;`,
  },
  {
    // In the table's old form, long rows take up more room than needed. Moving gigabytes at once would delay a start, so the
    // turns of each thread are moved when it is next written.
    name: 'ai-turn-rows',
    sql: `
      ALTER TABLE ai_turn RENAME TO ai_turn_before;
      CREATE TABLE ai_turn (thread TEXT, n INTEGER, body TEXT NOT NULL, PRIMARY KEY (thread, n));`,
  },
]

/** Data of a thread that is stored, but not sent to the page. */
export interface ThreadDetails {
  createdAtMs: number
  updatedAtMs: number
  generatedTitle: string | null
  firstPrompt: string | null
  pinned: boolean
  systemPrompt: string | null
  lastTurnCompletedAtMs: number | null
  /** The account with which the agent's conversation began. No other account can load it. */
  account?: string
  /** The agent, model, effort and speed that the last step of a task or automation has asked for, as JSON. */
  chosenByWork?: string
  goalOperationId?: string
  /** The last turn after which the goal's status was set, such as completed or blocked. */
  goalTurnId?: string
  /** Custom agents that the thread's agent may call without asking the person. */
  allowedAgents?: string[]
  /** The person has allowed the thread's agent something for the whole thread, for example with "Always allow". */
  allowedForGood?: true
  agentNotification?: AiThreadSummary['agentNotification']
  /** Reports of custom agents that have ended since the last prompt. The next prompt tells the thread's agent about them. */
  reports?: { agent: string; text: string }[]
  /**
   * Set after the thread was stopped: true if the person has done that. Deleted as soon as the person does something there, or the
   * next turn begins. `WorkState` tells who may begin it.
   */
  stopped?: true | 'byOthers'
  /** The last turn, if it was interrupted when Orvo ended and the files that it changed aren't listed yet. */
  openFilesTurn?: string
  /** The last prompt and the id of its answer in `view.turns`, as long as the agent hasn't begun to answer. */
  unanswered?: { turnId: string; prompt: QueuedPrompt }
  /**
   * The running turn's prompt until the agent has got it, and earlier ones whose turns were stopped or failed before that.
   * `turnId` is the id of the prompt's answer in `view.turns`.
   */
  untold?: { turnId: string; prompt: QueuedPrompt }[]
}
export interface StoredThread {
  view: AiSessionView
  details: ThreadDetails
  /** The turns as they were last written to their rows. Later patches may have changed the turns in `view`. */
  rows: readonly AiTurn[]
}

/** Prepares the SQL statements. They belong to one connection to the database, and a repair replaces that connection. */
function prepare({ sql }: Database) {
  return {
    sql,
    fields: sql.prepare('SELECT fields, details FROM ai_thread WHERE id = ?'),
    turns: sql.prepare('SELECT body FROM ai_turn WHERE thread = ? ORDER BY n').pluck(),
    turnsBefore: sql.prepare('SELECT body FROM ai_turn_before WHERE thread = ? ORDER BY n').pluck(),
    numberedTurns: sql.prepare('SELECT n, body FROM ai_turn WHERE thread = ?'),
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
          UNION SELECT thread FROM ai_summary WHERE body ->> '$.busy' OR body ->> '$.background.running' > 0
            OR body ->> '$.subagents.running' > 0`,
      )
      .pluck(),
    openRuns: sql
      .prepare(
        `SELECT thread FROM ai_summary WHERE thread GLOB 'run-*' AND body ->> '$.origin.threadId' IS NOT NULL
          AND body ->> '$.origin.outcome' IS NULL`,
      )
      .pluck(),
    // The expression has to be the same as in the database's index. With any other, every thread would be read.
    unsummarized: sql
      .prepare(`SELECT id FROM ai_thread WHERE instr(details, '"openFilesTurn":') > 0`)
      .pluck(),
    containing: sql.prepare('SELECT id FROM ai_thread WHERE instr(fields, ?) > 0').pluck(),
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

  /** Writes the rows of a thread. A turn is only written if it differs from the one in `rows`. */
  save({ view, details, rows }: StoredThread, summary: AiThreadSummary): void {
    // Leaves out the text that is being streamed, because the last turn contains it already.
    const { turns, currentStreamingText: _, currentReasoningText: __, ...fields } = view
    const { threadId } = view
    this.database().transaction(() => {
      const { statements } = this
      this.adoptFormerTurns(threadId)
      statements.putThread.run(threadId, JSON.stringify(fields), JSON.stringify(details))
      statements.putSummary.run(threadId, JSON.stringify(summary))
      for (const [n, turn] of turns.entries())
        if (rows[n] !== turn) statements.putTurn.run(threadId, n, JSON.stringify(turn))
      if (rows.length > turns.length) statements.dropTurns.run(threadId, turns.length)
      statements.dropPatches.run(threadId)
    })
  }
  private adoptFormerTurns(id: string): void {
    const { moveTurns, dropMovedTurns } = this.statements
    if (moveTurns.run(id).changes) dropMovedTurns.run(id)
  }
  /** Replaces the paths of moved folders in a thread's turns. */
  renameFolders(id: string, rename: (text: string) => string): void {
    this.database().transaction(() => {
      this.adoptFormerTurns(id)
      const { numberedTurns, putTurn } = this.statements
      for (const { n, body } of numberedTurns.all(id) as { n: number; body: string }[]) {
        const renamed = rename(body)
        if (renamed !== body) putTurn.run(id, n, renamed)
      }
    })
  }
  saveSummary(summary: AiThreadSummary, details: ThreadDetails): void {
    const { threadId } = summary
    this.database().transaction(() => {
      const { putDetails, putSummary } = this.statements
      // Writes the summary only if the thread has a row. A new thread gets its row and its summary when it is first saved.
      if (putDetails.run(JSON.stringify(details), threadId).changes)
        putSummary.run(threadId, JSON.stringify(summary))
    })
  }
  listSummaries(): AiThreadSummary[] {
    return (this.statements.summaries.all() as string[]).map(text => JSON.parse(text) as AiThreadSummary)
  }
  /** Returns threads without turns. A prompt that was never sent may stand in their composer. */
  listUnstarted(): AiThreadSummary[] {
    return (this.statements.unsent.all() as string[]).map(text => JSON.parse(text) as AiThreadSummary)
  }
  /** Returns threads that were working when Orvo ended, or had background tasks or sub-agents at work. */
  listInterrupted(): string[] {
    return this.statements.interrupted.all() as string[]
  }
  listOpenRuns(): string[] {
    return this.statements.openRuns.all() as string[]
  }
  /** Returns threads whose last turn was interrupted, and whose changed files aren't listed yet. */
  listUnsummarized(): string[] {
    return this.statements.unsummarized.all() as string[]
  }
  /** Returns the threads whose records contain a text, apart from their turns. Slow, because it reads all threads. */
  listContaining(text: string): string[] {
    return this.statements.containing.all(JSON.stringify(text).slice(1, -1)) as string[]
  }
  /** Returns threads without a summary. It was lost when a part of the database was damaged. */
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
