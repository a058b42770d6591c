import { dirname, relative, resolve } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, gzipSync } from 'node:zlib'
import type { Database } from '../../storage/database.ts'
import { type FileState, NO_FILE, withRight } from './file-state.ts'

const unpack = promisify(gunzip)

/** Change of a file in a turn. The old content is loaded separately. */
export interface KeptFile {
  turnId: string
  path: string
  /** Digest of the old content. Null as long as it isn't certain what that was. */
  was: string | null
  /** Digest of the file at the end of the turn. Null while the turn runs. */
  after: string | null
  /** True if the file can be restored. The content of large files isn't kept. */
  isKept: boolean
  /** True if the agent's reports don't explain the whole change. An undo then asks the person before it restores the file. */
  unclear?: boolean
  /** New path of a file that the turn has renamed. */
  movedTo?: string
  mode?: number
  /** The uppermost folder that was created for the file. It is removed when the file is. */
  madeFolder?: string
  /** The agent's calls that have edited the file. */
  toolIds: string[]
  /** Entry of git's index: mode and id of what was staged of the file. */
  staged?: string
}
interface Row extends Pick<KeptFile, 'turnId' | 'path' | 'after'> {
  hasCopy: 0 | 1
  state: string
}
/**
 * Fields that earlier versions have stored. `isYoung` means `unclear`, and the others that the copy isn't the old content. With
 * `isLate`, that is only uncertain until the turn's end.
 */
type OldMarks = { [mark in 'isLate' | 'isOlder' | 'mixed' | 'lost' | 'isYoung']?: boolean }

function toKeptFile({ hasCopy, state, ...row }: Row): KeptFile {
  const { after, path } = row
  const marks = JSON.parse(state) as KeptFile & OldMarks
  const { isLate, isOlder, isYoung, lost, mixed, movedTo, ...rest } = marks
  const isUnknown = lost || mixed || (isOlder && after !== NO_FILE) || (isLate && after === null)
  const was = isUnknown ? null : (rest.was ?? null)
  const isKept = was === NO_FILE || (was !== null && hasCopy === 1)
  // Earlier versions have stored digests without the right to run.
  const isEarlier = was !== null && withRight(was, rest.mode) !== was
  const complete = (digest: string | null) => (digest && isEarlier ? withRight(digest, rest.mode) : digest)
  return {
    ...rest,
    ...(movedTo && { movedTo: resolve(dirname(path), movedTo) }),
    ...row,
    was: complete(was),
    after: complete(after),
    isKept,
    unclear: rest.unclear || isYoung,
  }
}
/** Paths are stored relative to each other, so that they stay right if the project's folder is moved. */
function toState({ after, isKept, movedTo, path, turnId, ...state }: KeptFile): string {
  return JSON.stringify({ ...state, ...(movedTo && { movedTo: relative(dirname(path), movedTo) }) })
}

/**
 * Total size of all copies, of all threads. If there are more, the oldest ones are removed. A program that saves a large file again
 * and again would fill the disk otherwise.
 */
const MAX_COPIES = 500 * 1024 * 1024

const COLUMNS = 'turn AS turnId, path, after, before IS NOT NULL AS hasCopy, state'

/** Copies of files from before a thread's turns, stored with the thread. */
export class KeptFiles {
  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
  ) {}
  private read(condition: string, ...values: (string | number)[]): KeptFile[] {
    const rows = this.database()
      .sql.prepare(`SELECT ${COLUMNS} FROM ai_file WHERE thread = ? AND ${condition} ORDER BY rowid`)
      .all(this.threadId, ...values)
    return (rows as Row[]).map(toKeptFile)
  }

  /** Stores a copy of a file. A change that was recorded before keeps its place in the order. */
  add(turnId: string, path: string, { bytes, digest, mode }: FileState, more: Partial<KeptFile> = {}): void {
    const given = { after: null, was: digest, toolIds: [], isKept: true, ...more }
    const file = { ...given, turnId, path, mode }
    this.database()
      .sql.prepare(
        `INSERT INTO ai_file (thread, turn, path, before, after, state) VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET before = excluded.before, after = excluded.after, state = excluded.state`,
      )
      .run(this.threadId, turnId, path, bytes && gzipSync(bytes, { level: 1 }), file.after, toState(file))
  }
  change(file: KeptFile): void {
    this.database()
      .sql.prepare('UPDATE ai_file SET after = ?, state = ? WHERE thread = ? AND turn = ? AND path = ?')
      .run(file.after, toState(file), this.threadId, file.turnId, file.path)
  }
  /** Removes a file, or all files of a turn. */
  remove(turnId: string, path: string | null = null): void {
    this.database()
      .sql.prepare('DELETE FROM ai_file WHERE thread = ? AND turn = ? AND path = ifnull(?, path)')
      .run(this.threadId, turnId, path)
  }
  removeOldest(maxBytes = MAX_COPIES): void {
    this.database()
      .sql.prepare(
        `UPDATE ai_file SET before = NULL WHERE before IS NOT NULL AND rowid IN (
           SELECT place FROM (
             SELECT rowid AS place, sum(length(before)) OVER (ORDER BY rowid DESC) AS total FROM ai_file
           ) WHERE total > ?)`,
      )
      .run(maxBytes)
  }

  list(turnId: string): KeptFile[] {
    return this.read('turn = ?', turnId)
  }
  find(turnId: string, path: string): KeptFile | undefined {
    return this.read('turn = ? AND path = ?', turnId, path)[0]
  }
  /** Lists all changes that the thread's turns have made at a path, the earliest first. */
  listTurnsAt(path: string): KeptFile[] {
    return this.read("path = ? AND turn NOT GLOB 'undone:*'", path)
  }
  async load({ path, turnId }: Pick<KeptFile, 'turnId' | 'path'>): Promise<Buffer | null> {
    const before = this.database()
      .sql.prepare('SELECT before FROM ai_file WHERE thread = ? AND turn = ? AND path = ?')
      .pluck()
      .get(this.threadId, turnId, path) as Buffer | null | undefined
    return before ? await unpack(before) : null
  }
}
