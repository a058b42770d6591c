import { existsSync, statSync } from 'node:fs'
import { dirname, relative, resolve } from 'node:path'
import { setImmediate as breathe } from 'node:timers/promises'
import type {
  ChangedFile,
  FileDiff,
  TurnFileChanges,
  UnclearFile,
  UndoChoice,
  UndoneFiles,
} from '@shared/ai/session-records.ts'
import { sumFileChanges } from '@shared/ai/turn-file-changes.ts'
import { isPathInside } from '@shared/paths.ts'
import { inRealFolder, toRealPath } from '@system/places.ts'
import { type ToolFiles, WRITE_PREFIX } from '../../agents/agent-files.ts'
import type { Database } from '../../storage/database.ts'
import { findBranch } from '../../git/branch-of-folder.ts'
import { requireProjectFolder } from '../../workspace/project-folder.ts'
import {
  type Checkout,
  findCheckouts,
  listChangedFiles,
  readCommittedFile,
  wasIgnored,
} from './committed-files.ts'
import { changedTexts, describeChange, describeUnknown } from './describe-change.ts'
import { explainsChange, findOldText, hasSameLines, isRenamed } from './explains-change.ts'
import {
  digestOf,
  isAsBefore,
  MAX_KEPT,
  NO_FILE,
  NOT_KEPT,
  readFileState,
  toFileState,
} from './file-state.ts'
import { type KeptFile, KeptFiles } from './kept-files.ts'
import { changedSince, putBackFiles, settleUndo, type UndoStep } from './put-back-files.ts'
import { findStaged, listStaged, stageEntries } from './staged-files.ts'

/** Kinds of tool calls that change the files that they name, and kinds that change no files. */
const EDITS = ['edit', 'delete', 'move']
const READS = ['read', 'search', 'think', 'fetch', 'switch_mode']
/** Limit for the texts of all changed files of a turn, because they are sent to the page with the thread. */
const MAX_TEXTS = 1_000_000
const MAX_TEXT = 16_000
/** Length above which a file's whole text isn't shown in a conversation. */
const MAX_WHOLE_TEXTS = 500_000
/** Limit for the copies that are made when a turn begins. A larger file is listed if it changes, but can't be restored. */
const MAX_COPIED_BYTES = 20 * 1024 * 1024
/**
 * Number of changed files, not named by the agent, above which they are only counted. Usually, only a switch of the branch changes
 * more.
 */
const MAX_UNREPORTED = 200

/** An agent's report about a tool call: its kind, and the edits that it made. */
type Report = Pick<ToolFiles, 'kind' | 'diffs' | 'failed'>
/** Agents also write files through Orvo. Such writes have ids of their own, and aren't tool calls in the transcript. */
const isToolCall = (toolId: string) => !toolId.startsWith(WRITE_PREFIX)

/**
 * For each file, the thread whose agent has edited it last, or null after an undo. Turns of other threads don't list that edit as
 * their own, and running turns don't list the undo.
 */
const lastEdits = new Map<string, { threadId: string | null; atMs: number }>()

function missingFolder(path: string): string | undefined {
  let missing: string | undefined
  for (let folder = dirname(path); !existsSync(folder); folder = dirname(folder)) missing = folder
  return missing
}

/** Id under which the files that an undo has replaced are kept, so that it can be redone. */
const undoneId = (turnId: string) => `undone:${turnId}`

const CHECKOUT = 'turn-checkout'
const UNDO = 'undo'
/** Cleans up after undos that were interrupted by a crash. */
export async function settleUndos({ documents, sql }: Database): Promise<void> {
  for (const { id, steps } of documents.list<{ id: string; steps: UndoStep[] }>(UNDO)) {
    await settleUndo(steps).catch(error =>
      console.error('[ai] an undo that was cut could not be settled:', error),
    )
    // The turn doesn't count as undone.
    sql
      .prepare("DELETE FROM ai_file WHERE turn GLOB 'undone:*' AND thread || ':' || substr(turn, 8) = ?")
      .run(id)
    documents.delete(UNDO, id)
  }
}

/** A changed file, and its other places before the turn and after later ones, if it was renamed. */
type Places = [KeptFile, ...KeptFile[]]
const listCalls = (places: Places) => [...new Set(places.flatMap(({ toolIds }) => toolIds))]
/** Finds the place at which a file was before the turn. */
const findOld = (places: Places): KeptFile => places.find(({ was }) => was !== NO_FILE) ?? places[0]
function nameOld(places: Places, path = places[0].path): Pick<ChangedFile, 'oldPath'> {
  const old = findOld(places)
  return old.path === path || old.was === NO_FILE ? {} : { oldPath: old.path }
}

/**
 * Copies files before a turn, and compares them with the current ones when the turn ends and when it is undone. If the agent's
 * reports don't explain the whole change of a file, an undo asks the person.
 */
export class TurnFiles {
  private readonly kept: KeptFiles
  private turnId = ''
  private beganMs = 0
  /** The agent's reports in this turn, by the tool calls' ids, in the order in which the calls have ended. */
  private reports = new Map<string, Report>()
  /** Contents of the files that the agent has named in this turn, at the time of the latest event about them. */
  private seen = new Map<string, Buffer | null>()

  constructor(
    private readonly database: () => Database,
    private readonly threadId: string,
    private readonly folder: () => string,
  ) {
    this.kept = new KeptFiles(database, threadId)
  }

  begin(turnId: string): void {
    this.turnId = turnId
    this.beganMs = Date.now()
    this.reports = new Map()
    this.seen = new Map()
  }
  /** Copies the files that git couldn't restore. Called before the agent gets its prompt. */
  async keepUncommitted(): Promise<void> {
    const { turnId } = this
    let room = MAX_COPIED_BYTES
    const checkouts: Checkout[] = []
    for (const { files, ...checkout } of await findCheckouts(this.folder())) {
      const staged = await listStaged(checkout)
      const named: string[] = []
      for (const path of files) {
        await breathe()
        const found = readFileState(path, Math.min(MAX_KEPT, room))
        if (!found) continue
        // An agent may begin a turn by itself, and name the file before this copy is made. Then only its reports tell the old text.
        if (this.kept.find(turnId, path)) named.push(path)
        else this.kept.add(turnId, path, found, { staged: staged.get(path)?.now })
        room -= found.bytes?.length ?? 0
      }
      checkouts.push({ ...checkout, named })
    }
    this.database().documents.put(CHECKOUT, this.idOf(turnId), checkouts)
  }
  private idOf(turnId: string): string {
    return `${this.threadId}:${turnId}`
  }

  note({ toolId, kind, paths, diffs, ended, failed }: ToolFiles): void {
    const known = this.reports.get(toolId)
    const named = new Set(paths.map(name => this.resolve(name)))
    // Later events of a call leave out what earlier ones contained.
    const report: Report = {
      kind: kind ?? known?.kind ?? null,
      diffs: diffs.length ? diffs.map(diff => this.addOldText(diff, known)) : (known?.diffs ?? []),
      failed,
    }
    if (ended) this.reports.delete(toolId)
    this.reports.set(toolId, report)
    for (const path of named) this.seen.set(path, readFileState(path, MAX_WHOLE_TEXTS)?.bytes ?? null)
    if (!report.diffs.length && !EDITS.includes(report.kind ?? '')) return
    for (const path of named) this.keepNamed(toolId, path)
  }
  /**
   * Adds the old text to the report of a file that was written whole. Many agents leave it out. It is the one that the agent has seen
   * last, because agents refuse to write a file that was changed since they read it.
   */
  private addOldText(diff: FileDiff, known: Report | undefined): FileDiff {
    if (diff.oldText !== null) return diff
    const path = this.resolve(diff.path)
    const told = known?.diffs.find(earlier => this.resolve(earlier.path) === path)
    if (told) return { ...diff, oldText: told.oldText }
    const now = readFileState(path, MAX_WHOLE_TEXTS)?.bytes ?? null
    // Some agents name the file only after they have written it.
    const isWritten = now !== null && explainsChange(null, now, [diff])
    const old = isWritten ? this.seen.get(path) : now
    return { ...diff, oldText: old?.toString() ?? null }
  }
  private resolve(name: string): string {
    return toRealPath(resolve(this.folder(), name))
  }
  private keepNamed(toolId: string, path: string): void {
    lastEdits.set(path, { threadId: this.threadId, atMs: Date.now() })
    const known = this.kept.find(this.turnId, path)
    if (known?.toolIds.includes(toolId)) return
    const toolIds = [...(known?.toolIds ?? []), toolId]
    if (known) return this.kept.change({ ...known, toolIds })
    const found = readFileState(path)
    // Some agents name a file only after they have written it, so this may not be the old content.
    if (found)
      this.kept.add(this.turnId, path, found, { was: null, madeFolder: missingFolder(path), toolIds })
  }

  /** Lists all files that have changed since a turn began, also those that the agent hasn't reported. Null if there are none. */
  async summarize(turnId: string): Promise<TurnFileChanges | null> {
    // The reports are only in memory, so they are missing for a turn that was interrupted when Orvo ended.
    const reports = turnId === this.turnId ? [...this.reports] : null
    if (reports?.every(([, { kind }]) => READS.includes(kind ?? ''))) {
      this.kept.remove(turnId)
      this.database().documents.delete(CHECKOUT, this.idOf(turnId))
      return null
    }
    const told = (...paths: string[]) => this.listReports(paths, reports ?? [])
    const unlisted = await this.keepCommitted(turnId)
    for (const file of this.kept.list(turnId)) {
      await breathe()
      await this.settle(file, told(file.path))
    }
    await this.joinRenamed(turnId, told)
    const changes = this.listChanges(turnId)
    const maxText = Math.min(MAX_TEXT, Math.floor(MAX_TEXTS / Math.max(1, changes.length)))
    const fileList: ChangedFile[] = []
    for (const places of changes.toSorted((a, b) => +!listCalls(a).length - +!listCalls(b).length)) {
      await breathe()
      const [{ after, path }] = places
      const [before, found] = [await this.loadOld(places), readFileState(path)]
      const calls = listCalls(places)
      const isExplained = told(...places.map(file => file.path)).some(diffs =>
        explainsChange(before, found?.bytes ?? null, diffs),
      )
      // Restoring a file that the agent has deleted overwrites nothing, so no question is needed.
      const unclear = !isExplained && !(calls.length && after === NO_FILE)
      for (const file of places) this.kept.change({ ...file, unclear })
      const toolCallIds = calls.filter(isToolCall)
      const change =
        found && !found.isLarge && places.every(({ isKept }) => isKept)
          ? describeChange(path, before, found.bytes, toolCallIds, maxText)
          : describeUnknown(path, toolCallIds)
      fileList.push({ ...change, ...nameOld(places), ...(!calls.length && { isUnreported: true }) })
    }
    this.kept.removeOldest()
    if (!fileList.length && !unlisted) return null
    const sum = { ...sumFileChanges(turnId, fileList, Date.now()), branch: findBranch(this.folder()) }
    return unlisted ? { ...sum, filesChanged: fileList.length || unlisted, unlisted } : sum
  }
  /**
   * Adds files that have changed since the commit at the turn's beginning, with their committed content. Returns how many are left
   * out.
   */
  private async keepCommitted(turnId: string): Promise<number> {
    const { documents } = this.database()
    // Earlier versions stored only one checkout.
    const checkouts = [documents.get<Checkout | Checkout[]>(CHECKOUT, this.idOf(turnId)) ?? []].flat()
    const changed = new Map<string, Checkout>()
    for (const checkout of checkouts)
      for (const path of await listChangedFiles(checkout)) changed.set(path, checkout)
    for (const file of this.kept.list(turnId)) {
      const { path, toolIds, was } = file
      const isChanged = changed.delete(path)
      const checkout = checkouts.findLast(({ root }) => isPathInside(path, root))
      if (!checkout) continue
      const isIgnored = wasIgnored(checkout, path)
      // Programs keep writing to ignored files, such as logs. But a command may have deleted one that the person needs.
      if (isIgnored && !toolIds.length && existsSync(path)) this.kept.remove(turnId, path)
      if (was !== null || isIgnored || checkout.isCrowded || checkout.named?.includes(path)) continue
      const committed = await readCommittedFile(checkout, path)
      // Git lists no change of a file that is marked with `git update-index --skip-worktree`.
      if (!isChanged && !hasSameLines(readFileState(path)?.bytes ?? null, committed.bytes)) continue
      // The copy is preferred if it has the same text, because its line ends may differ from those that git writes.
      const copy = await this.kept.load(file)
      if (hasSameLines(copy, committed.bytes)) this.kept.change({ ...file, was: digestOf(copy) })
      else this.kept.add(turnId, path, committed, { ...file, was: committed.digest })
    }
    documents.delete(CHECKOUT, this.idOf(turnId))
    const isOurs = (path: string) => !this.isEditedByOther(path)
    // Without copies of the uncommitted files, only their times tell which of them have changed.
    const late = [...changed].filter(
      ([path, { isCrowded }]) => isCrowded && isOurs(path) && this.isWritten(path),
    )
    const unreported = [...changed].filter(([path, { isCrowded }]) => !isCrowded && isOurs(path))
    if (unreported.length > MAX_UNREPORTED) {
      const gone = unreported.filter(([path]) => !existsSync(path)).length
      // Counts renamed files once, because they are missing in one place and new in another.
      return late.length + Math.max(gone, unreported.length - gone)
    }
    for (const [path, checkout] of unreported)
      this.kept.add(turnId, path, await readCommittedFile(checkout, path))
    return late.length
  }
  private isWritten(path: string): boolean {
    return (statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0) >= this.beganMs
  }
  /** Notes the state of a file at the end of a turn, or forgets it if it hasn't changed. */
  private async settle(file: KeptFile, told: FileDiff[][]): Promise<void> {
    const { mode, path, toolIds, turnId } = file
    const found = readFileState(path)
    const after = found?.digest ?? null
    let { was } = file
    const old =
      was === null && !found?.isLarge
        ? findOldText(await this.kept.load(file), found?.bytes ?? null, told)
        : undefined
    if (old !== undefined) {
      was = digestOf(old)
      this.kept.add(turnId, path, { ...toFileState(old), mode }, { ...file, was, after })
    } else this.kept.change({ ...file, after })
    if (!found || found.digest === was || (!toolIds.length && this.isEditedByOther(path)))
      this.kept.remove(turnId, path)
  }
  /** Finds files that the turn has renamed. Git doesn't know that of files that were never committed. */
  private async joinRenamed(turnId: string, told: (...paths: string[]) => FileDiff[][]): Promise<void> {
    const files = this.kept.list(turnId).filter(({ isKept }) => isKept)
    const gone = new Set(files.filter(({ after }) => after === NO_FILE))
    const made = gone.size ? files.filter(({ was }) => was === NO_FILE) : []
    const old = new Map<KeptFile, Buffer | null>()
    for (const file of gone) old.set(file, await this.kept.load(file))
    for (const { after, path } of made) {
      await breathe()
      const bytes = readFileState(path)?.bytes
      const isSame = (file: KeptFile) => isRenamed(old.get(file)!, bytes!, told(file.path, path))
      const from = bytes && ([...gone].find(({ was }) => was === after) ?? [...gone].find(isSame))
      if (!from) continue
      gone.delete(from)
      this.kept.change({ ...from, movedTo: path })
    }
  }
  /** Tells if the agent of another thread or an undo has changed a file since this turn began. */
  private isEditedByOther(path: string): boolean {
    const last = lastEdits.get(path)
    return last !== undefined && last.threadId !== this.threadId && last.atMs >= this.beganMs
  }
  /**
   * Returns the reported edits of a file in two lists: the writes through Orvo, and the edits of tool calls. Some agents report an
   * edit in both ways.
   */
  private listReports(paths: readonly string[], reports: readonly [string, Report][]): FileDiff[][] {
    const told = [true, false].map(isCall =>
      reports
        .filter(([id, { failed }]) => isToolCall(id) === isCall && !failed)
        .flatMap(([, { diffs }]) => diffs.filter(diff => paths.includes(this.resolve(diff.path)))),
    )
    return told.filter(diffs => diffs.length)
  }

  /**
   * Lists what a turn has changed. An undo has to restore all places of a renamed file. If several of them have a file now, each
   * counts as a change of its own.
   */
  private listChanges(turnId: string): Places[] {
    const files = this.kept.list(turnId)
    return files
      .filter(({ movedTo }) => !movedTo)
      .flatMap(file => {
        const places: Places = [file, ...files.filter(({ movedTo }) => movedTo === file.path)]
        let { order, path } = file
        while (!existsSync(path)) {
          const next = this.kept.listAt(path).find(later => later.movedTo && later.order > order)
          if (!next) break
          order = next.order
          path = next.movedTo!
          places.push({ ...file, path, was: NO_FILE, isKept: true })
        }
        return places.filter(({ path }) => existsSync(path)).length > 1
          ? places.map((place): Places => [place])
          : [places]
      })
  }
  /** Loads the text that a file had before a turn, perhaps at another place. */
  private async loadOld(places: Places): Promise<Buffer | null> {
    return await this.kept.load(findOld(places))
  }

  /** Returns the full old and new text of a changed file. Null if the file was changed again after the turn. */
  async readTexts(turnId: string, path: string): Promise<Pick<ChangedFile, 'oldText' | 'newText'> | null> {
    const places = this.listChanges(turnId).find(([file]) => file.path === inRealFolder(path))
    const found = places?.every(({ isKept }) => isKept) ? readFileState(path) : undefined
    if (!places || !found || found.isLarge || found.digest !== places[0].after) return null
    const texts = changedTexts(await this.loadOld(places), found.bytes)
    return (texts.oldText?.length ?? 0) + texts.newText.length <= MAX_WHOLE_TEXTS ? texts : null
  }

  /**
   * Restores files to their state before a turn. If somebody else than the agent may have written in some of them, nothing is
   * restored until the person has decided about each of these.
   */
  async revert(turnId: string, choices: readonly UndoChoice[] = []): Promise<UndoneFiles> {
    await this.requireFolder()
    const listChanged = () =>
      this.listChanges(turnId).filter(places => places.some(file => !this.isRestored(file)))
    const changed = listChanged()
    if (!changed.length) throw new Error('There is nothing to undo: all files are as before the turn.')
    const files: KeptFile[] = []
    const unclear: UnclearFile[] = []
    for (const places of this.listChanges(turnId)) {
      await breathe()
      // A folder in the path may have been replaced by a link since, which could lead out of the project.
      if (!places.every(({ isKept, path }) => isKept && inRealFolder(path) === path)) continue
      const found = places.map(({ path }) => readFileState(path) ?? NOT_KEPT)
      if (found.some(({ isLarge }) => isLarge)) continue
      const now = places.map((file, index) => ({ ...file, after: found[index]!.digest }))
      // No question is needed where nothing is overwritten.
      if (places.some(file => this.findUndone(file)) || now.every(({ after, was }) => after === was)) {
        files.push(...now)
        continue
      }
      const at = Math.max(
        0,
        now.findIndex(({ after }) => after !== NO_FILE),
      )
      const { path } = places[at]!
      const seen = now.map(({ after }) => after).join(' ')
      const isChangedSince = places.some(({ after }, place) => after !== now[place]!.after)
      const choice = choices.find(known => known.path === path && known.seen === seen)
      if (choice?.putsBack ?? !(isChangedSince || places[0].unclear)) files.push(...now)
      else if (!choice) {
        const calls = listCalls(places)
        const change = describeChange(path, await this.loadOld(places), found[at]!.bytes, calls, MAX_TEXT)
        const marks = { isUnreported: !calls.length, isChangedSince }
        unclear.push({ ...change, ...nameOld(places, path), ...marks, seen })
      }
    }
    if (unclear.length) return { unclear, restored: 0, left: [] }
    if (files.some(file => !this.isRestored(file))) await this.replace(turnId, files)
    const left = listChanged().map(([{ path }]) => path)
    return { unclear, restored: changed.length - left.length, left }
  }
  /**
   * Finds the content with a turn's change that the undo of an earlier turn has replaced. The change is no longer in the file then,
   * but the earlier turn's redo would bring it back.
   */
  private findUndone({ order, path }: KeptFile): KeptFile | undefined {
    return this.kept
      .listAt(path)
      .filter(({ includes: [from, to] = [0, 0] }) => from < order && order < to)
      .toSorted((a, b) => a.includes![0] - b.includes![0])
      .at(-1)
  }
  private isRestored(file: KeptFile): boolean {
    const undone = this.findUndone(file)
    return undone ? undone.was === file.was : file.was !== null && isAsBefore(file.path, file.was)
  }
  private async replace(turnId: string, files: readonly KeptFile[]): Promise<void> {
    const id = undoneId(turnId)
    const undone = files.filter(file => this.findUndone(file))
    const present = files.filter(file => !undone.includes(file))
    const staged = await findStaged(present.map(({ path }) => path))
    this.database().transaction(() => {
      // Removes copies that an undo has left when Orvo ended before the turn counted as undone.
      this.kept.remove(id)
      const next = this.kept.nextOrder
      for (const { order, path, was } of present) {
        const state = {
          after: was,
          staged: staged.get(path)?.now,
          includes: [order, next] as [number, number],
        }
        this.kept.add(id, path, readFileState(path)!, state)
      }
    })
    try {
      await this.putBack(
        turnId,
        present.filter(({ after, was }) => after !== was),
      )
    } catch (error) {
      this.kept.remove(id)
      throw error
    }
    this.database().transaction(() => {
      for (const file of undone) {
        const { order, was } = file
        const earlier = this.findUndone(file)!
        // The earlier turn's redo then brings back only what was there before this turn.
        const includes: [number, number] = [order, earlier.includes![1]]
        this.kept.copy(earlier, { ...earlier, turnId: id, after: was, includes })
        this.kept.copy(file, { ...earlier, was, mode: file.mode, staged: undefined })
      }
    })
    const entries = present.flatMap(file => {
      const entry = staged.get(file.path)
      return entry ? [[file.path, file.staged ?? entry.committed] as const] : []
    })
    await this.stage(new Map(entries))
  }
  /** Staging can fail, for example while a commit runs. That is only logged, because the files themselves are restored. */
  private async stage(entries: ReadonlyMap<string, string>): Promise<void> {
    await stageEntries(entries).catch(error =>
      console.error('[ai] what was undone may still be staged:', error),
    )
  }
  /** Restores the changes that an undo has taken back, unless one of the files was changed since. */
  async redo(turnId: string): Promise<void> {
    await this.requireFolder()
    const id = undoneId(turnId)
    const undone = this.kept.list(id)
    if (!undone.length) throw new Error('Orvo has no copy of what was undone.')
    const files = undone.filter(({ path, was }) => !isAsBefore(path, was!))
    const changed = files.filter(({ after, path }) => !isAsBefore(path, after!))
    if (changed.length) throw changedSince(changed.map(({ path }) => this.nameOf(path)))
    await this.putBack(id, files)
    await this.stage(new Map(files.flatMap(({ path, staged }) => (staged ? [[path, staged]] : []))))
    // Without this, the next undo of the turn would add to these copies.
    this.kept.remove(id)
  }
  private async requireFolder(): Promise<void> {
    if (!existsSync(this.folder()))
      throw new Error('Nothing was put back: the folder in which the agent worked is gone.')
    await requireProjectFolder(this.database().documents, this.folder())
  }
  private nameOf(path: string): string {
    return relative(this.folder(), path)
  }
  private async putBack(turnId: string, files: readonly KeptFile[]): Promise<void> {
    const { documents } = this.database()
    const id = this.idOf(turnId)
    const old = files.map(({ path, after, mode, madeFolder }) => {
      const read = () => this.kept.load({ turnId, path })
      return { path, name: this.nameOf(path), now: after!, read, mode, madeFolder }
    })
    await putBackFiles(old, steps => {
      if (steps) documents.put(UNDO, id, { id, steps })
      else documents.delete(UNDO, id)
    })
    for (const { path } of files) lastEdits.set(path, { threadId: null, atMs: Date.now() })
  }
}
