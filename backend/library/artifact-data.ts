/*
 * Keeps the JSON documents of artifacts in SQLite, grouped into named collections, and returns
 * them singly, in pages or as an exported file. Reads and writes go through one wrapper that looks
 * up the artifact first and marks storage errors. A write applies its operations in one
 * transaction under one new sequence number, and emits one event per touched collection after
 * that. An export is built from the same paged queries that other callers use, so it never needs
 * all documents in memory.
 */
import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { move, remove } from '@system/files.ts'
import type {
  ArtifactDataChange,
  ArtifactDataCollection,
  ArtifactDataDoc,
  ArtifactDataOp,
  ArtifactDataPage,
  ArtifactDataQuery,
  ArtifactDataWriter,
  ArtifactDataWriteResult,
  ArtifactDocData,
} from '@shared/library/artifact-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { Backend } from '../service.ts'
import { explainFailure, isDamage } from '../storage/explain-failure.ts'
import type { Artifacts } from './artifacts.ts'
import { buildDataQuery, writeCursor } from './data-query.ts'

const MAX_NAME = 200
const MAX_COLLECTIONS = 500
/** How many documents a page of results may have. A list that updates itself only shows the first page, so a page may be long. */
const MAX_DOCS = 5000
const MAX_PAGE_CHARACTERS = 16_000_000
const EXPORTED_AT_ONCE = 500

interface Row {
  id: string
  data: string
  created: number
  updated: number
  writer: string
  /**
   * Sort values that a query selects beside the document. The cursor for the next page is written
   * from them.
   */
  [key: `key${number}`]: unknown
}
const toDoc = ({ created, data, id, updated, writer }: Row): ArtifactDataDoc => ({
  id,
  data: JSON.parse(data) as ArtifactDocData,
  createdAtMs: created,
  updatedAtMs: updated,
  updatedBy: JSON.parse(writer) as ArtifactDataWriter,
})

/**
 * Length is counted in UTF-16 units: 200 pass, 201 throw, and so do an empty string and a NUL
 * character.
 */
function readName(value: unknown, what: string): string {
  if (typeof value !== 'string' || !value || value.length > MAX_NAME || value.includes('\0'))
    throw new Error(`${what} needs a name of 1 to ${MAX_NAME} characters.`)
  return value
}
const readCollection = (value: unknown) => readName(value, 'A collection')
const readDocId = (value: unknown) => readName(value, 'A document')
function readData(value: unknown): ArtifactDocData {
  if (!isPlainRecord(value)) throw new Error('A document is a JSON object.')
  return value
}

export class ArtifactData {
  constructor(
    private readonly backend: Pick<Backend, 'database' | 'emit'>,
    private readonly artifacts: Artifacts,
  ) {}

  /**
   * Runs work on the database. Its errors are marked in their message, so that an artifact can tell them from its own mistakes.
   */
  private run<T>(id: string, work: (sql: Backend['database']['sql']) => T): T {
    // Stands outside the try, so an error of this lookup reaches the caller unmarked.
    this.artifacts.get(id)
    try {
      return work(this.backend.database.sql)
    } catch (error) {
      const isOfStore = String((error as { code?: unknown } | null)?.code).startsWith('SQLITE_')
      // Errors without an SQLITE_ code, such as "Not found" from an update, pass unchanged. So
      // does an error already marked by a nested run, because the new Error has no code; it is
      // never marked twice.
      if (!isOfStore || isDamage(error)) throw error
      throw new Error(`Artifact storage error: ${explainFailure(error)}`, { cause: error })
    }
  }
  /** Notes that a collection exists as soon as an artifact uses it, even while it is empty. */
  private register(id: string, collection: string): void {
    const { sql } = this.backend.database
    const isKnown = sql.prepare('SELECT 1 FROM artifact_collection WHERE artifact = ? AND name = ?')
    // A known name returns before the count, so an artifact that has reached the limit can still
    // use its collections.
    if (isKnown.get(id, collection) || sql.memory) return
    const count = sql.prepare('SELECT count(*) FROM artifact_collection WHERE artifact = ?').pluck()
    // With 499 collections one more is added; with 500 this throws.
    if ((count.get(id) as number) >= MAX_COLLECTIONS)
      throw new Error(`An artifact can have ${MAX_COLLECTIONS} collections.`)
    sql.prepare('INSERT INTO artifact_collection (artifact, name) VALUES (?, ?)').run(id, collection)
  }

  /**
   * Documents are counted by a subquery, so a registered collection without documents is listed
   * with 0.
   */
  collections(id: string): ArtifactDataCollection[] {
    return this.run(
      id,
      sql =>
        sql
          .prepare(
            `SELECT name, (SELECT count(*) FROM artifact_doc doc
               WHERE doc.artifact = one.artifact AND doc.collection = one.name) AS count
             FROM artifact_collection one WHERE artifact = ? ORDER BY name`,
          )
          .all(id) as ArtifactDataCollection[],
    )
  }
  /**
   * Reading leaves the list of collections alone unless register is true.
   */
  get(id: string, collection: string, docId: string, register = false): ArtifactDataDoc | null {
    return this.run(id, sql => {
      if (register) this.register(id, readCollection(collection))
      const row = sql
        .prepare('SELECT * FROM artifact_doc WHERE artifact = ? AND collection = ? AND id = ?')
        .get(id, readCollection(collection), readDocId(docId)) as Row | undefined
      return row ? toDoc(row) : null
    })
  }
  query(id: string, collection: string, query: ArtifactDataQuery = {}, register = false): ArtifactDataPage {
    return this.run(id, sql => {
      // The query is built before registering, so a name or query that is refused here leaves no
      // collection behind.
      const { keys, sql: text, values } = buildDataQuery(id, readCollection(collection), query)
      if (register) this.register(id, collection)
      // A limit of 0 becomes 1 and 2.9 becomes 2. A missing, NaN or infinite limit becomes 5000.
      const limit = Number.isFinite(query.limit)
        ? Math.min(MAX_DOCS, Math.max(1, Math.trunc(query.limit!)))
        : MAX_DOCS
      const docs: ArtifactDataDoc[] = []
      let characters = 0
      let last: Row | undefined
      for (const row of sql.prepare(text).iterate(...values) as IterableIterator<Row>) {
        characters += row.data.length
        // Reached with one row too many: at a limit of 50, the 51st row proves that there is more
        // and is left out, while exactly 50 rows end with next null. Requiring last lets a first
        // document through that alone exceeds the character limit; otherwise the page would be
        // empty and have no row for a cursor.
        if (last && (docs.length === limit || characters > MAX_PAGE_CHARACTERS))
          return { docs, next: writeCursor(keys.map(key => last![key as `key${number}`])) }
        docs.push(toDoc(row))
        last = row
      }
      return { docs, next: null }
    })
  }

  write(id: string, ops: readonly ArtifactDataOp[], writer: ArtifactDataWriter): ArtifactDataWriteResult {
    const changes = new Map<string, ArtifactDataChange>()
    const docs: ArtifactDataDoc[] = []
    const now = Date.now()
    const seq = this.run(id, sql =>
      this.backend.database.transaction(() => {
        // Runs once per call, so all operations share one number, and even an empty list raises
        // it.
        const next = sql
          .prepare('UPDATE artifact SET seq = seq + 1 WHERE id = ? RETURNING seq')
          .pluck()
          .get(id) as number
        for (const op of ops) {
          const collection = readCollection(op.collection)
          const change = changes.get(collection) ?? {
            id,
            collection,
            cleared: false,
            changes: [],
            seq: next,
            writer,
          }
          changes.set(collection, change)
          const doc = this.apply(id, op, writer, now)
          // Whatever the batch did earlier to this collection no longer matters to listeners. Set
          // a, clear, set b is reported as cleared with only b in changes.
          if (op.op === 'clear' || op.op === 'drop') Object.assign(change, { cleared: true, changes: [] })
          else change.changes.push({ docId: doc?.id ?? op.id!, doc })
          if (doc) docs.push(doc)
        }
        return next
      }),
    )
    // Emitted after the transaction has returned, so listeners don't hear of a batch that failed.
    for (const change of changes.values()) this.backend.emit('library:artifact-data-changed', change)
    return { seq, docs }
  }
  /**
   * Relies on write for the transaction and for checking the collection's name; ids and data are
   * checked here.
   */
  private apply(
    id: string,
    op: ArtifactDataOp,
    writer: ArtifactDataWriter,
    now: number,
  ): ArtifactDataDoc | null {
    const { sql } = this.backend.database
    const { collection } = op
    // Replacing a document keeps its created time, because the conflict branch doesn't set it.
    // RETURNING passes that stored time on to the result.
    const put = (docId: string, data: ArtifactDocData): ArtifactDataDoc => {
      this.register(id, collection)
      const stored = sql
        .prepare(
          `INSERT INTO artifact_doc (artifact, collection, id, data, created, updated, writer)
           VALUES (@id, @collection, @docId, @data, @now, @now, @writer)
           ON CONFLICT (artifact, collection, id)
           DO UPDATE SET data = excluded.data, updated = excluded.updated, writer = excluded.writer RETURNING *`,
        )
        .get({
          id,
          collection,
          docId,
          data: JSON.stringify(data),
          now,
          writer: JSON.stringify(writer),
        }) as Row
      return toDoc(stored)
    }
    switch (op.op) {
      case 'set':
        // Only a missing id gets a random one; an empty string is refused.
        return put(op.id === undefined ? randomUUID() : readDocId(op.id), readData(op.data))
      case 'update': {
        const known = this.get(id, collection, readDocId(op.id))
        if (!known) throw new Error(`Not found: ${collection} has no document "${op.id}".`)
        // Merges the top level only: { a: 1, b: { c: 1 } } patched with { b: { d: 2 } } becomes {
        // a: 1, b: { d: 2 } }.
        return put(op.id, { ...known.data, ...readData(op.patch) })
      }
      case 'delete':
        // Deleting an unknown id is no error and is still reported as a change.
        sql
          .prepare('DELETE FROM artifact_doc WHERE artifact = ? AND collection = ? AND id = ?')
          .run(id, collection, readDocId(op.id))
        return null
      case 'clear':
      case 'drop':
        sql.prepare('DELETE FROM artifact_doc WHERE artifact = ? AND collection = ?').run(id, collection)
        // After a clear, the empty collection stays listed; a drop removes its name too.
        if (op.op === 'drop')
          sql.prepare('DELETE FROM artifact_collection WHERE artifact = ? AND name = ?').run(id, collection)
        return null
      default:
        // Throwing inside the transaction also undoes the operations before this one.
        throw new Error('An operation is "set", "update", "delete", "clear" or "drop".')
    }
  }

  async export(id: string, path: string): Promise<void> {
    const { title } = this.artifacts.get(id)
    // The target path isn't touched until the content is complete. The random part keeps
    // simultaneous exports to one path apart.
    const unfinished = `${path}.${randomUUID()}.part`
    // A generator function has its own this, so the instance is passed in as data.
    const pieces = (function* (data: ArtifactData) {
      yield `{\n  "title": ${JSON.stringify(title)},\n  "exportedAt": "${new Date().toISOString()}",\n  "collections": {`
      for (const [index, { name }] of data.collections(id).entries()) {
        yield `${index ? ',' : ''}\n    ${JSON.stringify(name)}: [`
        let after: string | undefined
        do {
          // 1200 documents are read as 500, 500 and 200, unless the character limit ends a page
          // sooner.
          const { docs, next } = data.query(id, name, { limit: EXPORTED_AT_ONCE, after })
          const lines = docs.map(doc => `\n      ${JSON.stringify(doc)}`).join()
          // join sets the commas within a page; this one separates a page from the page before it.
          yield after && lines ? `,${lines}` : lines
          after = next ?? undefined
        } while (after)
        yield '\n    ]'
      }
      yield '\n  }\n}\n'
    })(this)
    try {
      // Takes the pieces one by one, so the next page is queried only when it is to be written.
      await writeFile(unfinished, pieces, { flag: 'wx' })
      await move(unfinished, path)
    } catch (error) {
      await remove(unfinished)
      throw error
    }
  }
}
