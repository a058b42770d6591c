import { existsSync } from 'node:fs'
import { relative } from 'node:path'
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

interface Place extends KeptFile {
  /** For a place to which a later turn has moved the file: the changes recorded after this one are the file's. */
  since?: number
}
/** A changed file, and its other places before the turn and after later ones, if it was renamed. */
type Places = [Place, ...Place[]]
const listCalls = (places: Places) => [...new Set(places.flatMap(({ toolIds }) => toolIds))]
/** Finds the place at which a file was before the turn. */
const findOld = (places: Places): KeptFile => places.find(({ was }) => was !== NO_FILE) ?? places[0]
function nameOld(places: Places, path = places[0].path): Pick<ChangedFile, 'oldPath'> {
  const old = findOld(places)
  return old.path === path || old.was === NO_FILE ? {} : { oldPath: old.path }
}

/**
 * Lists and undoes what turns have changed. Files are followed through all turns of a thread: a later one may have renamed them, and
 * an earlier one may be undone already.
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
          ? describeChange(path, before, found, toolCallIds, maxText)
          : describeUnknown(path, toolCallIds)
      fileList.push({ ...change, ...nameOld(places), ...(!calls.length && { isUnreported: true }) })
    }
    if (!fileList.length && !unlisted) return null
    const sum = { ...sumFileChanges(turnId, fileList, Date.now()), branch: findBranch(this.folder()) }
    return unlisted ? { ...sum, filesChanged: fileList.length || unlisted, unlisted } : sum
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
          // If the file was deleted here, a later move from this path was that of another file.
          const next = this.kept.listAt(path).find(gone => gone.after === NO_FILE && gone.order >= order)
          const made = next?.movedTo && this.kept.find(next.turnId, next.movedTo)
          if (!made) break
          ;({ order, path } = made)
          // A later turn may have renamed the file back.
          if (places.every(known => known.path !== path))
            places.push({ ...file, path, order, since: order - 1, was: NO_FILE, isKept: true })
        }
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
    const texts = changedTexts(await this.loadOld(places), found)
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
    if (!changed.length) throw new Error('There is nothing to undo: all listed files are as before the turn.')
    const files: Place[] = []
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
        const change = describeChange(path, await this.loadOld(places), found[at]!, calls, MAX_TEXT)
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
  private async replace(turnId: string, files: readonly Place[]): Promise<void> {
    const id = undoneId(turnId)
    const undone = files.filter(file => this.findUndone(file))
    const present = files.filter(file => !undone.includes(file))
    const staged = await findStaged(present.map(({ path }) => path))
    this.database().transaction(() => {
      // Removes copies that an undo has left when Orvo ended before the turn counted as undone.
      this.kept.remove(id)
      const next = this.kept.nextOrder
      for (const { order, path, since = order, was } of present) {
        const state = {
          after: was,
          staged: staged.get(path)?.now,
          includes: [since, next] as [number, number],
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
      // Changes that a running turn makes from now on come after this undo. Otherwise, they would count as undone with it.
      for (const { path } of present) {
        const running = this.findRunning(path)
        if (running) this.kept.moveToEnd(running)
      }
      for (const file of undone) {
        const { order, since = order, was } = file
        const earlier = this.findUndone(file)!
        // The earlier turn's redo then brings back only what was there before this turn.
        const includes: [number, number] = [since, earlier.includes![1]]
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
    if (changed.length) {
      const isUndoneBefore = changed.some(({ path }) => {
        const file = this.kept.find(turnId, path)
        return file && this.findUndone(file)
      })
      const names = changed.map(({ path }) => this.nameOf(path))
      throw changedSince(names, isUndoneBefore ? 'Redo the earlier turn first' : undefined)
    }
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
  /** Finds the change that a running turn makes at a path. */
  private findRunning(path: string): KeptFile | undefined {
    return this.kept.listAt(path).find(({ after }) => after === null)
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
    for (const { path } of files) {
      lastEdits.set(path, { threadId: null, atMs: Date.now() })
      // For a turn that runs meanwhile, this is the old content now.
      const running = this.findRunning(path)
      const found = readFileState(path)
      if (running && found) this.kept.add(running.turnId, path, found, { ...running, was: found.digest })
    }
  }
}
