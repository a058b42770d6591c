import { existsSync } from 'node:fs'
import { dirname, relative } from 'node:path'
import { setImmediate as breathe } from 'node:timers/promises'
import type {
  ChangedFile,
  TurnFileChanges,
  UnclearFile,
  UndoChoice,
  UndoneFiles,
} from '@shared/ai/session-records.ts'
import { sumFileChanges } from '@shared/ai/turn-file-changes.ts'
import { inRealFolder } from '@system/places.ts'
import { findBranch } from '../../git/branch-of-folder.ts'
import type { Database } from '../../storage/database.ts'
import { requireProjectFolder } from '../../workspace/project-folder.ts'
import { findCheckedOutCommit, readCommittedFile } from './committed-files.ts'
import { changedTexts, describeChange, describeUnknown } from './describe-change.ts'
import { explainsChange } from './explains-change.ts'
import { type FileState, isAsBefore, isLinkDigest, NO_FILE, NOT_KEPT, readFileState } from './file-state.ts'
import type { KeptFile } from './kept-files.ts'
import { changedSince, putBackFiles, settleUndo, type UndoStep } from './put-back-files.ts'
import { findStaged, stageEntries } from './staged-files.ts'
import { isToolCall, lastEdits, MAX_WHOLE_TEXTS, TurnRecord } from './turn-record.ts'

/** Limit for the texts of all changed files of a turn, because they are sent to the page with the thread. */
const MAX_TEXTS = 1_000_000
const MAX_TEXT = 16_000

/** Id under which the files that an undo has replaced are kept, so that it can be redone. */
const undoneId = (turnId: string) => `undone:${turnId}`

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

/** A changed file, and its former place if the turn has renamed it. */
type Places = [KeptFile, ...KeptFile[]]
const listCalls = (places: Places) => [...new Set(places.flatMap(({ toolIds }) => toolIds))]
/** Finds the place at which a file was before the turn. */
const findOld = (places: Places): KeptFile => places.find(({ was }) => was !== NO_FILE) ?? places[0]
function nameOld(places: Places, path = places[0].path): Pick<ChangedFile, 'oldPath'> {
  const old = findOld(places)
  return old.path === path || old.was === NO_FILE ? {} : { oldPath: old.path }
}
const isOf = (turnId: string) => (file: KeptFile) => file.turnId === turnId
const isRestored = ({ path, was }: KeptFile): boolean => was !== null && isAsBefore(path, was)
/** Tells if nothing is lost when an older text replaces a file: it doesn't exist, or git has its text. */
async function isNoLoss(path: string, { digest }: FileState): Promise<boolean> {
  if (digest === NO_FILE) return true
  const checkout = await findCheckedOutCommit(dirname(path)).catch(() => null)
  return checkout !== null && (await readCommittedFile(checkout, path)).digest === digest
}

/**
 * Lists, undoes and redoes what turns have changed. Turns that have changed the same file are undone from the last to the first, and
 * redone from the first to the last. So an undo only ever restores what it has found.
 */
export class TurnFiles extends TurnRecord {
  /** Lists all files that have changed since a turn began, also those that the agent hasn't reported. Null if there are none. */
  async summarize(turnId: string): Promise<TurnFileChanges | null> {
    const record = await this.complete(turnId)
    if (!record) return null
    const { told, unlisted } = record
    const changes = this.listChanges(turnId)
    const maxText = Math.min(MAX_TEXT, Math.floor(MAX_TEXTS / Math.max(1, changes.length)))
    const fileList: ChangedFile[] = []
    for (const places of changes.toSorted((a, b) => +!listCalls(a).length - +!listCalls(b).length)) {
      await breathe()
      const [{ after, path }] = places
      const [before, found] = [await this.loadOld(places), readFileState(path)]
      const calls = listCalls(places)
      const isExplained = told(...places.map(file => file.path)).some(diffs =>
        explainsChange(before.bytes, found?.bytes ?? null, diffs),
      )
      // Restoring a file that the agent has deleted overwrites nothing, so no question is needed.
      const unclear = !isExplained && !(calls.length && after === NO_FILE)
      for (const file of places) this.kept.change({ ...file, unclear })
      const toolCallIds = calls.filter(isToolCall)
      const change =
        found && !found.isLarge && places.every(({ isKept }) => isKept)
          ? await describeChange(path, before, found, toolCallIds, maxText)
          : describeUnknown(path, found?.digest === NO_FILE, toolCallIds)
      fileList.push({ ...change, ...nameOld(places), ...(!calls.length && { isUnreported: true }) })
    }
    if (!fileList.length && !unlisted) return null
    const sum = { ...sumFileChanges(turnId, fileList, Date.now()), branch: findBranch(this.folder()) }
    return unlisted ? { ...sum, filesChanged: fileList.length || unlisted, unlisted } : sum
  }
  private listChanges(turnId: string): Places[] {
    const files = this.kept.list(turnId)
    return files
      .filter(({ movedTo }) => !movedTo)
      .flatMap(file => {
        const places: Places = [file, ...files.filter(({ movedTo }) => movedTo === file.path)]
        // If there is a new file at the former place, the two places count as separate changes.
        return places.filter(({ path }) => existsSync(path)).length > 1
          ? places.map((place): Places => [place])
          : [places]
      })
  }
  /** Loads the text that a file had before a turn, perhaps at another place. */
  private async loadOld(places: Places): Promise<Pick<FileState, 'bytes' | 'digest'>> {
    const old = findOld(places)
    return { bytes: await this.kept.load(old), digest: old.was ?? '' }
  }

  /** Returns the full old and new text of a changed file. Null if the file was changed again after the turn. */
  async readTexts(turnId: string, path: string): Promise<Pick<ChangedFile, 'oldText' | 'newText'> | null> {
    const places = this.listChanges(turnId).find(([file]) => file.path === inRealFolder(path))
    const found = places?.every(({ isKept }) => isKept) ? readFileState(path) : undefined
    if (!places || !found || found.isLarge || found.digest !== places[0].after) return null
    const texts = await changedTexts(path, await this.loadOld(places), found)
    return (texts.oldText?.length ?? 0) + texts.newText.length <= MAX_WHOLE_TEXTS ? texts : null
  }

  /**
   * Restores files to their state before a turn. If somebody else than the agent may have written in some of them, nothing is
   * restored until the person has decided about each of these.
   */
  async revert(turnId: string, choices: readonly UndoChoice[] = []): Promise<UndoneFiles> {
    await this.requireFolder()
    const listChanged = () => this.listChanges(turnId).filter(places => !places.every(isRestored))
    const changed = listChanged()
    if (!changed.length) throw new Error('There is nothing to undo: all listed files are as before the turn.')
    const overtaken = changed.flat().filter(file => this.isOvertaken(file))
    if (overtaken.length) throw this.changedSince(overtaken, 'Undo the later turn first')
    const files: KeptFile[] = []
    const unclear: UnclearFile[] = []
    for (const places of changed) {
      await breathe()
      // A folder in the path may have been replaced by a link since, which could lead out of the project.
      if (!places.every(({ isKept, path }) => isKept && inRealFolder(path) === path)) continue
      const found = places.map(({ path }) => readFileState(path) ?? NOT_KEPT)
      if (found.some(({ isLarge }) => isLarge)) continue
      const at = Math.max(
        0,
        found.findIndex(({ digest }) => digest !== NO_FILE),
      )
      const { path } = places[at]!
      const seen = found.map(({ digest }) => digest).join(' ')
      const isChangedSince = places.some(({ after }, place) => after !== found[place]!.digest)
      const choice = choices.find(known => known.path === path && known.seen === seen)
      if (choice?.putsBack ?? !(isChangedSince || places[0].unclear))
        files.push(...places.map((file, place) => ({ ...file, after: found[place]!.digest })))
      else if (!choice) {
        const calls = listCalls(places)
        const old = await this.loadOld(places)
        const change = await describeChange(path, old, found[at]!, calls, MAX_TEXT)
        const isOnlyMoved = places.length > 1 && old.digest === found[at]!.digest
        const losesNothing = !isChangedSince && (isOnlyMoved || (await isNoLoss(path, found[at]!)))
        const marks = { isUnreported: !calls.length, isChangedSince, losesNothing }
        unclear.push({ ...change, ...nameOld(places, path), ...marks, seen })
      }
    }
    if (unclear.length) return { unclear, restored: 0, left: [] }
    if (files.length) await this.replace(turnId, files)
    const left = listChanged().map(([{ path }]) => path)
    return { unclear, restored: changed.length - left.length, left }
  }
  /** Tells if a later turn has changed a file, and can still be undone. */
  private isOvertaken({ after, path, turnId }: KeptFile): boolean {
    const later = this.kept.listTurnsAt(path).filter((_, at, all) => at > all.findIndex(isOf(turnId)))
    return (
      readFileState(path)?.digest !== after && later.some(file => file.isKept && !this.isUndone(file.turnId))
    )
  }
  private isUndone(turnId: string): boolean {
    return this.kept.list(undoneId(turnId)).length > 0
  }
  private async replace(turnId: string, files: readonly KeptFile[]): Promise<void> {
    const id = undoneId(turnId)
    const staged = await findStaged(files.map(({ path }) => path))
    this.database().transaction(() => {
      // Removes copies that an undo has left when Orvo ended before the turn counted as undone.
      this.kept.remove(id)
      for (const { path, was } of files)
        this.kept.add(id, path, readFileState(path)!, { after: was, staged: staged.get(path)?.now })
    })
    try {
      await this.putBack(
        turnId,
        files.filter(({ after, was }) => after !== was),
      )
    } catch (error) {
      this.kept.remove(id)
      throw error
    }
    const entries = files.flatMap(file => {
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
    const files = undone.filter(file => !isRestored(file))
    const changed = files.filter(({ after, path }) => !isAsBefore(path, after!))
    if (changed.length) {
      const isUndoneBefore = changed.some(({ path }) => {
        const turns = this.kept.listTurnsAt(path)
        return turns.slice(0, turns.findIndex(isOf(turnId))).some(file => this.isUndone(file.turnId))
      })
      throw this.changedSince(changed, isUndoneBefore ? 'Redo the earlier turn first' : undefined)
    }
    await this.putBack(id, files)
    await this.stage(new Map(files.flatMap(({ path, staged }) => (staged ? [[path, staged]] : []))))
    this.kept.remove(id)
  }
  private changedSince(files: readonly KeptFile[], remedy?: string): Error {
    return changedSince(
      files.map(({ path }) => this.nameOf(path)),
      remedy,
    )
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
    const old = files.map(({ path, after, mode, madeFolder, was }) => {
      const name = this.nameOf(path)
      const read = async () => {
        const bytes = await this.kept.load({ turnId, path })
        // Without this, a file whose copy was removed would be deleted, like one that is new.
        if (!bytes && was !== NO_FILE)
          throw new Error(`Nothing was put back: Orvo no longer has the copy of ${name}.`)
        return bytes
      }
      return { path, name, now: after!, read, mode, madeFolder, wasLink: isLinkDigest(was ?? '') }
    })
    await putBackFiles(old, steps => {
      if (steps) documents.put(UNDO, id, { id, steps })
      else documents.delete(UNDO, id)
    })
    for (const { path } of files) lastEdits.set(path, { threadId: null, atMs: Date.now() })
  }
}
