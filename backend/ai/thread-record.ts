import { randomUUID } from 'node:crypto'
import { ENDED, UNANSWERED } from '@shared/ai/held-prompts.ts'
import { clearStreamingFields, cutTurn, noteUnread } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionView, AiTurn, QueuedPrompt } from '@shared/ai/session-records.ts'
import { hasPendingInput, isSessionBusy } from '@shared/ai/session-status.ts'
import type { AiNextStep } from '@shared/ai/thread-work.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { type AiViewPatch, diffSessionViews, snapshotView } from '@shared/ai/view-patches.ts'
import { explainFailure, isWriteRefusal } from '../storage/explain-failure.ts'
import { closePrompt, holdBack } from './prompt-queue.ts'
import { summarizeThread } from './summarize-thread.ts'
import type { StoredThread, ThreadDetails, ThreadStore } from './thread-store.ts'

/** Nobody reads faster, and every patch costs the page the same work. */
const PATCH_MS = 100
/** What a reader can't take yet is stored after this time all the same. */
const BEHIND_MS = 2000
const SUMMARY_MS = 250
/** Patches beyond this are folded into the thread's rows also while it works. */
const MAX_JOURNAL = 16 * 1024 * 1024
const TIDY_MS = 2000

export interface ThreadReader {
  patch(patch: AiViewPatch): void
  /** A new epoch began. */
  whole(view: AiSessionView): void
  summary(summary: AiThreadSummary): void
  /** True while the reader has more to take than it can. */
  readonly isBehind: boolean
}

/** One thread in memory. Every change is first stored, then told, both as the same patch. */
export class ThreadRecord {
  view: AiSessionView
  details: ThreadDetails
  /** What the thread had cost when the running turn began. */
  costBeforeTurn = 0
  private sent: AiSessionView
  private rows: readonly AiTurn[]
  private journal = 0
  private lastFlush = 0
  private frame: NodeJS.Timeout | undefined
  private summaryTimer: NodeJS.Timeout | undefined
  private tidyTimer: NodeJS.Timeout | undefined
  private toldSummary = ''
  /** Why the rows lack what was told since; null when they don't. */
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

  /** Changes the view; readers hear of it with the next patch. */
  change(work: (view: AiSessionView) => void): void {
    work(this.view)
    if (this.frame || this.isGone) return
    // What agents at work write at once comes at once, so that the page is laid out and painted once for all of them.
    const now = performance.now()
    const wait = now - this.lastFlush < PATCH_MS ? PATCH_MS - (now % PATCH_MS) : 0
    this.frame = setTimeout(() => this.flush(), Math.ceil(wait))
  }

  /** Stores and tells what changed since the last time. */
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

  /** Tells where the agent works, also at the same place: a reader may have found the folder gone before it was made anew. */
  tellFolder(): void {
    this.sent = { ...this.sent, cwd: '' }
    this.tell()
  }

  /** An agent goes on also while nothing can be stored, as on a full disk; the thread says so until all is stored. */
  private attempt(work: () => void): boolean {
    try {
      work()
      return true
    } catch (error) {
      const sentence = explainFailure(error)
      // Whoever watches over the database hears of the damage, and not in the middle of an agent's message.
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

  /** The view as the last patch left it. */
  answer(): AiSessionView {
    clearTimeout(this.frame)
    this.frame = undefined
    this.tell()
    return this.sent
  }

  /** Tells lists of the thread, when they would show something else than before. */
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

  /** Folds the patches into the thread's rows. */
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

  /** Begins a new series of revisions with another view. */
  restart(view: AiSessionView): void {
    this.view = { ...view, viewEpoch: this.view.viewEpoch + 1, revision: 0 }
    this.sent = snapshotView(this.view)
    this.save()
    this.reader.whole(this.sent)
    this.tellSummary()
  }

  /** The thread was deleted, or isn't needed in memory. */
  drop(): void {
    this.isGone = true
    for (const timer of [this.frame, this.summaryTimer, this.tidyTimer]) clearTimeout(timer)
  }
}

/** What an agent left running went with it; nobody knows how it ended. */
export function settleBackgroundTasks(view: AiSessionView): void {
  view.backgroundTasks = view.backgroundTasks.map(task =>
    task.state === 'running' ? { ...task, state: 'unknown', canStop: false } : task,
  )
}
/** What the agent hadn't begun to answer waits again for the person, who sends it with one press. */
export function takeBackUnanswered(view: AiSessionView, { unanswered }: ThreadDetails): void {
  const { status, turns } = view
  const last = turns.at(-1)
  const isWaiting = (status === 'submitted' || status === 'streaming') && !hasPendingInput(view)
  if (!isWaiting || !unanswered || last?.id !== unanswered.turnId || last.items.length) return
  // What was said into its turn belongs to it: the agent is told both together.
  const kind = view.queuedPrompts.some(one => one.kind === 'steer') ? 'steer' : 'queue'
  const prompt: QueuedPrompt = { ...unanswered.prompt, kind, dispatchError: UNANSWERED }
  view.turns = turns.slice(0, -2)
  view.queuedPrompts = [prompt, ...view.queuedPrompts]
  view.status = 'ready'
  noteUnread(view)
}
/** One press, and the agent goes on with what it was at for the person: until then it stands still. */
const goOn = (isFirst: boolean): AiNextStep => ({
  id: randomUUID(),
  blocked: true,
  ask: isFirst
    ? 'Shall the agent first go on where it was cut off? What waits is sent after that.'
    : 'Shall the agent go on with this?',
  actions: [{ label: 'Go on', message: 'Go on where you were cut off.' }],
})
/** What was at work when the program ended stands as stopped; what waits for the person still waits. */
export function settleInterrupted(view: AiSessionView): void {
  const wasBusy = isSessionBusy(view) || view.status === 'awaiting-input' || view.status === 'authenticating'
  // The person had stopped it themselves.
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
  view.dispatchingPrompts = []
  view.queuedPrompts = view.queuedPrompts.map(closePrompt)
  // What waits behind a question waits on for its answer.
  if (!hasPendingInput(view)) view.queuedPrompts = holdBack(view.queuedPrompts, ENDED)
  view.pendingPermissions = view.pendingPermissions.map(permission => ({ ...permission, recovered: true }))
  view.pendingQuestions = view.pendingQuestions.map(question => ({ ...question, recovered: true }))
  view.pendingAgentCalls = []
  view.pendingClientTool = null
  view.agentRuns = view.agentRuns.map(run =>
    run.outcome ? run : { ...run, outcome: 'stopped', finishedAtMs: Date.now() },
  )
  view.subagents = view.subagents.map(child =>
    child.state?.kind === 'idle' ? child : { ...child, state: { kind: 'idle', stopReason: 'cancelled' } },
  )
  settleBackgroundTasks(view)
  if (view.pendingPlan) view.pendingPlan = { ...view.pendingPlan, recovered: true }
  if (hasPendingInput(view)) view.status = 'awaiting-input'
  else if (wasBusy) {
    view.status = 'ready'
    noteUnread(view)
    const asked = view.turns.findLast(({ role }) => role === 'user')
    const isOwn = asked && !asked.author && !asked.source
    if (isOwn && !wasStopped) view.nextStep = goOn(view.queuedPrompts.length > 0)
  }
}
