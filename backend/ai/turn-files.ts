import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, relative } from 'node:path'
import { gunzipSync, gzipSync } from 'node:zlib'
import type { FileDiff, TurnFileChanges } from '@shared/ai/session-records.ts'
import { type FileEdit, summarizeFileEdits } from '@shared/ai/turn-file-changes.ts'
import { type ToolFiles, WRITE_PREFIX } from '../agents/agent-files.ts'
import { shortenDiff } from '../agents/shorten-diff.ts'
import { resolveInside } from '../agents/resolve-inside.ts'
import type { Database } from '../storage/database.ts'

const MAX_SIZE = 10 * 1024 * 1024
const EDITS = ['edit', 'delete', 'move']
const NO_FILE = 'none'

/** A file before the agent's first edit of a turn. */
interface Snapshot {
  /** Null when there was no file. */
  before: Buffer | null
  /** What the file held after the agent's last edit. */
  after: string | null
  /** Somebody else changed the file between two edits of the agent. */
  mixed: boolean
  toolIds: string[]
}
interface Row {
  path: string
  before: Buffer | null
  after: string | null
  state: string
}

/** Null when there is no file; nothing for what can't be kept, such as folders and huge files. */
function readFile(path: string): Buffer | null | undefined {
  try {
    const found = statSync(path)
    return found.isFile() && found.size <= MAX_SIZE ? readFileSync(path) : undefined
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? null : undefined
  }
}
const digest = (bytes: Buffer | null): string =>
  bytes === null ? NO_FILE : createHash('sha256').update(bytes).digest('hex')
const sameBytes = (one: Buffer | null, other: Buffer | null) =>
  one === other || (one !== null && other !== null && one.equals(other))
/** A write through us is no call that the transcript shows. */
const isToolCall = (toolId: string) => !toolId.startsWith(WRITE_PREFIX)
const isText = (bytes: Buffer | null) => !bytes?.subarray(0, 8000).includes(0)

/** The file as it was, when the agent wrote before it told us so. Agents often name only the part that they changed. */
function beforeEdit(found: Buffer | null, diffs: readonly FileDiff[]): Buffer | null {
  let text = found?.toString('utf8') ?? null
  for (const { oldText, newText } of diffs.toReversed()) {
    if (text === null || oldText === newText) continue
    if (text === newText) text = oldText
    else if (newText.trim() && oldText !== null && !text.includes(oldText)) {
      const at = text.indexOf(newText)
      if (at >= 0 && text.indexOf(newText, at + 1) < 0)
        text = text.slice(0, at) + oldText + text.slice(at + newText.length)
    }
  }
  if (text === null) return null
  return found && text === found.toString('utf8') ? found : Buffer.from(text)
}

/** Keeps whole files from before an agent's edits, tells what a turn changed, and puts it back. */
export class TurnFiles {
  private turnId = ''
  private snapshots = new Map<string, Snapshot>()
  /** Later news of a tool call leave out what they said before. */
  private readonly calls = new Map<string, { kind: string | null; paths: string[]; diffs: FileDiff[] }>()

  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
    private readonly folder: () => string,
  ) {}

  begin(turnId: string): void {
    this.turnId = turnId
    this.snapshots = new Map()
    this.calls.clear()
  }

  note({ toolId, kind, paths, diffs, ended }: ToolFiles, isAllowed = false): void {
    const known = this.calls.get(toolId)
    const call = {
      kind: kind ?? known?.kind ?? null,
      paths: paths.length ? paths : (known?.paths ?? []),
      diffs: diffs.length ? diffs : (known?.diffs ?? []),
    }
    this.calls.set(toolId, call)
    // Some agents tell of a call with every word that they write.
    if (known && !ended && !isAllowed && known.paths.length === call.paths.length) return
    if (!call.diffs.length && !EDITS.includes(call.kind ?? '')) return
    for (const path of new Set(call.paths)) {
      const full = resolveInside(this.folder(), path)
      if (full)
        this.notePath(
          full,
          toolId,
          call.diffs.filter(diff => diff.path === path),
          ended,
        )
    }
  }
  /** The person allowed a call: what they changed while it waited is not the agent's. */
  allow(toolId: string): void {
    const call = this.calls.get(toolId)
    if (call) this.note({ toolId, ...call, ended: false }, true)
  }

  private notePath(path: string, toolId: string, diffs: FileDiff[], ended: boolean): void {
    const found = readFile(path)
    if (found === undefined) return
    const known = this.snapshots.get(path)
    const snapshot = known ?? { before: beforeEdit(found, diffs), after: null, mixed: false, toolIds: [] }
    // Without a word about the change there is no telling what the file was.
    if (!known && ended && !diffs.length) return
    if (known && !ended) {
      if (known.after === null) known.before = beforeEdit(found, diffs)
      else if (!known.toolIds.includes(toolId) && known.after !== digest(beforeEdit(found, diffs)))
        known.mixed = true
    }
    if (!snapshot.toolIds.includes(toolId)) snapshot.toolIds.push(toolId)
    if (ended) snapshot.after = digest(found)
    this.snapshots.set(path, snapshot)
    this.store(path, snapshot)
  }
  private store(path: string, { before, after, mixed, toolIds }: Snapshot): void {
    this.database()
      .sql.prepare(
        'INSERT OR REPLACE INTO ai_file (thread, turn, path, before, after, state) VALUES (?, ?, ?, ?, ?, ?)',
      )
      .run(
        this.threadId,
        this.turnId,
        path,
        before && gzipSync(before, { level: 1 }),
        after,
        JSON.stringify({ mixed, toolIds }),
      )
  }
  private load(turnId: string): Map<string, Snapshot> {
    const rows = this.database()
      .sql.prepare(
        'SELECT path, before, after, state FROM ai_file WHERE thread = ? AND turn = ? ORDER BY rowid',
      )
      .all(this.threadId, turnId) as Row[]
    return new Map(
      rows.map(({ path, before, after, state }) => {
        const { mixed, toolIds } = JSON.parse(state) as Pick<Snapshot, 'mixed' | 'toolIds'>
        return [path, { before: before && gunzipSync(before), after, mixed, toolIds }]
      }),
    )
  }

  /** What a turn that has ended changed; null when it changed nothing. */
  summarize(turnId: string): TurnFileChanges | null {
    const edits: FileEdit[] = []
    this.turnId = turnId
    for (const [path, snapshot] of this.load(turnId)) {
      const found = readFile(path)
      if (found === undefined) continue
      if (snapshot.after === null) {
        // The turn was cut before the agent said that it had finished.
        snapshot.after = digest(found)
        this.store(path, snapshot)
      }
      if (sameBytes(found, snapshot.before)) continue
      const text = (bytes: Buffer | null) =>
        isText(bytes) ? (bytes?.toString('utf8') ?? '') : '(binary file)'
      const oldText = snapshot.before && text(snapshot.before)
      edits.push({ path, oldText, newText: text(found), toolCallIds: snapshot.toolIds.filter(isToolCall) })
    }
    if (!edits.length) return null
    const changes = summarizeFileEdits(turnId, edits, Date.now())
    return { ...changes, fileList: changes.fileList.map(shortenDiff) }
  }

  /** Puts back all files of a turn or, when one of them was changed since, none. */
  revert(turnId: string): void {
    const changed: string[] = []
    const files = [...this.load(turnId)].filter(([path, { before, after, mixed }]) => {
      const found = readFile(path)
      if (found !== undefined && sameBytes(found, before)) return false
      const isOurs =
        found !== undefined && !mixed && digest(found) === after && resolveInside(this.folder(), path)
      if (!isOurs) changed.push(relative(this.folder(), path))
      return true
    })
    if (changed.length)
      throw new Error(
        `Nothing was undone: ${changed.join(', ')} ${changed.length > 1 ? 'were' : 'was'} changed since. ` +
          'Take back the later changes first, or edit the file by hand.',
      )
    for (const [path, { before }] of files) {
      if (before === null) rmSync(path, { force: true })
      else {
        mkdirSync(dirname(path), { recursive: true })
        writeFileSync(path, before)
      }
    }
  }
}
