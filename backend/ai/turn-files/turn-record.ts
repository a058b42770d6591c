import { existsSync, lstatSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { setImmediate as breathe } from 'node:timers/promises'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { isPathInside } from '@shared/paths.ts'
import { toRealPath } from '@system/places.ts'
import { type ToolFiles, WRITE_PREFIX } from '../../agents/agent-files.ts'
import type { Database } from '../../storage/database.ts'
import {
  type Checkout,
  findCheckouts,
  listChangedFiles,
  readCommittedFile,
  wasIgnored,
} from './committed-files.ts'
import { explainsChange, findOldText, hasSameLines, isRenamed } from './explains-change.ts'
import {
  canRun,
  digestOf,
  isAsBefore,
  MAX_KEPT,
  NO_FILE,
  NOT_KEPT,
  readFileState,
  toFileState,
} from './file-state.ts'
import { type KeptFile, KeptFiles } from './kept-files.ts'
import { listStaged } from './staged-files.ts'

/** Kinds of tool calls that change the files that they name, and kinds that change no files. */
export const EDITS = ['edit', 'delete', 'move']
export const READS = ['read', 'search', 'think', 'fetch', 'switch_mode']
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
export const isToolCall = (toolId: string) => !toolId.startsWith(WRITE_PREFIX)

/** Length above which a file's whole text is neither shown in a conversation nor compared with what the agent has seen. */
export const MAX_WHOLE_TEXTS = 500_000

/**
 * For each file, the thread whose agent has edited it last, or null after an undo. Turns of other threads don't list that edit as
 * their own, and running turns don't list the undo.
 */
export const lastEdits = new Map<string, { threadId: string | null; atMs: number }>()

function missingFolder(path: string): string | undefined {
  let missing: string | undefined
  for (let folder = dirname(path); !existsSync(folder); folder = dirname(folder)) missing = folder
  return missing
}

const CHECKOUT = 'turn-checkout'
/** Returns the edits of the given files that the agent has reported in a turn. */
export type ToldEdits = (...paths: string[]) => FileDiff[][]

/** Records for each file that a turn changes what it was before, and where it has gone. */
export class TurnRecord {
  protected readonly kept: KeptFiles
  private turnId = ''
  private beganMs = 0
  /** The agent's reports in this turn, by the tool calls' ids, in the order in which the calls have ended. */
  private reports = new Map<string, Report>()
  /** Contents of the files that the agent has named in this turn, at the time of the latest event about them. */
  private seen = new Map<string, Buffer | null>()

  constructor(
    protected readonly database: () => Database,
    private readonly threadId: string,
    protected readonly folder: () => string,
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
      const unknown: string[] = []
      for (const path of files) {
        await breathe()
        // A file that can't be read now may be readable later, and its committed text would then pass for the old one.
        const found = readFileState(path, Math.min(MAX_KEPT, room)) ?? NOT_KEPT
        // An agent may begin a turn by itself, and name the file before this copy is made.
        const isNamed = this.kept.find(turnId, path) !== undefined
        if (!isNamed) this.kept.add(turnId, path, found, { staged: staged.get(path)?.now })
        if (isNamed || found.isLarge) unknown.push(path)
        room -= found.bytes?.length ?? 0
      }
      checkouts.push({ ...checkout, unknown })
    }
    this.database().documents.put(CHECKOUT, this.idOf(turnId), checkouts)
  }
  protected idOf(turnId: string): string {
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
   * Adds the old text to the report of a file that was written whole. Many agents leave it out. If the file is
   * written already, it is the text that was there at the latest event about this file.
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
    if (known?.isKept || known?.toolIds.length) return this.kept.change({ ...known, toolIds })
    const found = readFileState(path)
    // Some agents name a file only after they have written it, so this may not be the old content.
    if (found)
      this.kept.add(this.turnId, path, found, { was: null, madeFolder: missingFolder(path), toolIds })
  }

  /**
   * Completes the record of a turn that has ended. Returns the reported edits, and how many changed files are left out. Null if the
   * agent has only read.
   */
  protected async complete(turnId: string): Promise<{ told: ToldEdits; unlisted: number } | null> {
    // The reports are only in memory, so they are missing for a turn that was interrupted when Orvo ended.
    const reports = turnId === this.turnId ? [...this.reports] : null
    if (reports?.every(([, { kind }]) => READS.includes(kind ?? ''))) {
      this.kept.remove(turnId)
      this.database().documents.delete(CHECKOUT, this.idOf(turnId))
      return null
    }
    const told: ToldEdits = (...paths) => this.listReports(paths, reports ?? [])
    this.seen.clear()
    const unlisted = await this.keepCommitted(turnId)
    for (const file of this.kept.list(turnId)) {
      await breathe()
      await this.settle(file, told(file.path))
    }
    await this.joinRenamed(turnId, told)
    this.kept.removeOldest()
    return { told, unlisted }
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
      if (was !== null || isIgnored || checkout.isCrowded || checkout.unknown?.includes(path)) continue
      const committed = await readCommittedFile(checkout, path)
      // Git lists no change of a file that is marked with `git update-index --skip-worktree`.
      if (!isChanged && !hasSameLines(readFileState(path)?.bytes ?? null, committed.bytes)) continue
      // The copy is preferred if it has the same text, because its line ends may differ from those that git writes.
      const copy = await this.kept.load(file)
      // The copy's rights are kept, too, unless a command has changed them before the agent named the file.
      const mode = canRun(file.mode) === canRun(committed.mode) ? file.mode : committed.mode
      if (hasSameLines(copy, committed.bytes)) this.kept.change({ ...file, was: digestOf(copy, mode), mode })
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
    return (lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0) >= this.beganMs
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
      was = digestOf(old, mode)
      this.kept.add(turnId, path, toFileState(old, mode), { ...file, was, after })
    } else this.kept.change({ ...file, after })
    const isUnchanged = was !== null && isAsBefore(path, was)
    if (!found || isUnchanged || (!toolIds.length && this.isEditedByOther(path)))
      this.kept.remove(turnId, path)
  }
  /** Finds files that the turn has renamed. Git doesn't know that of files that were never committed. */
  private async joinRenamed(turnId: string, told: ToldEdits): Promise<void> {
    const files = this.kept.list(turnId)
    const gone = new Set(files.filter(({ after, was }) => after === NO_FILE && was !== null))
    const made = gone.size ? files.filter(({ was }) => was === NO_FILE) : []
    const old = new Map<KeptFile, Buffer | null>()
    for (const file of gone) old.set(file, await this.kept.load(file))
    for (const { after, path } of made) {
      await breathe()
      const bytes = readFileState(path)?.bytes
      // A moved file of which there is no copy is recognised by its size and time. If it counted as new, "Undo" would delete it.
      const isMoved = ({ isKept, was }: KeptFile) => was === after || (!isKept && isAsBefore(path, was!))
      const isSame = (file: KeptFile) =>
        file.isKept && isRenamed(old.get(file)!, bytes!, told(file.path, path))
      const from = [...gone].find(isMoved) ?? (bytes ? [...gone].find(isSame) : undefined)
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
}
