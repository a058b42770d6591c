import { existsSync } from 'node:fs'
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
import { requireProjectFolder } from '../../workspace/project-folder.ts'
import {
  type Checkout,
  findCheckout,
  listChangedFiles,
  listIgnored,
  readCommittedFile,
} from './committed-files.ts'
import { changedTexts, describeChange, describeUnknown } from './describe-change.ts'
import { explainsChange, hasSameLines } from './explains-change.ts'
import { isAsBefore, MAX_KEPT, NO_FILE, readFileState } from './file-state.ts'
import { type KeptFile, KeptFiles } from './kept-files.ts'
import { changedSince, putBackFiles, settleUndo, type UndoStep } from './put-back-files.ts'
import { noteStagedFiles } from './staged-files.ts'

/** Kinds of tool calls that change the files that they name, and kinds that change no files. */
const EDITS = ['edit', 'delete', 'move']
const READS = ['read', 'search', 'think', 'fetch', 'switch_mode']
/** Limit for the texts of all changed files of a turn, because they are sent to the page with the thread. */
const MAX_TEXTS = 1_000_000
const MAX_TEXT = 16_000
/** Length above which a file's whole text isn't shown in a conversation. */
const MAX_WHOLE_TEXTS = 500_000
/**
 * Limits for the uncommitted files that are copied when a turn begins. A larger file is listed if it changes, but can't be
 * restored.
 */
const MAX_UNCOMMITTED = 2000
const MAX_UNCOMMITTED_BYTES = 20 * 1024 * 1024
/**
 * Number of changed files, not named by the agent, above which they are only counted. Usually, only a switch of the branch changes
 * more.
 */
const MAX_UNREPORTED = 200

/** An agent's report about a tool call: its kind, and the edits that it made. */
interface Report extends Pick<ToolFiles, 'kind' | 'diffs' | 'failed'> {
  /** Old text of a file that the agent writes through Orvo. Such a call contains only the new text. */
  written?: string | null
}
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
export async function settleUndos({ documents }: Database): Promise<void> {
  for (const { id, steps } of documents.list<{ id: string; steps: UndoStep[] }>(UNDO)) {
    await settleUndo(steps).catch(error =>
      console.error('[ai] an undo that was cut could not be settled:', error),
    )
    documents.delete(UNDO, id)
  }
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
  }
  /** Copies the uncommitted files, because git couldn't restore them. Called before the agent gets its prompt. */
  async keepUncommitted(): Promise<void> {
    const { turnId } = this
    const folder = this.folder()
    const checkout = (await findCheckout(folder)) ?? { root: toRealPath(folder), commit: null }
    const [paths, ignored] = await Promise.all([listChangedFiles(checkout), listIgnored(checkout)])
    if (!paths || paths.length > MAX_UNCOMMITTED) return
    let room = MAX_UNCOMMITTED_BYTES
    for (const path of paths) {
      await breathe()
      const found = readFileState(path, Math.min(MAX_KEPT, room))
      // An agent may begin a turn by itself, and name the file before this copy is made.
      if (found && !this.kept.find(turnId, path)) this.kept.add(turnId, path, found)
      room -= found?.bytes?.length ?? 0
    }
    this.database().documents.put(CHECKOUT, this.idOf(turnId), { ...checkout, ignored })
  }
  private idOf(turnId: string): string {
    return `${this.threadId}:${turnId}`
  }

  note({ toolId, kind, paths, diffs, ended, failed }: ToolFiles): void {
    const known = this.reports.get(toolId)
    const written = known || isToolCall(toolId) ? known?.written : readFileState(paths[0]!)?.bytes?.toString()
    // Later events of a call leave out what earlier ones contained.
    const report: Report = {
      kind: kind ?? known?.kind ?? null,
      diffs: diffs.length
        ? diffs.map(diff => ({ ...diff, oldText: diff.oldText ?? written ?? null }))
        : (known?.diffs ?? []),
      failed,
      written,
    }
    if (ended) this.reports.delete(toolId)
    this.reports.set(toolId, report)
    if (!report.diffs.length && !EDITS.includes(report.kind ?? '')) return
    for (const path of new Set(paths.map(name => this.resolve(name)))) this.keepNamed(toolId, path)
  }
  private resolve(name: string): string {
    return toRealPath(resolve(this.folder(), name))
  }
  private keepNamed(toolId: string, path: string): void {
    lastEdits.set(path, { threadId: this.threadId, atMs: Date.now() })
    const known = this.kept.find(this.turnId, path)
    if (known?.toolIds.includes(toolId)) return
    const toolIds = [...(known?.toolIds ?? []), toolId]
    if (known) return this.kept.change(this.turnId, { ...known, toolIds })
    const found = readFileState(path)
    if (found)
      this.kept.add(this.turnId, path, found, { isLate: true, madeFolder: missingFolder(path), toolIds })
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
    const unlisted = await this.keepCommitted(turnId)
    const files = this.kept.list(turnId).toSorted((a, b) => +!a.toolIds.length - +!b.toolIds.length)
    const maxText = Math.min(MAX_TEXT, Math.floor(MAX_TEXTS / Math.max(1, files.length)))
    const fileList: ChangedFile[] = []
    for (const file of files) {
      await breathe()
      const { path, toolIds } = file
      const found = readFileState(path)
      const before = await this.kept.load(turnId, path)
      const told = this.listReports(path, reports ?? [])
      const isExplained = told.some(diffs => explainsChange(before, found?.bytes ?? null, diffs))
      const isUnchanged = isAsBefore(path, file.was)
      // The agent may have written before it named the file, so the old content is unknown.
      const mayBeOld = isExplained || found?.digest === NO_FILE || (isUnchanged && !told.length)
      const isMissed = file.isLate && !mayBeOld
      if (!found || (isUnchanged && !isMissed) || (!toolIds.length && this.isEditedByOther(path))) {
        this.kept.remove(turnId, path)
        continue
      }
      const lost = file.lost || isMissed
      // Restoring a file that the agent has deleted overwrites nothing, so no question is needed.
      const unclear = !isExplained && !(toolIds.length && found.digest === NO_FILE)
      this.kept.change(turnId, { ...file, lost, was: isMissed ? '' : file.was, after: found.digest, unclear })
      const toolCallIds = toolIds.filter(isToolCall)
      const change =
        lost || found.isLarge
          ? describeUnknown(path, toolCallIds)
          : describeChange(path, before, found.bytes, toolCallIds, maxText)
      fileList.push(toolIds.length ? change : { ...change, isUnreported: true })
    }
    if (!fileList.length) return null
    return { ...sumFileChanges(turnId, fileList, Date.now()), ...(unlisted && { unlisted }) }
  }
  /**
   * Adds files that have changed since the commit at the turn's beginning, with their committed content. Returns how many are left
   * out.
   */
  private async keepCommitted(turnId: string): Promise<number> {
    const { documents } = this.database()
    const checkout = documents.get<Checkout>(CHECKOUT, this.idOf(turnId))
    if (!checkout) return 0
    const changed = new Set(await listChangedFiles(checkout))
    for (const file of this.kept.list(turnId)) {
      const { path } = file
      const isChanged = changed.delete(path)
      if (!file.isLate || !isPathInside(path, checkout.root)) continue
      const committed = await readCommittedFile(checkout, path)
      const isAsCommitted = () => hasSameLines(readFileState(path)?.bytes ?? null, committed.bytes)
      // Git lists no change of files that it ignores, that belong to a nested repository, or that are marked with `git update-index
      // --skip-worktree`. Their old content is only in the copy.
      if (!isChanged && !(committed.bytes && isAsCommitted())) continue
      // The copy is preferred if it has the same text, because its line ends may differ from those that git writes.
      const copy = await this.kept.load(turnId, path)
      if (hasSameLines(copy, committed.bytes)) this.kept.change(turnId, { ...file, isLate: false })
      else this.kept.add(turnId, path, committed, { ...file, isLate: false })
    }
    documents.delete(CHECKOUT, this.idOf(turnId))
    const unreported = [...changed].filter(path => !this.isEditedByOther(path))
    if (unreported.length > MAX_UNREPORTED) return unreported.length
    for (const path of unreported) this.kept.add(turnId, path, await readCommittedFile(checkout, path))
    return 0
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
  private listReports(path: string, reports: readonly [string, Report][]): FileDiff[][] {
    const told = [true, false].map(isCall =>
      reports
        .filter(([id, { failed }]) => isToolCall(id) === isCall && !failed)
        .flatMap(([, { diffs }]) => diffs.filter(diff => this.resolve(diff.path) === path)),
    )
    return told.filter(diffs => diffs.length)
  }

  /** Returns the full old and new text of a changed file. Null if the file was changed again after the turn. */
  async readTexts(turnId: string, path: string): Promise<Pick<ChangedFile, 'oldText' | 'newText'> | null> {
    const file = this.kept.find(turnId, inRealFolder(path))
    const found = !file || file.lost ? undefined : readFileState(path)
    if (!found || found.isLarge || found.digest !== file?.after) return null
    const texts = changedTexts(await this.kept.load(turnId, path), found.bytes)
    return (texts.oldText?.length ?? 0) + texts.newText.length <= MAX_WHOLE_TEXTS ? texts : null
  }

  /**
   * Restores files to their state before a turn. If somebody else than the agent may have written in some of them, nothing is
   * restored until the person has decided about each of these.
   */
  async revert(turnId: string, choices: readonly UndoChoice[] = []): Promise<UndoneFiles> {
    await this.requireFolder()
    const listChanged = () => this.kept.list(turnId).filter(({ path, was }) => !isAsBefore(path, was))
    const changed = listChanged()
    if (!changed.length) throw new Error('There is nothing to undo: all files are as before the turn.')
    const files: KeptFile[] = []
    const unclear: UnclearFile[] = []
    for (const file of changed) {
      await breathe()
      const { after, lost, path, toolIds } = file
      const found = readFileState(path)
      // A folder in the path may have been replaced by a link since, which could lead out of the project.
      if (lost || !found || found.isLarge || inRealFolder(path) !== path) continue
      const seen = found.digest
      const choice = choices.find(known => known.path === path && known.seen === seen)
      if (choice?.putsBack ?? (!file.unclear && seen === after)) files.push({ ...file, after: seen })
      else if (!choice) {
        const before = await this.kept.load(turnId, path)
        const change = describeChange(path, before, found.bytes, toolIds, MAX_TEXT)
        unclear.push({ ...change, seen, isUnreported: !toolIds.length })
      }
    }
    if (unclear.length) return { unclear, restored: 0, left: [] }
    if (files.length) await this.replace(turnId, files)
    const left = listChanged().map(({ path }) => path)
    return { unclear, restored: changed.length - left.length, left }
  }
  private async replace(turnId: string, files: readonly KeptFile[]): Promise<void> {
    const id = undoneId(turnId)
    this.database().transaction(() => {
      // Removes copies that a failed undo has left.
      this.kept.remove(id)
      for (const { path, was } of files) this.kept.add(id, path, readFileState(path)!, { after: was })
    })
    const paths = files.map(({ path }) => path)
    const stageAgain = await noteStagedFiles(this.folder(), paths)
    await this.putBack(turnId, files)
    // Staging can fail, for example while a commit runs. That is only logged, because the files themselves are restored.
    await stageAgain().catch(error => console.error('[ai] what was undone may still be staged:', error))
  }
  /** Restores the changes that an undo has taken back, unless one of the files was changed since. */
  async redo(turnId: string): Promise<void> {
    await this.requireFolder()
    const id = undoneId(turnId)
    const undone = this.kept.list(id)
    if (!undone.length) throw new Error('Orvo has no copy of what was undone.')
    const files = undone.filter(({ path, was }) => !isAsBefore(path, was))
    const changed = files.filter(({ after, path }) => !isAsBefore(path, after!))
    if (changed.length) throw changedSince(changed.map(({ path }) => this.nameOf(path)))
    await this.putBack(id, files)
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
      const read = () => this.kept.load(turnId, path)
      return { path, name: this.nameOf(path), now: after!, read, mode, madeFolder }
    })
    await putBackFiles(old, steps => {
      if (steps) documents.put(UNDO, id, { id, steps })
      else documents.delete(UNDO, id)
    })
    for (const { path } of files) lastEdits.set(path, { threadId: null, atMs: Date.now() })
  }
}
