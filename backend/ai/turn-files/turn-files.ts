import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { dirname, relative } from 'node:path'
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
/** Kinds of tool calls that change no files. Any other call may change files without naming them, as a formatter does. */
const QUIET = ['read', 'search', 'think', 'fetch', 'switch_mode']
/** Limit for the texts of all changed files of a turn, because they are sent to the page with the thread. */
const MAX_TEXTS = 1_000_000
const MAX_TEXT = 16_000
/** Length above which a file's whole text isn't shown in a conversation. */
const MAX_WHOLE_TEXTS = 500_000

/** If a file was written within this time, it may already contain the edit that the agent is only reporting now. */
const JUST_NOW_MS = 1000
/** How long to wait for the last write of an agent that was stopped. */
const LAST_WRITE_MS = 200

const unpack = promisify(gunzip)

/** Snapshot of a file that the agent edits during a turn. */
interface Snapshot {
  /** Digest of the file before the agent's first edit. Missing if that can't be told. */
  was?: string
  /**
   * True if there is no copy from before the edit, because the file is too large or the edit was reported too late. It can't be
   * undone then.
   */
  lost?: boolean
  /**
   * True if the copy was taken from git, with the content from before the turn. Text that the person has saved since then is only
   * in the file, so the file isn't replaced.
   */
  isOlder?: boolean
  mode?: number
  /** The uppermost folder that the agent created for the file. It is removed when the edit is undone. */
  madeFolder?: string
  /** True if somebody else changed the file between two of the agent's edits. */
  mixed: boolean
  toolIds: string[]
}
interface Tracked extends Snapshot {
  /** Digest of the file after the agent's last edit. Null while an edit is running. */
  after: string | null
  stamp: string
  /** Hash of the file's words after the last edit, by which a change of format is recognised. */
  words?: string
  /** The file as it was when the agent first named it. Set if it may have contained a part of the edit already. */
  unclear?: FileState
  /**
   * Digest that the file should have had before a later edit. If it is different, and the edit doesn't explain that, somebody
   * else has changed the file.
   */
  expected?: string
}
interface Row extends Snapshot {
  path: string
  after: string | null
  /** The content to restore, if others have changed the file since: the old text with their changes. */
  merged?: Buffer
}
interface Call extends Pick<ToolFiles, 'kind' | 'paths' | 'diffs'> {
  /** True while the call waits for the person's permission. */
  waits: boolean
  /** True if the call was allowed before and asks again. It may have written something already. */
  wasAllowed: boolean
}
interface FileNews {
  toolId: string
  diffs: FileDiff[]
  ended: boolean
  failed: boolean
  /** True if the person has allowed the call just now, so it can't have written anything before. */
  isAllowed: boolean
  made: boolean
}

const digest = (bytes: Buffer | null): string =>
  bytes === null ? NO_FILE : createHash('sha256').update(bytes).digest('hex')
/** Agents also write files through Orvo. Such writes have ids of their own, and aren't tool calls in the transcript. */
const isToolCall = (toolId: string) => !toolId.startsWith(WRITE_PREFIX)
const isEdit = ({ kind, diffs }: Call): boolean => diffs.length > 0 || EDITS.includes(kind ?? '')

const isJustChanged = ({ changedMs = Date.now() }: FileState) => Date.now() - changedMs < JUST_NOW_MS

/**
 * Tells if `part` was read while `whole` was being written. It is then the beginning of `whole`, and may be followed by zeros.
 */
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

/** Id under which the files that an undo has replaced are stored, so that it can be redone. */
const undoneId = (turnId: string) => `undone:${turnId}`

const UNDO = 'undo'
/** Cleans up after undos that were interrupted by a crash. */
export async function settleUndos({ documents }: Database): Promise<void> {
  for (const { id, steps } of documents.list<{ id: string; steps: UndoStep[] }>(UNDO)) {
    await settleUndo(steps).catch(error =>
      console.error('[ai] an undo that was cut could not be settled:', error),
    )
    documents.delete(UNDO, id)
  }
}

/** Keeps copies of files from before an agent's edits. Lists what a turn has changed, and undoes it. */
export class TurnFiles {
  private turnId = ''
  private tracked = new Map<string, Tracked>()
  /** Details of each tool call. Later events of a call leave out what earlier ones contained. */
  private readonly calls = new Map<string, Call>()
  private committed: CommittedFiles | undefined
  private lookups: Promise<void>[] = []

  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
    private readonly folder: () => string,
  ) {}

  /**
   * Begins a turn. The result resolves when git has listed the files that were changed before. The turn doesn't wait for that.
   */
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
      // Ignores events that say nothing new, because some agents send one with every word of a call.
      const isNews = ended || asks || isAllowed || !known?.paths.includes(path)
      const full = isNews && resolveInside(this.folder(), path)
      const ofPath = call.diffs.filter(diff => diff.path === path)
      // A call that was refused has written nothing, whatever the agent reports.
      const isIdle = failed === true || (ended && known?.waits === true)
      if (full && call.waits) this.forget(full, toolId, call.wasAllowed)
      else if (full) this.noteFile(full, { toolId, diffs: ofPath, ended, failed: isIdle, isAllowed, made })
    }
  }
  /**
   * Called when the person has allowed a tool call. What they changed in its files before that doesn't count as the agent's
   * change.
   */
  allow(toolId: string): void {
    const call = this.calls.get(toolId)
    if (call) this.note({ toolId, ...call, ended: false, waits: false }, true)
  }
  /** Removes a file from a call that waits for permission. The call hasn't written anything yet, and may never do so. */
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
    // The call was refused or has failed, so it hasn't changed the file.
    if (isNew && ended && failed) return
    // Without the edit's text, the old content can't be computed. Only git may have it.
    if (!known && ended && !diffs.length && !isJustChanged(found)) return
    if (!known) this.track(path, found, news)
    else if (isNew && (isAllowed || known.after !== null)) {
      // Subtracts the edits of running calls, which may be written already, to see if somebody else changed the file. A call that
      // was allowed just now has written nothing.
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
        // The file was read when the agent named it. If the agent had written only after that, the file would be different now.
        // So the edit was there already, and the old content has to come from git.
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
    return diffs.filter(diff => resolveInside(this.folder(), diff.path) === path)
  }
  /** Stores what a file contained before the agent's first edit in this turn. */
  private track(path: string, found: FileState, { diffs, ended, isAllowed, toolId }: FileNews): void {
    const known = found.isLarge ? undefined : beforeEdit(found.bytes, diffs)
    // If the edit can't be found in the file, it hasn't been written yet. But when the agent reports the edit's end, it must have
    // been.
    const before = known === undefined && !ended ? found.bytes : known
    const lost = found.isLarge || before === undefined
    const madeFolder = found.digest === NO_FILE ? missingFolder(path) : undefined
    // If the edit replaces text, an empty file means that it is being written at this moment.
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
  /** Reads a file's old content from git, because the agent may have written before the file was read here. */
  private async lookUp(path: string, file: Tracked, seen: string, isMade: boolean): Promise<void> {
    const { committed, tracked, turnId } = this
    const before = await committed!.read(path).catch(() => undefined)
    if (before === undefined || digest(before) === seen || tracked.get(path) !== file) return
    // If neither git nor the agent knew the file before, the agent has created it, and it contains no text by the person.
    file.isOlder = before !== null || !isMade
    this.keep(path, file, before, turnId)
    this.save(path, file, turnId)
  }
  /** Stores a file's old content if it becomes known only after the edit. */
  private keep(path: string, file: Tracked, before: Buffer | null, turnId = this.turnId): void {
    this.database()
      .sql.prepare('UPDATE ai_file SET before = ? WHERE thread = ? AND turn = ? AND path = ?')
      .run(before && gzipSync(before, { level: 1 }), this.threadId, turnId, path)
    delete file.lost
    file.was = digest(before)
  }
  /**
   * Called when a command has ended. Commands change files without reporting it, for example a formatter the files that the agent
   * has just edited. But the person may edit these files, too, so only a change of format counts as the agent's.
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
   * Lists the files that a turn has changed. Null if there are none. If somebody else has changed a file since, the agent's own
   * report of its edit is used. Lets other work run between two files.
   */
  async summarize(turnId: string, told: readonly ChangedFile[] = []): Promise<TurnFileChanges | null> {
    await Promise.allSettled(this.lookups)
    const fileList: ChangedFile[] = []
    // Waits a moment, because an agent that was stopped may still be writing its last file.
    if (this.list(turnId).some(({ after }) => after === null)) await sleep(LAST_WRITE_MS)
    const rows = this.list(turnId)
    const maxText = Math.min(MAX_TEXT, Math.floor(MAX_TEXTS / Math.max(1, rows.length)))
    for (const { path, after, ...state } of rows) {
      await breathe()
      const found = readFileState(path)
      if (!found) continue
      // The agent was stopped before it reported the edit's end, so the current content counts as its edit.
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

  /** Returns the full old and new text of a changed file. Null if the file was changed again after the turn. */
  async readTexts(turnId: string, path: string): Promise<Pick<ChangedFile, 'oldText' | 'newText'> | null> {
    const row = this.list(turnId).find(known => known.path === path)
    const found = row && !row.lost ? readFileState(path) : undefined
    if (!row || !found || found.isLarge || found.digest !== row.after) return null
    const texts = changedTexts(await this.load(turnId, path), found.bytes)
    return (texts.oldText?.length ?? 0) + texts.newText.length <= MAX_WHOLE_TEXTS ? texts : null
  }

  /**
   * Undoes a turn: restores all its files, or none if one of them was changed since. `left` in the answer lists the files that
   * had no copy.
   */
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
      // The agent's edit changed nothing, so any difference was made by others.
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
    // This is an error and not a success, because the edit may only be absent for now, for example in a stash. Once it is back,
    // it can be undone.
    if (!files.length && !left.length && !undone.length)
      throw new Error("There is nothing to undo: the files don't hold the agent's edit just now.")
    if (!present.some(({ isLarge }) => isLarge)) this.keepUndone(turnId, files, present)
    const stageAgain = await noteStagedFiles(
      this.folder(),
      files.map(({ path }) => path),
    )
    await this.putBack(turnId, files)
    // Staging can fail, for example while a commit runs. That is only logged, because the files themselves are restored.
    await stageAgain().catch(error => console.error('[ai] what was undone may still be staged:', error))
    return { restored: files.length, left }
  }
  /** Restores what an undo has removed, unless one of the files was changed since. */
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
    // The copies for this redo are deleted, because the next undo would otherwise restore them as well.
    this.database().sql.prepare('DELETE FROM ai_file WHERE thread = ? AND turn = ?').run(this.threadId, id)
  }
  /**
   * Returns the file's old content, merged with changes that others made elsewhere in the file. That needs the content from
   * between both changes, which is only stored if an agent made the later one. Null if others changed the same lines.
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
  /** Tells if the file was changed by a later undo, which may belong to another agent in the same folder. */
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
