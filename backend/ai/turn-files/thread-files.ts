import { setTimeout as sleep } from 'node:timers/promises'
import { relative } from 'node:path'
import type { AiTurn, ChangedFile, PendingPermission, TurnFileChanges } from '@shared/ai/session-records.ts'
import { turnFileChanges } from '@shared/ai/turn-file-changes.ts'
import type { ToolFiles } from '../../agents/agent-files.ts'
import type { PendingAnswer } from '../../agents/pending-requests.ts'
import type { Database } from '../../storage/database.ts'
import { WaitingEdits } from '../overtaken-edit.ts'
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
  /** The list of changed files that is being made for the last turn. */
  private summarizing: { turnId: string; changes: Promise<TurnFileChanges | null> } | undefined

  constructor(
    private readonly record: ThreadRecord,
    database: () => Database,
  ) {
    this.files = new TurnFiles(database, record.view.threadId, () => record.view.cwd)
  }

  begin(turnId: string): void {
    this.files.begin(turnId)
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
    await keep(() => this.files.allow(toolId))
  }

  /**
   * Lists the files that a turn has changed. If that takes too long, the result has no list but a function `late`, which adds it
   * to the transcript.
   */
  async summarize(turnId: string): Promise<{ changes: TurnFileChanges | null; late?: () => Promise<void> }> {
    this.waiting.endTurn()
    const turn = this.find(turnId)
    const summary = keep(() => this.files.summarize(turnId, turn && turnFileChanges(turn)?.fileList))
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
  async revert(turnId: string): Promise<void> {
    if (this.summarizing?.turnId === turnId && !this.find(turnId)?.fileChanges)
      this.show(turnId, await this.summarizing.changes)
    const turn = this.find(turnId)
    if (!turn?.fileChanges) throw new Error('Of this turn no changes are known that could be undone.')
    if (turn.fileChanges.reverted) return
    const ownId = ownTurnId(turn.fileChanges)
    const { restored, left } = await this.files.revert(ownId)
    if (!left.length) return this.show(turnId, { ...turn.fileChanges, reverted: true })
    if (restored) {
      const isLeft = ({ path }: ChangedFile) => left.includes(relative(this.record.view.cwd, path))
      const fileList = turn.fileChanges.fileList.map(file => ({ ...file, isLeft: isLeft(file) }))
      this.show(turnId, { ...turn.fileChanges, fileList, reverted: true })
    }
    this.record.answer()
    const rest = restored ? 'Everything else was undone.' : 'Nothing was undone.'
    throw new Error(
      `${left.join(', ')} can't be put back: Orvo can't tell the agent's edit from other changes. ${rest}`,
    )
  }
  async redo(turnId: string): Promise<void> {
    const changes = this.find(turnId)?.fileChanges
    if (!changes?.reverted) return
    await this.files.redo(ownTurnId(changes))
    this.show(turnId, { ...changes, reverted: false })
  }
}
