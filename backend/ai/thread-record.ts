import { randomUUID } from 'node:crypto'
import { ENDED } from '@shared/ai/held-prompts.ts'
import { clearStreamingFields, cutTurn, noteUnread } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import { hasPendingInput, isSessionBusy } from '@shared/ai/session-status.ts'
import type { AiNextStep } from '@shared/ai/thread-work.ts'
import { isByPerson } from '@shared/ai/turn-origins.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { type AiViewPatch, diffSessionViews, snapshotView } from '@shared/ai/view-patches.ts'
import { explainFailure, isWriteRefusal } from '../storage/explain-failure.ts'
import { closePrompt, holdBack } from './prompts/change-queue.ts'
import { isAtWork } from './read-view.ts'
import { summarizeThread } from './summarize-thread.ts'
import type { StoredThread, ThreadDetails, ThreadStore } from './thread-store.ts'

/**
 * Shortest time between two patches to the page. Nobody reads faster than that, and more patches would only cost the page work.
 */
const PATCH_MS = 100
/** Longest time for which changes are collected while the page is slow to read. Then they are stored in any case. */
const BEHIND_MS = 2000
const SUMMARY_MS = 250
/** Size of the stored patches at which the thread is written anew as a whole, even while its agent works. */
const MAX_JOURNAL = 16 * 1024 * 1024
const TIDY_MS = 2000

export interface ThreadReader {
  patch(patch: AiViewPatch): void
  /** Sends the whole thread. Earlier patches don't apply to it, because a new epoch of revisions began. */
  whole(view: AiSessionView): void
  summary(summary: AiThreadSummary): void
  /** True while so much output waits to be read that patches should be fewer and larger. */
  readonly isBehind: boolean
}

/** A thread in memory. Each change is written to the database as a patch, and then the same patch is sent to the page. */
export class ThreadRecord {
  view: AiSessionView
  details: ThreadDetails
  /** Cost of the thread when the running turn began. The difference is the cost of the turn. */
  costBeforeTurn = 0
  private sent: AiSessionView
  private rows: readonly AiTurn[]
  private journal = 0
  private lastFlush = 0
  private frame: NodeJS.Timeout | undefined
  private summaryTimer: NodeJS.Timeout | undefined
  private tidyTimer: NodeJS.Timeout | undefined
  private toldSummary = ''
  /** The error of the last write to the database. Null once everything is stored. */
  private storeError: string | null = null
  private isGone = false

  constructor(
    { view, details, rows }: StoredThread,
    private readonly store: ThreadStore,
    private readonly reader: ThreadReader,
  ) {
    this.view = view
    this.details = details
    this.sent = snapshotView(view)
    this.rows = rows
  }

  /** Changes the thread. The change is stored and sent with the next patch. */
  change(work: (view: AiSessionView) => void): void {
    work(this.view)
    if (this.frame || this.isGone) return
    // The patches of all threads are sent at the same moments, so that the page renders only once for all of them.
    const now = performance.now()
    const wait = now - this.lastFlush < PATCH_MS ? PATCH_MS - (now % PATCH_MS) : 0
    this.frame = setTimeout(() => this.flush(), Math.ceil(wait))
  }

  /** Stores and sends all changes since the last patch. */
  flush(): void {
    clearTimeout(this.frame)
    this.frame = undefined
    if (this.isGone) return
    const mayWait = performance.now() - this.lastFlush < BEHIND_MS
    if (this.reader.isBehind && mayWait && isSessionBusy(this.view)) {
      this.frame = setTimeout(() => this.flush(), PATCH_MS)
      return
    }
    this.tell()
  }
  private tell(): void {
    if (this.isGone) return
    const ops = diffSessionViews(this.sent, this.view)
    if (!ops.length) return
    const { threadId, viewEpoch, revision: baseRevision } = this.view
    const patch: AiViewPatch = { threadId, viewEpoch, baseRevision, revision: baseRevision + 1, ops }
    this.view.revision = patch.revision
    this.sent = snapshotView(this.view)
    this.lastFlush = performance.now()
    if (this.storeError === null) this.attempt(() => (this.journal += this.store.append(patch)))
    this.reader.patch(patch)
    if (ops.some(op => op.kind === 'setFields' && ('status' in op.fields || 'unreadBadge' in op.fields)))
      this.tellSummary()
    else this.summaryTimer ??= setTimeout(() => this.tellSummary(), SUMMARY_MS)
    if (this.journal > MAX_JOURNAL) this.save()
    else if (!isSessionBusy(this.view)) this.tidyTimer ??= setTimeout(() => this.save(), TIDY_MS)
  }

  /**
   * Sends the thread's folder even when its path hasn't changed. The page may know the folder as missing, and it was created
   * again.
   */
  tellFolder(): void {
    this.sent = { ...this.sent, cwd: '' }
    this.tell()
  }

  /**
   * Runs a write to the database, and keeps the agent working if it fails, for example on a full disk. The thread shows the error
   * until everything is stored.
   */
  private attempt(work: () => void): boolean {
    try {
      work()
      return true
    } catch (error) {
      const sentence = explainFailure(error)
      // Any other error may mean that the database is damaged, which a global handler repairs. It is thrown later, because here
      // it would interrupt the agent's message.
      if (!isWriteRefusal(error))
        setImmediate(() => {
          throw error
        })
      if (this.storeError === null) this.change(view => (view.error ??= sentence))
      this.storeError = sentence
      this.tidyTimer ??= setTimeout(() => this.save(), TIDY_MS)
      return false
    }
  }

  get isUnsaved(): boolean {
    return this.storeError !== null
  }

  /** Sends changes that still wait, and returns the thread as the page knows it then. */
  answer(): AiSessionView {
    clearTimeout(this.frame)
    this.frame = undefined
    this.tell()
    return this.sent
  }

  /** Sends the thread's summary to the lists of threads, if it has changed. */
  tellSummary(): void {
    clearTimeout(this.summaryTimer)
    this.summaryTimer = undefined
    if (this.isGone) return
    const summary = summarizeThread(this.view, this.details)
    const text = JSON.stringify(summary)
    if (text === this.toldSummary) return
    this.toldSummary = text
    this.attempt(() => this.store.saveSummary(summary, this.details))
    this.reader.summary(summary)
  }

  save(): void {
    clearTimeout(this.tidyTimer)
    this.tidyTimer = undefined
    if (this.isGone) return
    const { sent: view, details } = this
    const stored = { view, details, rows: this.rows }
    if (!this.attempt(() => this.store.save(stored, summarizeThread(view, details)))) return
    this.rows = view.turns
    this.journal = 0
    const { storeError } = this
    this.storeError = null
    if (storeError && view.error === storeError) this.change(now => (now.error = null))
  }

  /**
   * Replaces the whole thread, for example when it is cleared. A new epoch of revisions begins, so that older patches no longer
   * apply.
   */
  restart(view: AiSessionView): void {
    this.view = { ...view, viewEpoch: this.view.viewEpoch + 1, revision: 0 }
    this.sent = snapshotView(this.view)
    this.save()
    this.reader.whole(this.sent)
    this.tellSummary()
  }

  /** Stops all timers, because the thread was deleted or is no longer kept in memory. */
  drop(): void {
    this.isGone = true
    for (const timer of [this.frame, this.summaryTimer, this.tidyTimer]) clearTimeout(timer)
  }
}

/** Marks as ended what has run in the background and ended with the agent's process. How the commands ended is unknown. */
export function settleBackground(view: AiSessionView): void {
  view.backgroundTasks = view.backgroundTasks.map(task =>
    task.state === 'running' ? { ...task, state: 'unknown', canStop: false } : task,
  )
  view.subagents = view.subagents.map(child =>
    isAtWork(child) ? { ...child, state: { kind: 'idle', stopReason: 'cancelled' } } : child,
  )
}
/** Returns the question whether the agent shall continue the turn in which it was interrupted. */
const askToContinue = (isFirst: boolean): AiNextStep => ({
  id: randomUUID(),
  blocked: true,
  ask: isFirst
    ? 'Shall the agent first go on where it was cut off? What waits is sent after that.'
    : 'Shall the agent go on with this?',
  actions: [{ label: 'Go on', message: 'Go on where you were cut off.' }],
})
/** Marks everything as stopped that was running when Orvo ended. Questions to the person stay open. */
export function settleInterrupted(view: AiSessionView): void {
  const wasBusy = isSessionBusy(view) || view.status === 'awaiting-input' || view.status === 'authenticating'
  // A turn that the person was stopping isn't continued.
  const wasStopped = view.status === 'cancelling'
  view.turns = view.turns.map((turn, index) => {
    const isCut = turn.streaming || (wasBusy && index === view.turns.length - 1)
    return isCut && turn.role === 'assistant'
      ? { ...cutTurn(turn), stopped: true, stoppedByClosing: true }
      : turn
  })
  clearStreamingFields(view)
  view.backendSessionId = null
  view.turnStartedAtMs = null
  view.recovering = false
  view.queuedPrompts = [...view.dispatchingPrompts, ...view.queuedPrompts].map(closePrompt)
  view.dispatchingPrompts = []
  // Prompts that wait for the answer to an open question keep waiting. All others are held back.
  if (!hasPendingInput(view)) view.queuedPrompts = holdBack(view.queuedPrompts, ENDED)
  view.pendingPermissions = view.pendingPermissions.map(permission => ({ ...permission, recovered: true }))
  view.pendingQuestions = view.pendingQuestions.map(question => ({ ...question, recovered: true }))
  view.pendingAgentCalls = []
  view.pendingClientTool = null
  view.agentRuns = view.agentRuns.map(run =>
    run.outcome ? run : { ...run, outcome: 'stopped', finishedAtMs: Date.now() },
  )
  settleBackground(view)
  if (view.pendingPlan) view.pendingPlan = { ...view.pendingPlan, recovered: true }
  if (hasPendingInput(view)) view.status = 'awaiting-input'
  else if (wasBusy) {
    view.status = 'ready'
    noteUnread(view)
    const asked = view.turns.findLast(({ role }) => role === 'user')
    if (asked && isByPerson(asked) && !wasStopped)
      view.nextStep = askToContinue(view.queuedPrompts.length > 0)
  }
}
