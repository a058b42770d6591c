import { promisify } from 'node:util'
import { gunzip, gzipSync } from 'node:zlib'
import type { Database } from '../../storage/database.ts'
import { type FileState, NO_FILE } from './file-state.ts'

const unpack = promisify(gunzip)

/** State of a file before a turn. Its content is loaded separately. */
export interface KeptFile {
  path: string
  /** Digest of the file at the end of the turn. Null while the turn runs. */
  after: string | null
  /** Digest of the old content. */
  was: string
  /** True if the old content isn't kept, for example because it is too large. */
  lost?: boolean
  /** True if the agent's reports don't explain the whole change. An undo then asks the person before it restores the file. */
  unclear?: boolean
  /**
   * True if the file was copied only when the agent named it in a tool call. Some agents report a call after they have written, so
   * the copy may contain the edit already.
   */
  isLate?: boolean
  mode?: number
  /** The uppermost folder that was created for the file. It is removed when the file is. */
  madeFolder?: string
  /** The agent's calls that have edited the file. */
  toolIds: string[]
}
interface Row {
  path: string
  after: string | null
  state: string
}
/** Fields that earlier versions have stored. `mixed` and `isOlder` mean the same as `lost`, and `isYoung` the same as `unclear`. */
type OldMarks = { [mark in 'isOlder' | 'mixed' | 'isYoung']?: boolean }

function toKeptFile({ after, path, state }: Row): KeptFile {
  const { isOlder, isYoung, mixed, ...rest } = JSON.parse(state) as Omit<KeptFile, 'after' | 'path'> &
    OldMarks
  const lost = rest.lost || mixed || (isOlder && after !== NO_FILE) || rest.was === undefined
  return { path, after, ...rest, was: rest.was ?? '', lost, unclear: rest.unclear || isYoung }
}

/** Copies of files from before a thread's turns, stored with the thread. */
export class KeptFiles {
  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
  ) {}

  /** Stores a copy of a file. */
  add(turnId: string, path: string, found: FileState, more: Partial<KeptFile> = {}): void {
    const { bytes, digest: was, isLarge: lost, mode } = found
    const { after = null, ...state } = { toolIds: [], ...more, was, lost, mode }
    this.database()
      .sql.prepare(
        'INSERT OR REPLACE INTO ai_file (thread, turn, path, before, after, state) VALUES (?, ?, ?, ?, ?, ?)',
      )
      .run(this.threadId, turnId, path, bytes && gzipSync(bytes, { level: 1 }), after, JSON.stringify(state))
  }
  change(turnId: string, { after, path, ...state }: KeptFile): void {
    this.database()
      .sql.prepare('UPDATE ai_file SET after = ?, state = ? WHERE thread = ? AND turn = ? AND path = ?')
      .run(after, JSON.stringify(state), this.threadId, turnId, path)
  }
  /** Removes a file, or all files of a turn. */
  remove(turnId: string, path: string | null = null): void {
    this.database()
      .sql.prepare('DELETE FROM ai_file WHERE thread = ? AND turn = ? AND path = ifnull(?, path)')
      .run(this.threadId, turnId, path)
  }
  list(turnId: string): KeptFile[] {
    const rows = this.database()
      .sql.prepare('SELECT path, after, state FROM ai_file WHERE thread = ? AND turn = ? ORDER BY rowid')
      .all(this.threadId, turnId)
    return (rows as Row[]).map(toKeptFile)
  }
  find(turnId: string, path: string): KeptFile | undefined {
    const row = this.database()
      .sql.prepare('SELECT path, after, state FROM ai_file WHERE thread = ? AND turn = ? AND path = ?')
      .get(this.threadId, turnId, path)
    return row ? toKeptFile(row as Row) : undefined
  }
  async load(turnId: string, path: string): Promise<Buffer | null> {
    const before = this.database()
      .sql.prepare('SELECT before FROM ai_file WHERE thread = ? AND turn = ? AND path = ?')
      .pluck()
      .get(this.threadId, turnId, path) as Buffer | null | undefined
    return before ? await unpack(before) : null
  }
}
