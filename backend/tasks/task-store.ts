import { randomUUID } from 'node:crypto'
import type {
  Task,
  TaskSliceProposal,
  TaskReviewRecord,
  TaskTimelineEntry,
} from '@shared/contract/task-records.ts'
import type { Database } from '../storage/database.ts'
import type { Migration } from '../storage/migration.ts'

/**
 * Tables for tasks, comments, reviews and proposals. What the person deletes together belongs to one batch. Its rows stay, with
 * the batch's id, until they can no longer be restored.
 */
export const taskTables: Migration[] = [
  {
    name: 'tasks',
    sql: `
      CREATE TABLE task (id TEXT PRIMARY KEY, project TEXT NOT NULL, number INTEGER NOT NULL, body TEXT NOT NULL,
        batch TEXT) WITHOUT ROWID;
      CREATE INDEX task_of_project ON task (project);
      CREATE TABLE task_number (project TEXT PRIMARY KEY, last INTEGER NOT NULL) WITHOUT ROWID;
      CREATE TABLE task_part (n INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, kind TEXT NOT NULL, task TEXT NOT NULL,
        body TEXT NOT NULL, batch TEXT);
      CREATE INDEX part_of_task ON task_part (task, kind);
      CREATE TABLE task_batch (id TEXT PRIMARY KEY, deleted_at INTEGER NOT NULL, body TEXT NOT NULL) WITHOUT ROWID;`,
  },
]

export interface TaskParts {
  entry: TaskTimelineEntry & { taskId: string }
  review: TaskReviewRecord
  proposal: TaskSliceProposal
}
type PartKind = keyof TaskParts
export interface DeletedBatch {
  taskIds: string[]
  entryIds: string[]
  /** Sub-tasks that were kept although their parent was deleted. */
  orphans: { id: string; parentId: string }[]
}

/** Prepares the SQL statements. They belong to one connection to the database, and a repair replaces that connection. */
function prepare({ sql }: Database) {
  return {
    sql,
    tasks: sql.prepare('SELECT body FROM task WHERE project = ? AND batch IS NULL').pluck(),
    projectOf: sql.prepare('SELECT project FROM task WHERE id = ? AND batch IS NULL').pluck(),
    projects: sql.prepare('SELECT project FROM task_number').pluck(),
    completing: sql
      .prepare(
        `SELECT id FROM task WHERE batch IS NULL AND body ->> '$.workflow.completion.state' = 'completing'`,
      )
      .pluck(),
    put: sql.prepare('INSERT OR REPLACE INTO task (id, project, number, body) VALUES (?, ?, ?, ?)'),
    markTask: sql.prepare('UPDATE task SET batch = ? WHERE id = ?'),
    projectOfBatch: sql.prepare('SELECT project FROM task WHERE batch = ? LIMIT 1').pluck(),
    deletedTasks: sql.prepare('SELECT body FROM task WHERE batch = ? ORDER BY number').pluck(),
    nextNumber: sql
      .prepare(
        `INSERT INTO task_number (project, last) VALUES (?, 1)
         ON CONFLICT (project) DO UPDATE SET last = last + 1 RETURNING last`,
      )
      .pluck(),
    parts: sql
      .prepare('SELECT body FROM task_part WHERE task = ? AND kind = ? AND batch IS NULL ORDER BY n')
      .pluck(),
    part: sql.prepare('SELECT task, body, batch FROM task_part WHERE id = ? AND kind = ?'),
    putPart: sql.prepare(
      `INSERT INTO task_part (id, kind, task, body) VALUES (?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET body = excluded.body`,
    ),
    markPart: sql.prepare('UPDATE task_part SET batch = ? WHERE id = ?'),
    putBatch: sql.prepare('INSERT INTO task_batch (id, deleted_at, body) VALUES (?, ?, ?)'),
    batch: sql.prepare('SELECT body FROM task_batch WHERE id = ?').pluck(),
    oldBatches: sql.prepare('SELECT id FROM task_batch WHERE deleted_at < ?').pluck(),
    dropBatch: sql.prepare('DELETE FROM task_batch WHERE id = ?'),
    dropParts: sql.prepare(
      'DELETE FROM task_part WHERE batch = ? OR task IN (SELECT id FROM task WHERE batch = ?)',
    ),
    dropTasks: sql.prepare('DELETE FROM task WHERE batch = ?'),
  }
}

/** Reads and writes the tables. What follows from other tasks is added by `TaskRecords`. */
export class TaskStore {
  private prepared: ReturnType<typeof prepare> | undefined

  constructor(private readonly database: () => Database) {}

  /** The connection to the database. It is another after a repair, and then all records have to be read again. */
  get connection(): object {
    return this.statements.sql
  }
  private get statements(): ReturnType<typeof prepare> {
    const database = this.database()
    if (this.prepared?.sql !== database.sql) this.prepared = prepare(database)
    return this.prepared!
  }
  transaction<T>(work: () => T): T {
    return this.database().transaction(work)
  }

  listTasks(projectId: string): Task[] {
    return (this.statements.tasks.all(projectId) as string[]).map(body => JSON.parse(body) as Task)
  }
  projectOf(taskId: string): string | undefined {
    return this.statements.projectOf.get(taskId) as string | undefined
  }
  listCompleting(): string[] {
    return this.statements.completing.all() as string[]
  }
  listProjects(): string[] {
    return this.statements.projects.all() as string[]
  }
  /** Returns the number for a new task. That of a deleted task is never used again. */
  takeNumber(projectId: string): number {
    return this.statements.nextNumber.get(projectId) as number
  }
  putTask(task: Task): void {
    this.statements.put.run(task.id, task.projectId, task.number, JSON.stringify(task))
  }

  listParts<K extends PartKind>(kind: K, taskId: string): TaskParts[K][] {
    return (this.statements.parts.all(taskId, kind) as string[]).map(body => JSON.parse(body) as TaskParts[K])
  }
  findPart<K extends PartKind>(
    kind: K,
    id: string,
  ): { taskId: string; part: TaskParts[K]; isDeleted: boolean } | null {
    const row = this.statements.part.get(id, kind) as
      | { task: string; body: string; batch: string | null }
      | undefined
    if (!row) return null
    return { taskId: row.task, part: JSON.parse(row.body) as TaskParts[K], isDeleted: row.batch !== null }
  }
  putPart<K extends PartKind>(kind: K, taskId: string, part: TaskParts[K]): void {
    this.statements.putPart.run(part.id, kind, taskId, JSON.stringify(part))
  }

  /** Hides what was deleted together, until it is restored or removed for good. */
  deleteBatch(deleted: DeletedBatch): string {
    const id = randomUUID()
    for (const taskId of deleted.taskIds) this.statements.markTask.run(id, taskId)
    for (const entryId of deleted.entryIds) this.statements.markPart.run(id, entryId)
    this.statements.putBatch.run(id, Date.now(), JSON.stringify(deleted))
    return id
  }
  projectOfBatch(batchId: string): string | undefined {
    return this.statements.projectOfBatch.get(batchId) as string | undefined
  }
  /** Restores what was deleted together. Null if it was removed for good or restored already. */
  restoreBatch(id: string): { deleted: DeletedBatch; tasks: Task[] } | null {
    const body = this.statements.batch.get(id) as string | undefined
    if (!body) return null
    const deleted = JSON.parse(body) as DeletedBatch
    const tasks = (this.statements.deletedTasks.all(id) as string[]).map(text => JSON.parse(text) as Task)
    for (const taskId of deleted.taskIds) this.statements.markTask.run(null, taskId)
    for (const entryId of deleted.entryIds) this.statements.markPart.run(null, entryId)
    this.statements.dropBatch.run(id)
    return { deleted, tasks }
  }
  /** Returns the id of the batch in which a comment was deleted. */
  batchOfEntry(entryId: string): string | null {
    const row = this.statements.part.get(entryId, 'entry') as { batch: string | null } | undefined
    return row?.batch ?? null
  }
  purge(batchId: string): void {
    this.transaction(() => {
      this.statements.dropParts.run(batchId, batchId)
      this.statements.dropTasks.run(batchId)
      this.statements.dropBatch.run(batchId)
    })
  }
  purgeBefore(time: number): void {
    for (const id of this.statements.oldBatches.all(time) as string[]) this.purge(id)
  }
}
