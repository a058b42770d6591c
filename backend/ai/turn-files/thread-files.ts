import { setTimeout as sleep } from 'node:timers/promises'
import type {
  AiTurn,
  PendingPermission,
  TurnFileChanges,
  UndoChoice,
  UndoneFiles,
} from '@shared/ai/session-records.ts'
import type { ToolFiles } from '../../agents/agent-files.ts'
import type { PendingAnswer } from '../../agents/pending-requests.ts'
import { findBranch } from '../../git/branch-of-folder.ts'
import { nameNow } from '../../git/own-switches.ts'
import type { Database } from '../../storage/database.ts'
import { WaitingEdits } from './overtaken-edit.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { TurnFiles } from './turn-files.ts'

/**
 * How long a turn's end waits for the list of changed files. It is usually known at once. If not, it is added to the turn later.
 */
const SUMMARY_MS = 400

/**
 * Runs work on the files' copies, and only logs its errors. Without copies a turn can't be undone, but the agent can go on
 * working.
 */
async function keep<T>(work: () => T | Promise<T>): Promise<T | null> {
  try {
    return await work()
  } catch (error) {
    console.error('[ai] files of a turn could not be kept:', error)
    return null
  }
}

/** Returns the id of the turn to which a list of changes belongs. */
const ownTurnId = ({ id }: TurnFileChanges) => id.replace(/^fc-/, '')

/** Knows which files the turns of a thread have changed, and can undo and redo these changes. */
export class ThreadFiles {
  private readonly files: TurnFiles
  private readonly waiting = new WaitingEdits(() => this.record.view.cwd)
  /** Resolves when the copies for the last turn are made. An agent that begins a turn by itself doesn't wait for them. */
  private copying: Promise<unknown> = Promise.resolve()
  private isTurnRunning = false
  /** The list of changed files that is being made for the last turn. */
  private summarizing: { turnId: string; changes: Promise<TurnFileChanges | null> } | undefined
  /** Resolves when the last undo or redo has ended. */
  private undoing: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly record: ThreadRecord,
    database: () => Database,
  ) {
    this.files = new TurnFiles(database, record.view.threadId, () => record.view.cwd)
  }

  begin(turnId: string): void {
    this.isTurnRunning = true
    this.files.begin(turnId)
  }
  async keepUncommitted(): Promise<void> {
    this.copying = keep(() => this.files.keepUncommitted())
    await this.copying
  }
  note(files: ToolFiles): void {
    void keep(() => this.waiting.note(files))
    void keep(() => this.files.note(files))
  }
  /** Warns once if the edit would undo newer changes. Allowing it again goes ahead. */
  refuseOvertaken(requestId: string, { action, optionId }: PendingAnswer): void {
    const { record } = this
    const asked = record.view.pendingPermissions.find(known => known.requestId === requestId)
    const option = asked?.options.find(({ id }) => id === optionId)
    if (!asked || asked.news || action !== 'accept' || option?.kind.startsWith('reject')) return
    const news = this.waiting.findNews(asked)
    if (!news) return
    record.change(view => {
      const change = (known: PendingPermission) => (known === asked ? { ...known, news } : known)
      view.pendingPermissions = view.pendingPermissions.map(change)
    })
    record.answer()
    throw new Error(news)
  }
  /** Called when the person has allowed a tool call. The agent is only told after this has resolved. */
  async allow(toolId: string): Promise<void> {
    await keep(() => this.waiting.allow(toolId))
  }

  /**
   * Lists the files that a turn has changed. If that takes too long, the result has no list but a function `late`, which adds it
   * to the transcript.
   */
  async summarize(turnId: string): Promise<{ changes: TurnFileChanges | null; late?: () => Promise<void> }> {
    this.isTurnRunning = false
    this.waiting.endTurn()
    // A copy that is made after the comparison would be listed as a change.
    const summary = keep(() => this.copying.then(() => this.files.summarize(turnId)))
    this.summarizing = { turnId, changes: summary }
    const changes = await Promise.race([summary, sleep(SUMMARY_MS, undefined)])
    if (changes !== undefined) return { changes }
    return { changes: null, late: async () => this.show(turnId, await summary) }
  }
  /** Adds the list of changed files to a turn that was interrupted when Orvo ended. */
  async summarizeInterrupted(turnId: string): Promise<void> {
    this.show(turnId, await keep(() => this.files.summarize(turnId)))
    delete this.record.details.openFilesTurn
    this.record.answer()
    this.record.save()
  }
  private show(turnId: string, fileChanges: TurnFileChanges | null): void {
    const index = this.record.view.turns.findIndex(({ id }) => id === turnId)
    const turn = this.record.view.turns[index]
    if (turn && fileChanges) this.record.change(view => (view.turns[index] = { ...turn, fileChanges }))
  }

  private find(turnId: string): AiTurn | undefined {
    return this.record.view.turns.find(({ id }) => id === turnId)
  }
  async readTexts(turnId: string, path: string): ReturnType<TurnFiles['readTexts']> {
    const changes = this.find(turnId)?.fileChanges
    return changes ? this.files.readTexts(ownTurnId(changes), path) : null
  }
  /**
   * Runs one undo or redo after the other. After a double click, the second would delete what the first has kept for a redo. While
   * the agent works, both are refused: it goes on from the files as they are.
   */
  private afterOthers<T>(work: () => Promise<T>): Promise<T> {
    const done = this.undoing.then(async () => {
      if (this.isTurnRunning)
        throw new Error(
          'The agent is changing files just now. Wait for its answer or stop it, then try again.',
        )
      await this.summarizing?.changes
      return await work()
    })
    this.undoing = done.catch(() => {})
    return done
  }
  /**
   * Undoes a turn's file changes. If some files are unclear, nothing is undone, and the person is asked about the returned files
   * first.
   */
  revert(turnId: string, choices?: readonly UndoChoice[]): Promise<UndoneFiles> {
    return this.afterOthers(() => this.undo(turnId, choices))
  }
  private async undo(turnId: string, choices?: readonly UndoChoice[]): Promise<UndoneFiles> {
    if (this.summarizing?.turnId === turnId && !this.find(turnId)?.fileChanges)
      this.show(turnId, await this.summarizing.changes)
    const changes = this.find(turnId)?.fileChanges
    if (!changes) throw new Error('Of this turn no changes are known that could be undone.')
    if (changes.reverted) return { unclear: [], restored: 0, left: [] }
    const undone = await this.files.revert(ownTurnId(changes), choices)
    const { branch, completedAtMs } = changes
    const { cwd } = this.record.view
    if (undone.unclear.length && branch && nameNow(cwd, branch, completedAtMs) !== findBranch(cwd))
      return { ...undone, otherBranch: branch }
    if (undone.restored) {
      const fileList = changes.fileList.map(file => ({ ...file, isLeft: undone.left.includes(file.path) }))
      this.show(turnId, { ...changes, fileList, reverted: true })
    }
    return undone
  }
  redo(turnId: string): Promise<void> {
    return this.afterOthers(async () => {
      const changes = this.find(turnId)?.fileChanges
      if (!changes?.reverted) return
      await this.files.redo(ownTurnId(changes))
      this.show(turnId, { ...changes, reverted: false })
    })
  }
}
