import { existsSync } from 'node:fs'
import { dirname, relative } from 'node:path'
import { setImmediate as breathe, setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gunzip, gzipSync } from 'node:zlib'
import type { ChangedFile, TurnFileChanges } from '@shared/ai/session-records.ts'
import { sumFileChanges } from '@shared/ai/turn-file-changes.ts'
import { inRealFolder } from '@system/places.ts'
import { type ToolFiles, WRITE_PREFIX } from '../../agents/agent-files.ts'
import { resolveInside } from '../../resolve-inside.ts'
import type { Database } from '../../storage/database.ts'
import { beforeEdit } from './before-edit.ts'
import { changedTexts, describeChange, describeUnknown } from './describe-change.ts'
import { digestOf, type FileState, NO_FILE, readFileState } from './file-state.ts'
import { mergeFiles } from './merge-changes.ts'
import { digestCommitted } from './shared-files.ts'
import { noteStagedFiles } from './staged-files.ts'
import { changedSince, type OldFile, putBackFiles, settleUndo, type UndoStep } from './put-back-files.ts'

const EDITS = ['edit', 'delete', 'move']
/** Limit for the texts of all changed files of a turn, because they are sent to the page with the thread. */
const MAX_TEXTS = 1_000_000
const MAX_TEXT = 16_000
/** Length above which a file's whole text isn't shown in a conversation. */
const MAX_WHOLE_TEXTS = 500_000
/** How long to wait for the last write of an agent that was stopped. */
const LAST_WRITE_MS = 200
/** Some file systems round the time of a change down by this much. */
const ROUNDED_MS = 2000

const unpack = promisify(gunzip)

interface Details {
  mode?: number
  /** The uppermost folder that the agent created for the file. It is removed when the edit is undone. */
  madeFolder?: string
  /**
   * True if only the file's age says that the agent has created it. Programs that replace a file by a new one, as some agents and
   * editors do, make an old file look so, too.
   */
  isYoung?: boolean
  toolIds: string[]
}
/** A file that the agent has edited in the running turn. */
interface EditedFile extends Details {
  /** The file without the agent's edits, but with all that others have written. Undefined if that can't be told. */
  before: Buffer | null | undefined
  after: FileState
}
/** Database record of an edited file, without its old content. */
interface State extends Details {
  /** Digest of the old content. Missing if that isn't known: the edit can't be undone then. */
  was?: string
  /**
   * True if somebody has changed the agent's lines during the turn: the person, or a command of the agent, which doesn't report
   * that.
   */
  unclear?: boolean
}
/** Marks by which earlier versions said that there is no copy, or one that lacks text by others. */
type OldState = { [mark in 'isOlder' | 'lost' | 'mixed']?: boolean }
interface Row extends State {
  path: string
  /** Digest of the file with the agent's edits. */
  after: string | null
  /** The content to restore, if others have changed the file since: the old text with their changes. */
  merged?: Buffer
}
interface Copy extends FileState {
  /** True if the copy certainly doesn't contain anything by its call. */
  isSound: boolean
  madeFolder?: string
}
interface Call extends Pick<ToolFiles, 'kind' | 'paths' | 'diffs'> {
  /** True while the call waits for the person's permission. */
  waits: boolean
  /** The files as they were when the agent named them, or when the person allowed the call. */
  copies: Map<string, Copy>
}

/** Agents also write files through Orvo. Such writes have ids of their own, and aren't tool calls in the transcript. */
const isToolCall = (toolId: string) => !toolId.startsWith(WRITE_PREFIX)

function missingFolder(path: string): string | undefined {
  let missing: string | undefined
  for (let folder = dirname(path); !existsSync(folder); folder = dirname(folder)) missing = folder
  return missing
}

/**
 * Adds to a file's old content what others have changed since the agent's last edit. `rest` is the present content without a newer
 * edit. Undefined if they have changed the agent's lines.
 */
function addOthers(file: EditedFile | undefined, rest: Buffer | null | undefined): EditedFile['before'] {
  if (!file || rest === undefined) return rest
  return file.before === undefined ? undefined : mergeFiles(file.after.bytes, file.before, rest)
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

/**
 * Lists what a turn has changed, and undoes it. Only what the agent's own reports account for counts as its edit. Everything else in
 * the files was written by others, and stays.
 */
export class TurnFiles {
  private turnId = ''
  private turnMs = 0
  /** The files of the current turn. Each turn has a map of its own, because the next one may begin before these are listed. */
  private files = new Map<string, EditedFile>()
  /** The running tool calls. Later events of a call leave out what earlier ones contained. */
  private readonly calls = new Map<string, Call>()

  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
    private readonly folder: () => string,
  ) {}

  begin(turnId: string): void {
    this.turnId = turnId
    this.turnMs = Date.now() - ROUNDED_MS
    this.files = new Map()
    this.calls.clear()
  }

  note({ toolId, kind, paths, diffs, ended, failed, waits = false }: ToolFiles): void {
    const known = this.calls.get(toolId)
    const call: Call = {
      kind: kind ?? known?.kind ?? null,
      paths: paths.length ? paths : (known?.paths ?? []),
      diffs: diffs.length ? diffs : (known?.diffs ?? []),
      waits: waits || known?.waits === true,
      copies: known?.copies ?? new Map<string, Copy>(),
    }
    this.calls.set(toolId, call)
    // Some calls ask again after they have written something.
    if (waits) this.count(toolId, call, false)
    // A call that waits or was refused writes nothing, whatever the agent reports. Only others change its files.
    if (call.waits) call.copies.clear()
    else this.copyFiles(toolId, call)
    if (!ended) return
    this.count(toolId, call, !failed)
    this.calls.delete(toolId)
  }
  /** Called when the person has allowed a tool call. */
  allow(toolId: string): void {
    const call = this.calls.get(toolId)
    if (!call) return
    call.waits = false
    this.copyFiles(toolId, call)
  }
  private copyFiles(toolId: string, { copies, diffs, kind, paths }: Call): void {
    if (!diffs.length && !EDITS.includes(kind ?? '')) return
    for (const name of paths) {
      const path = resolveInside(this.folder(), name)
      // Reads a file only once, because some agents send an event with every word of a call.
      if (!path || copies.has(path)) continue
      const others = [...this.calls].filter(([, call]) => call.copies.has(path))
      // Some agents never report that a call has ended.
      for (const [id, call] of others) this.count(id, call, false)
      const found = readFileState(path)
      if (!found) continue
      const isSound =
        // Nobody has written the file since the turn began, or only this agent, whose edits are counted.
        (found.changedMs ?? Infinity) < this.turnMs ||
        found.digest === this.files.get(path)?.after.digest ||
        // Orvo is about to write the file itself. Some agents do so, too, but then a tool call names the file.
        (!isToolCall(toolId) && !others.length)
      copies.set(path, { ...found, isSound, madeFolder: missingFolder(path) })
    }
  }
  /** Counts what a call has changed. `isDone` is false if the agent hasn't reported success. */
  private count(toolId: string, { copies, kind, ...call }: Call, isDone: boolean): void {
    for (const [path, copy] of copies) {
      const found = readFileState(path)
      if (!found) continue
      const known = this.files.get(path)
      const toolIds = [...new Set([...(known?.toolIds ?? []), toolId])]
      if (known?.after.digest === found.digest) {
        // Some agents write through Orvo, and then report the same edit as a tool call.
        if (isDone) this.save(path, { ...known, toolIds })
        continue
      }
      const told = call.diffs.filter(diff => resolveInside(this.folder(), diff.path) === path)
      // The agent has only looked at this file, and reports changes of others.
      if (call.diffs.length && !told.length) continue
      const isGone = !told.length && kind !== 'edit'
      const diffs = isGone ? [{ path, oldText: null, newText: '' }] : told
      const isNew = (found.bornMs ?? 0) >= this.turnMs
      const rest = beforeEdit({ copy, isSound: copy.isSound, found, isNew, diffs, isDone })
      // There are no copies of large files. One for which `rest` is known is unchanged.
      const isUnchanged = rest !== undefined && (found.isLarge || digestOf(rest) === found.digest)
      // A write through Orvo that isn't explained belongs to a tool call, which will report more.
      if (isUnchanged || (rest === undefined && (!isDone || !isToolCall(toolId)))) continue
      const { madeFolder, mode } = known ?? copy
      const isYoung = known ? known.isYoung : rest === null && copy.digest !== NO_FILE
      this.save(path, { before: addOthers(known, rest), after: found, mode, madeFolder, isYoung, toolIds })
    }
  }
  private save(path: string, file: EditedFile): void {
    this.files.set(path, file)
    // Some agents name all files before they write the first one, or report the same edit by two calls.
    for (const { copies } of this.calls.values())
      if (copies.has(path)) copies.set(path, { ...copies.get(path), ...file.after, isSound: false })
    const { after, before, ...details } = file
    const was = before === undefined ? undefined : digestOf(before)
    this.insert(this.turnId, path, before ?? null, after.digest, { ...details, was })
  }
  private insert(turnId: string, path: string, before: Buffer | null, after: string, state: State): void {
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
  private list(turnId: string): Row[] {
    const rows = this.database()
      .sql.prepare('SELECT path, after, state FROM ai_file WHERE thread = ? AND turn = ? ORDER BY rowid')
      .all(this.threadId, turnId) as { path: string; after: string | null; state: string }[]
    return rows.map(({ path, after, state }) => {
      const { isOlder, lost, mixed, ...row } = JSON.parse(state) as State & OldState
      if (lost || mixed || (isOlder && after !== NO_FILE)) delete row.was
      return { path, after, ...row }
    })
  }
  private async load(turnId: string, path: string): Promise<Buffer | null> {
    const before = this.database()
      .sql.prepare('SELECT before FROM ai_file WHERE thread = ? AND turn = ? AND path = ?')
      .pluck()
      .get(this.threadId, turnId, path) as Buffer | null | undefined
    return before ? await unpack(before) : null
  }

  /**
   * Lists the files that a turn has changed. Null if there are none. If an edit can't be told from other changes, the agent's own
   * report of it is used. Lets other work run between two files.
   */
  async summarize(turnId: string, told: readonly ChangedFile[] = []): Promise<TurnFileChanges | null> {
    // A turn that was interrupted when Orvo ended is listed later, perhaps while the next one runs.
    const files = turnId === this.turnId ? this.files : new Map<string, EditedFile>()
    if (files === this.files) await this.endCalls()
    const fileList: ChangedFile[] = []
    const rows = this.list(turnId)
    const maxText = Math.min(MAX_TEXT, Math.floor(MAX_TEXTS / Math.max(1, rows.length)))
    for (const { path, after, toolIds, was } of rows) {
      await breathe()
      const found = readFileState(path)
      if (!found || found.digest === was) continue
      const toolCallIds = toolIds.filter(isToolCall)
      const file = files.get(path)
      let before: EditedFile['before']
      if (was !== undefined && found.digest === after) before = await this.load(turnId, path)
      else if (file && !found.isLarge) before = addOthers(file, found.bytes)
      if (before === undefined) {
        this.markUnclear(turnId, path)
        const own = told.find(known => resolveInside(this.folder(), known.path) === path)
        fileList.push(own ? { ...own, path } : describeUnknown(path, toolCallIds))
        continue
      }
      // Once the next turn has begun, the file may contain its edits, too.
      if (file && files === this.files && found.digest !== after)
        this.save(path, { ...file, before, after: found })
      fileList.push(describeChange(path, before, found.bytes, toolCallIds, maxText))
    }
    files.clear()
    return fileList.length ? sumFileChanges(turnId, fileList, Date.now()) : null
  }
  private async endCalls(): Promise<void> {
    // An agent that was stopped may still be writing its last file.
    if ([...this.calls.values()].some(({ copies }) => copies.size)) await sleep(LAST_WRITE_MS)
    for (const [toolId, call] of this.calls) this.count(toolId, call, false)
    this.calls.clear()
  }
  private markUnclear(turnId: string, path: string): void {
    this.database()
      .sql.prepare(
        "UPDATE ai_file SET state = json_set(state, '$.unclear', json('true')) WHERE thread = ? AND turn = ? AND path = ?",
      )
      .run(this.threadId, turnId, path)
  }

  /** Returns the full old and new text of a changed file. Null if the file was changed again after the turn. */
  async readTexts(turnId: string, path: string): Promise<Pick<ChangedFile, 'oldText' | 'newText'> | null> {
    const row = this.list(turnId).find(known => known.path === inRealFolder(path))
    const found = row?.was === undefined ? undefined : readFileState(path)
    if (!found || found.isLarge || found.digest !== row?.after) return null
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
      const { path, after, isYoung, unclear, was } = row
      await breathe()
      const found = readFileState(path)
      // The file is as it was, or the agent has reverted its own edits.
      if (was !== undefined && [found?.digest, after].includes(was)) continue
      if (undone.some(known => known.path === path && known.after === found?.digest)) continue
      // A committed file wasn't created by the agent, so undoing must not delete it.
      const isOld = isYoung && (await digestCommitted(this.folder(), path)) !== NO_FILE
      const file = found && was !== undefined && !isOld && (await this.mergeLater(turnId, row, found))
      if (file) {
        files.push(file)
        present.push(found)
      } else if (was === undefined || unclear || isOld) left.push(this.nameOf(path))
      else changed.push(this.nameOf(path))
    }
    if (changed.length) throw changedSince(changed)
    // This is an error and not a success, because the edit may only be absent for now, for example in a stash. Once it is back,
    // it can be undone.
    if (!files.length && !left.length && !undone.length)
      throw new Error("There is nothing to undo: the files don't hold the agent's edit just now.")
    this.keepUndone(turnId, files, present)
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
    const merged = old && mergeFiles(await unpack(between), old, found.bytes)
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
        const after = merged ? digestOf(merged) : was!
        this.insert(undoneId(turnId), path, bytes, after, { was: now, mode, toolIds: [] })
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
