import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { dirname, relative, resolve } from 'node:path'
import { setImmediate as breathe, setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gunzip, gzipSync } from 'node:zlib'
import type { ChangedFile, FileDiff, TurnFileChanges } from '@shared/ai/session-records.ts'
import { sumFileChanges } from '@shared/ai/turn-file-changes.ts'
import { type ToolFiles, WRITE_PREFIX } from '../../agents/agent-files.ts'
import { resolveInside } from '../../agents/resolve-inside.ts'
import type { Database } from '../../storage/database.ts'
import { beforeEdit } from './before-edit.ts'
import { CommittedFiles } from './committed-files.ts'
import { changedTexts, describeChange } from './describe-change.ts'
import { type FileState, NO_FILE, readFileState, readStamp, wordsOf } from './file-state.ts'
import { mergeChanges } from './merge-changes.ts'
import { noteStagedFiles } from './staged-files.ts'
import { changedSince, type OldFile, putBackFiles, settleUndo, type UndoStep } from './put-back-files.ts'

const EDITS = ['edit', 'delete', 'move']
/** Calls that change no files. Any other call may change files without naming them, as a formatter does. */
const QUIET = ['read', 'search', 'think', 'fetch', 'switch_mode']
/** Limit for the texts of all changed files together, as they are sent with the thread's view. */
const MAX_TEXTS = 1_000_000
const MAX_TEXT = 16_000
/** Longer texts aren't shown in a conversation. */
const MAX_WHOLE_TEXTS = 500_000

/** A file that was written this recently may already contain the edit that is only reported now. */
const JUST_NOW_MS = 1000
/** Time for the last write of a stopped agent to finish. */
const LAST_WRITE_MS = 200

const unpack = promisify(gunzip)

/** Stored data of a file that the agent edits in a turn. */
interface Snapshot {
  /** The digest before the first edit; missing when it can't be told. */
  was?: string
  /** No copy from before the edit exists: the file is too large, or the edit was reported too late. */
  lost?: boolean
  /** The copy is git's, from before the turn. Anything that the person saved later is only in the file. */
  isOlder?: boolean
  mode?: number
  /** The uppermost folder that the agent created for the file. */
  madeFolder?: string
  /** Somebody else changed the file between two of the agent's edits. */
  mixed: boolean
  toolIds: string[]
}
interface Tracked extends Snapshot {
  /** The digest after the agent's last edit. */
  after: string | null
  stamp: string
  /** The hash of the file's words after that edit. */
  words?: string
  /** The file as it was when the agent named it, if it may have contained part of the edit already. */
  unclear?: FileState
  /** The digest that a later call should have found. The file counts as mixed unless that call's diff explains the difference. */
  expected?: string
}
interface Row extends Snapshot {
  path: string
  after: string | null
  /** The content to restore, merged with later changes by others. */
  merged?: Buffer
}
interface Call extends Pick<ToolFiles, 'kind' | 'paths' | 'diffs'> {
  /** The call waits for the person's permission. */
  waits: boolean
  /** The call was allowed before and asks again, so it may have written already. */
  wasAllowed: boolean
}
interface FileNews {
  toolId: string
  diffs: FileDiff[]
  ended: boolean
  failed: boolean
  /** The call was allowed just now, and so has written nothing before. */
  isAllowed: boolean
  made: boolean
}

const digest = (bytes: Buffer | null): string =>
  bytes === null ? NO_FILE : createHash('sha256').update(bytes).digest('hex')
/** Writes through the app's own file access aren't tool calls in the transcript. */
const isToolCall = (toolId: string) => !toolId.startsWith(WRITE_PREFIX)
const isEdit = ({ kind, diffs }: Call): boolean => diffs.length > 0 || EDITS.includes(kind ?? '')

const isJustChanged = ({ changedMs = Date.now() }: FileState) => Date.now() - changedMs < JUST_NOW_MS

/** Whether `part` was read while `whole` was being written: a beginning, maybe followed by zeros up to the old length. */
function isBeginningOf(part: Buffer | null, whole: Buffer | null): boolean {
  if (!part || !whole) return false
  let end = part.length
  while (part[end - 1] === 0) end--
  return part.subarray(0, end).equals(whole.subarray(0, end))
}

function missingFolder(path: string): string | undefined {
  let missing: string | undefined
  for (let folder = dirname(path); !existsSync(folder); folder = dirname(folder)) missing = folder
  return missing
}

/** Files that an undo replaced are stored under this id, for the redo. */
const undoneId = (turnId: string) => `undone:${turnId}`

const UNDO = 'undo'
/** Settles undos that a crash interrupted. */
export async function settleUndos({ documents }: Database): Promise<void> {
  for (const { id, steps } of documents.list<{ id: string; steps: UndoStep[] }>(UNDO)) {
    await settleUndo(steps).catch(error =>
      console.error('[ai] an undo that was cut could not be settled:', error),
    )
    documents.delete(UNDO, id)
  }
}

/** Keeps copies of files from before an agent's edits, lists the changes of a turn, and undoes them. */
export class TurnFiles {
  private turnId = ''
  private tracked = new Map<string, Tracked>()
  /** Known data of each call: later events leave out what earlier ones contained. */
  private readonly calls = new Map<string, Call>()
  private committed: CommittedFiles | undefined
  private lookups: Promise<void>[] = []

  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
    private readonly folder: () => string,
  ) {}

  /** Resolves when git has listed the changed files. The turn doesn't wait for that. */
  begin(turnId: string): Promise<void> {
    this.turnId = turnId
    this.tracked = new Map()
    this.calls.clear()
    this.lookups = []
    this.committed = new CommittedFiles(this.folder())
    return this.committed.look()
  }

  note(news: ToolFiles, isAllowed = false): void {
    const { toolId, kind, paths, diffs, ended, failed, made = false, waits: asks } = news
    const known = this.calls.get(toolId)
    const call = {
      kind: kind ?? known?.kind ?? null,
      paths: paths.length ? [...new Set(paths)] : (known?.paths ?? []),
      diffs: diffs.length ? diffs : (known?.diffs ?? []),
      waits: !isAllowed && !ended && (asks || known?.waits === true),
      wasAllowed: isAllowed || known?.wasAllowed === true,
    }
    this.calls.set(toolId, ended ? { ...call, diffs: [] } : call)
    if (!isEdit(call)) {
      if (!QUIET.includes(call.kind ?? '') && (!known || ended || isAllowed)) this.noteCommand(ended)
      return
    }
    for (const path of call.paths) {
      // Some agents send an event with every word of a call.
      const isNews = ended || asks || isAllowed || !known?.paths.includes(path)
      const full = isNews && resolveInside(this.folder(), path)
      const ofPath = call.diffs.filter(diff => diff.path === path)
      // A refused call has written nothing, whatever the agent reports.
      const isIdle = failed === true || (ended && known?.waits === true)
      if (full && call.waits) this.forget(full, toolId, call.wasAllowed)
      else if (full) this.noteFile(full, { toolId, diffs: ofPath, ended, failed: isIdle, isAllowed, made })
    }
  }
  /** The person allowed a call. Their changes from before that moment don't count as the agent's. */
  allow(toolId: string): void {
    const call = this.calls.get(toolId)
    if (call) this.note({ toolId, ...call, ended: false, waits: false }, true)
  }
  /** Drops a file from a call that waits for permission: the call hasn't written anything yet, and may never do so. */
  private forget(path: string, toolId: string, wasAllowed: boolean): void {
    const file = this.tracked.get(path)
    if (!file?.toolIds.includes(toolId)) return
    const found = wasAllowed && readFileState(path)
    if (found) Object.assign(file, { after: found.digest, stamp: found.stamp, words: wordsOf(found) })
    if (file.toolIds.length > 1 || file.after !== null) {
      file.toolIds = file.toolIds.filter(id => id !== toolId)
      return this.save(path, file)
    }
    this.tracked.delete(path)
    this.database()
      .sql.prepare('DELETE FROM ai_file WHERE thread = ? AND turn = ? AND path = ?')
      .run(this.threadId, this.turnId, path)
  }

  private noteFile(path: string, news: FileNews): void {
    const { diffs, ended, failed, isAllowed, made: isMade, toolId } = news
    const found = readFileState(path)
    if (!found) return
    const known = this.tracked.get(path)
    const isNew = !known?.toolIds.includes(toolId)
    // The call was refused or failed.
    if (isNew && ended && failed) return
    // Without a diff, only git may know the old content.
    if (!known && ended && !diffs.length && !isJustChanged(found)) return
    if (!known) this.track(path, found, news)
    else if (isNew && (isAllowed || known.after !== null)) {
      // Subtract the edits of running calls, which may be written already. A call that was allowed just now has written nothing.
      const made = [...this.openDiffs(path, known), ...(isAllowed ? [] : diffs)]
      const before = found.isLarge ? undefined : beforeEdit(found.bytes, made)
      const now = before === undefined ? found.digest : digest(before)
      const expected = known.after ?? known.was
      if (now !== expected) {
        if (!known.mixed && !isAllowed && !ended && !diffs.length && isJustChanged(found))
          known.expected = expected
        known.mixed = true
      }
    }
    const file = this.tracked.get(path)!
    if (!file.toolIds.includes(toolId)) file.toolIds.push(toolId)
    if (ended) {
      Object.assign(file, { after: found.digest, stamp: found.stamp, words: wordsOf(found) })
      const { expected, unclear } = file
      const before =
        (unclear ?? expected) !== undefined && !found.isLarge ? beforeEdit(found.bytes, diffs) : undefined
      if (before !== undefined && digest(before) === expected) file.mixed = false
      if (unclear && !failed) {
        // If the agent had written only after naming the file, its content would differ by now.
        const isDone = unclear.digest === found.digest
        if (before !== undefined && digest(before) !== found.digest) this.keep(path, file, before)
        else if (isDone || isBeginningOf(unclear.bytes, found.bytes)) {
          if (!isDone) file.lost = true
          this.lookups.push(this.lookUp(path, file, found.digest, isMade))
        }
      }
      delete file.unclear
      delete file.expected
    }
    this.save(path, file)
  }
  private openDiffs(path: string, { toolIds }: Tracked): FileDiff[] {
    const diffs = toolIds.flatMap(id => this.calls.get(id)?.diffs ?? [])
    return diffs.filter(diff => resolve(this.folder(), diff.path) === path)
  }
  /** Stores the file's content from before an edit. */
  private track(path: string, found: FileState, { diffs, ended, isAllowed, toolId }: FileNews): void {
    const known = found.isLarge ? undefined : beforeEdit(found.bytes, diffs)
    // An edit that isn't in the file hasn't been written yet, unless the agent reports its end.
    const before = known === undefined && !ended ? found.bytes : known
    const lost = found.isLarge || before === undefined
    const madeFolder = found.digest === NO_FILE ? missingFolder(path) : undefined
    // The file can't be empty if the edit replaces text in it, so it is being written right now.
    const isHalfWritten = !found.isLarge && !found.bytes?.length && diffs.some(({ oldText }) => oldText)
    const isNamedLate = (!diffs.length || known === undefined) && isJustChanged(found)
    const file: Tracked = {
      ...(!(lost && ended) && { was: lost ? found.digest : digest(before) }),
      ...(lost && { lost }),
      ...(found.mode !== undefined && { mode: found.mode }),
      ...(madeFolder && { madeFolder }),
      mixed: false,
      toolIds: [toolId],
      after: null,
      stamp: found.stamp,
      ...((isHalfWritten || isNamedLate) && !isAllowed && { unclear: found }),
    }
    this.tracked.set(path, file)
    this.insert(this.turnId, path, before ?? null)
  }
  private insert(
    turnId: string,
    path: string,
    before: Buffer | null,
    { after, state }: { after: string | null; state: object } = { after: null, state: {} },
  ): void {
    this.database()
      .sql.prepare(
        'INSERT OR REPLACE INTO ai_file (thread, turn, path, before, after, state) VALUES (?, ?, ?, ?, ?, ?)',
      )
      .run(
        this.threadId,
        turnId,
        path,
        before && gzipSync(before, { level: 1 }),
        after,
        JSON.stringify(state),
      )
  }
  /** Takes the old content from git, because the agent may have written before the file was read. */
  private async lookUp(path: string, file: Tracked, seen: string, isMade: boolean): Promise<void> {
    const { committed, tracked, turnId } = this
    const before = await committed!.read(path).catch(() => undefined)
    if (before === undefined || digest(before) === seen || tracked.get(path) !== file) return
    // The file was new to both git and the agent, so it can't contain text by the person.
    file.isOlder = before !== null || !isMade
    this.keep(path, file, before, turnId)
    this.save(path, file, turnId)
  }
  /** Stores old content that became known later. */
  private keep(path: string, file: Tracked, before: Buffer | null, turnId = this.turnId): void {
    this.database()
      .sql.prepare('UPDATE ai_file SET before = ? WHERE thread = ? AND turn = ? AND path = ?')
      .run(before && gzipSync(before, { level: 1 }), this.threadId, turnId, path)
    delete file.lost
    file.was = digest(before)
  }
  /**
   * Commands change files without reporting it; a formatter changes those that the agent has just edited. The person may edit
   * them meanwhile, so only a change of format counts as the agent's.
   */
  private noteCommand(ended: boolean): void {
    for (const [path, file] of this.tracked) {
      if (file.after === null || file.stamp === readStamp(path)) continue
      const found = readFileState(path)
      if (!found || found.digest === file.after) continue
      if (ended && (found.digest === NO_FILE || wordsOf(found) === file.words))
        Object.assign(file, { after: found.digest, stamp: found.stamp })
      else file.mixed = true
      this.save(path, file)
    }
  }

  private save(
    path: string,
    { after, stamp: _, unclear: __, words: ___, expected: ____, ...state }: Tracked,
    turnId = this.turnId,
  ): void {
    this.database()
      .sql.prepare('UPDATE ai_file SET after = ?, state = ? WHERE thread = ? AND turn = ? AND path = ?')
      .run(after, JSON.stringify(state), this.threadId, turnId, path)
  }
  private list(turnId: string): Row[] {
    const rows = this.database()
      .sql.prepare('SELECT path, after, state FROM ai_file WHERE thread = ? AND turn = ? ORDER BY rowid')
      .all(this.threadId, turnId) as { path: string; after: string | null; state: string }[]
    return rows.map(({ path, after, state }) => ({ path, after, ...(JSON.parse(state) as Snapshot) }))
  }
  private async load(turnId: string, path: string): Promise<Buffer | null> {
    const before = this.database()
      .sql.prepare('SELECT before FROM ai_file WHERE thread = ? AND turn = ? AND path = ?')
      .pluck()
      .get(this.threadId, turnId, path) as Buffer | null | undefined
    return before ? await unpack(before) : null
  }

  /**
   * The changes of an ended turn; null when there are none. Yields between files. For a file that somebody else changed since,
   * the agent's own report counts.
   */
  async summarize(turnId: string, told: readonly ChangedFile[] = []): Promise<TurnFileChanges | null> {
    await Promise.allSettled(this.lookups)
    const fileList: ChangedFile[] = []
    // A stopped agent may still be writing its last file.
    if (this.list(turnId).some(({ after }) => after === null)) await sleep(LAST_WRITE_MS)
    const rows = this.list(turnId)
    const maxText = Math.min(MAX_TEXT, Math.floor(MAX_TEXTS / Math.max(1, rows.length)))
    for (const { path, after, ...state } of rows) {
      await breathe()
      const found = readFileState(path)
      if (!found) continue
      // The turn was stopped before the agent reported the edit's end.
      if (after === null) this.save(path, { ...state, after: found.digest, stamp: found.stamp }, turnId)
      if (found.digest === state.was) continue
      const own = after !== null && found.digest !== after && told.find(file => file.path === path)
      if (own) {
        fileList.push(own)
        continue
      }
      const toolIds = state.toolIds.filter(isToolCall)
      if (state.lost || found.isLarge) {
        const text = '(not kept)'
        const counts = { additions: 0, deletions: 0 }
        fileList.push({
          path,
          kind: 'modified',
          ...counts,
          oldText: text,
          newText: text,
          toolCallIds: toolIds,
        })
        continue
      }
      fileList.push(describeChange(path, await this.load(turnId, path), found.bytes, toolIds, maxText))
    }
    return fileList.length ? sumFileChanges(turnId, fileList, Date.now()) : null
  }

  /** Returns both full texts of a changed file, while it still has the content that the turn left. */
  async readTexts(turnId: string, path: string): Promise<Pick<ChangedFile, 'oldText' | 'newText'> | null> {
    const row = this.list(turnId).find(known => known.path === path)
    const found = row && !row.lost ? readFileState(path) : undefined
    if (!row || !found || found.isLarge || found.digest !== row.after) return null
    const texts = changedTexts(await this.load(turnId, path), found.bytes)
    return (texts.oldText?.length ?? 0) + texts.newText.length <= MAX_WHOLE_TEXTS ? texts : null
  }

  /** Restores all files of a turn, or none if one of them was changed since. `left` lists the files without a copy. */
  async revert(turnId: string): Promise<{ restored: number; left: string[] }> {
    this.requireFolder()
    const changed: string[] = []
    const left: string[] = []
    const files: Row[] = []
    const undone = this.list(undoneId(turnId))
    const present: FileState[] = []
    for (const row of this.list(turnId)) {
      const { path, after, was, lost, isOlder, mixed } = row
      await breathe()
      const found = readFileState(path)
      if (found && found.digest === was) continue
      // The agent's edit changed nothing, so later changes are by others.
      if (after === was && !mixed) continue
      if (undone.some(known => known.path === path && known.after === found?.digest)) continue
      if (lost || (isOlder && existsSync(path))) left.push(this.nameOf(path))
      else {
        const file = found && !mixed && (await this.mergeLater(turnId, row, found))
        if (!file) changed.push(this.nameOf(path))
        else {
          files.push(file)
          present.push(found)
        }
      }
    }
    if (changed.length) throw changedSince(changed)
    // An error also while the changes are stashed: the edit can be undone once they are restored.
    if (!files.length && !left.length && !undone.length)
      throw new Error("There is nothing to undo: the files don't hold the agent's edit just now.")
    if (!present.some(({ isLarge }) => isLarge)) this.keepUndone(turnId, files, present)
    const stageAgain = await noteStagedFiles(
      this.folder(),
      files.map(({ path }) => path),
    )
    await this.putBack(turnId, files)
    // Staging can fail while a commit runs. The files are restored all the same.
    await stageAgain().catch(error => console.error('[ai] what was undone may still be staged:', error))
    return { restored: files.length, left }
  }
  /** Reverts an undo, unless one of the files was changed since. */
  async redo(turnId: string): Promise<void> {
    this.requireFolder()
    const id = undoneId(turnId)
    const rows = this.list(id)
    if (!rows.length) throw new Error('Orvo has no copy of what was undone.')
    const files = rows.filter(({ path, was }) => !this.holds(path, was))
    const changed = files.filter(({ path, after }) => !this.holds(path, after))
    if (changed.length)
      throw changedSince(
        changed.map(({ path }) => this.nameOf(path)),
        changed.some(({ path }) => this.wasUndoneAfter(id, path))
          ? 'Redo first what was undone after this'
          : undefined,
      )
    await this.putBack(id, files)
    // Rows left here would be restored by the next undo.
    this.database().sql.prepare('DELETE FROM ai_file WHERE thread = ? AND turn = ?').run(this.threadId, id)
  }
  /**
   * Merges the old content with changes that others made elsewhere in the file. Needs the content between both changes, which is
   * stored if an agent made the later one. Null when the same lines were changed.
   */
  private async mergeLater(turnId: string, row: Row, found: FileState): Promise<Row | null> {
    const { path, after } = row
    if (this.holds(path, after)) return row
    if (!found.bytes || !resolveInside(this.folder(), path)) return null
    const between = this.database()
      .sql.prepare(
        "SELECT before FROM ai_file WHERE path = ? AND before IS NOT NULL AND state ->> '$.was' = ? LIMIT 1",
      )
      .pluck()
      .get(path, after) as Buffer | undefined
    const old = between && (await this.load(turnId, path))
    const merged = old && mergeChanges(await unpack(between), old, found.bytes)
    return merged ? { ...row, after: found.digest, merged } : null
  }
  /** Whether a later undo changed the file, maybe one by another agent in the same folder. */
  private wasUndoneAfter(id: string, path: string): boolean {
    const undone = this.database()
      .sql.prepare("SELECT turn FROM ai_file WHERE path = ? AND turn LIKE 'undone:%' ORDER BY rowid")
      .pluck()
      .all(path)
    return undone.at(-1) !== id
  }
  private requireFolder(): void {
    if (!existsSync(this.folder()))
      throw new Error('Nothing was put back: the folder in which the agent worked is gone.')
  }
  private nameOf(path: string): string {
    return relative(this.folder(), path)
  }
  private holds(path: string, digest: string | null | undefined): boolean {
    return readFileState(path)?.digest === digest && !!resolveInside(this.folder(), path)
  }
  private keepUndone(turnId: string, files: readonly Row[], present: readonly FileState[]): void {
    this.database().transaction(() => {
      for (const [at, { path, merged, was }] of files.entries()) {
        const { bytes, digest: now, mode } = present[at]!
        const state = { was: now, mode, mixed: false, toolIds: [] }
        this.insert(undoneId(turnId), path, bytes, { after: merged ? digest(merged) : was!, state })
      }
    })
  }
  private async putBack(turnId: string, rows: readonly Row[]): Promise<void> {
    const files = rows.map(({ path, after, merged, mode, madeFolder }): OldFile => {
      const read = async () => merged ?? (await this.load(turnId, path))
      return { path, name: this.nameOf(path), now: after!, read, mode, madeFolder }
    })
    const { documents } = this.database()
    const id = `${this.threadId}:${turnId}`
    await putBackFiles(files, steps => {
      if (steps) documents.put(UNDO, id, { id, steps })
      else documents.delete(UNDO, id)
    })
  }
}
