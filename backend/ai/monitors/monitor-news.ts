/*
 * Turns what happens in the app into payloads for waiting monitors. Each handler passes a function
 * to the monitors, which returns a payload if a monitor's source fits the event and null if it
 * doesn't. Thread events are found by comparing a summary with the one before, and terminal output
 * is collected and searched in batches. Events that need a backend call or a search are first
 * checked against what is awaited, so that they cost little when no monitor wants them.
 */
import { createContext, Script } from 'node:vm'
import type { MonitorSource } from '@shared/ai/monitors.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { TaskTimelineEntry } from '@shared/contract/task-records.ts'
import type { Backend, Invoke } from '../../service.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'
import { plainOutput } from '../../terminals/plain-output.ts'
import type { TerminalListener } from '../../terminals/terminals-service.ts'
import { turnText } from '../read-view.ts'
import type { Monitors } from './monitors.ts'
import type { Threads } from '../threads.ts'

/**
 * Output is collected for this long before a search, so that a burst of small prints is searched
 * once.
 */
const READ_MS = 250
/** How much unsearched output is kept for each terminal. If more is printed at once, only the end is searched. */
const MAX_UNREAD = 256 * 1024
const MAX_LINE = 500
const MAX_TEXT = 2000
const MAX_SEARCH_MS = 500
/**
 * The byte of a line break, for finding the last line in a buffer without decoding it.
 */
const LINE_FEED = 10

type ProcessSource = Extract<MonitorSource, { type: 'process' }>

/**
 * Compiled once and run for each search. The flags ignore case and let ^ and $ match at each line.
 * The result is the position of the first match, or -1.
 */
const search = new Script('new RegExp(pattern, "im").exec(text)?.index ?? -1')
/**
 * Searches a text for an agent's pattern. The search has a time limit, because some patterns take endlessly and would block the
 * backend.
 */
function findMatch(pattern: string, text: string): number {
  // The pattern and the text enter as variables of a new context, not as part of the script's
  // source, so quotes in them can't change the script. The expression must run inside the script,
  // because the time limit covers only that. A search that takes too long throws.
  const context = createContext({ pattern, text })
  return search.runInContext(context, { timeout: MAX_SEARCH_MS }) as number
}
/**
 * Makes status names comparable however they are written: "In Review" and "inreview" are equal.
 */
const plain = (text: string) => text.toLowerCase().replaceAll(' ', '')

/**
 * Tells monitors about events of threads, terminals, tasks and automations. A monitor wakes an agent when the event that it waits
 * for happens.
 */
export class MonitorNews implements TerminalListener {
  /**
   * The last summary of each thread, which the next one is compared with.
   */
  private readonly summaries = new Map<string, AiThreadSummary>()
  /** Output that hasn't been searched yet, by terminal. */
  private readonly unread = new Map<string, Buffer>()
  private timer: NodeJS.Timeout | undefined

  constructor(
    private readonly monitors: Monitors,
    private readonly threads: Threads,
  ) {}

  /** Runs `work` and logs its errors. A failing monitor must not break the service that reports the event. */
  private async attempt(work: () => unknown): Promise<void> {
    try {
      // Awaiting the result catches a rejected promise as well as a direct throw, so callers can
      // drop the returned promise.
      await work()
    } catch (error) {
      console.error('[monitors]', error)
    }
  }
  follow(backend: Backend, invoke: Invoke): void {
    backend.onEvent('task-timeline:changed', ({ taskId, upserted }) => {
      // The handler has to load the task, which is left out when no monitor waits for one.
      if (this.monitors.isAwaited(({ type }) => type === 'task'))
        void this.attempt(() => this.noteTask(taskId, upserted, invoke))
    })
    backend.onEvent(
      'git:pull-request-news',
      ({ kind, projectId, pullRequest: { number, repoFullName, title } }) =>
        this.monitors.notice(source => {
          const isIt = source.type === 'pullRequest' && source.projectId === projectId && source.kind === kind
          // A monitor that names no repository takes the event's own and so fits each one. The
          // number below works the same way.
          const isOther = isIt && (source.repoFullName ?? repoFullName) !== repoFullName
          return isIt && !isOther && (source.number ?? number) === number ? { number, title } : null
        }),
    )
    const isRunAwaited = () => this.monitors.isAwaited(({ type }) => type === 'automation')
    backend.onEvent('automation:execution:started', ({ automationId }) => {
      if (isRunAwaited()) void this.attempt(() => this.noteRun(automationId, 'started', {}))
    })
    backend.onEvent('automation:execution:finished', ({ executionId }) => {
      if (isRunAwaited()) void this.attempt(() => this.noteRunEnd(executionId, invoke))
    })
  }

  noteThread(summary: AiThreadSummary): void {
    const before = this.summaries.get(summary.threadId)
    // Stored even if no monitor waits, so that a monitor set later has a state to compare with.
    this.summaries.set(summary.threadId, summary)
    this.monitors.notice((source, { createdAtMs, lastFiredAtMs }) => {
      if (!('threadId' in source) || source.threadId !== summary.threadId) return null
      // Messages need no earlier summary. They are compared with the time when the monitor last
      // fired, or was created, so one message isn't told twice.
      if (source.type === 'threadMessage')
        return this.messageSince(source.threadId, lastFiredAtMs ?? createdAtMs)
      // The first summary of a thread has nothing to differ from, so it fires none of these
      // monitors.
      return before ? this.changeOf(source, before, summary) : null
    })
  }
  private messageSince(threadId: string, since: number): Record<string, unknown> | null {
    const turns = this.threads.find(threadId)?.record.view.turns ?? []
    const last = turns.findLast(({ role }) => role === 'user')
    if (!last?.submittedAtMs || last.submittedAtMs <= since) return null
    return { from: { kind: last.author?.kind ?? 'user' }, text: turnText(last).slice(0, MAX_TEXT) }
  }
  private changeOf(
    source: MonitorSource,
    before: AiThreadSummary,
    now: AiThreadSummary,
  ): Record<string, unknown> | null {
    switch (source.type) {
      case 'threadTurn': {
        const hasEnded = now.lastTurnCompletedAtMs !== before.lastTurnCompletedAtMs
        // A monitor for failed turns wants only those that end in an error, and one for another
        // kind wants only those that don't.
        const isWanted = (source.kind === 'failed') === (now.status === 'error')
        if (!hasEnded || !isWanted) return null
        const thread = this.threads.find(now.threadId)
        const cancelled = thread?.work.outcome === 'stopped'
        return { lastAssistantText: now.headline, error: now.error, ...(cancelled && { cancelled }) }
      }
      case 'threadStatus': {
        const isWanted = now.status !== before.status && (!source.to || source.to === now.status)
        return isWanted ? { from: before.status, to: now.status } : null
      }
      case 'threadPending': {
        // Only requests with a new key count. One that was already pending would otherwise fire
        // again with each summary.
        const known = new Set(before.pending.map(({ key }) => key))
        const found = now.pending.find(
          ({ key, kind }) => !known.has(key) && (source.kind === 'any' || source.kind === kind),
        )
        return found ? { kind: found.kind } : null
      }
      default:
        return null
    }
  }

  started(key: string): void {
    this.noteProcess(key, ({ kind }) => (kind === 'started' ? {} : null))
  }
  ended(key: string, exitCode: number | null, stopped: boolean): void {
    this.noteProcess(key, source => {
      if (source.kind === 'started') return null
      // An expected exit code must match exactly. A source without one accepts any, also null.
      if (source.exitCode !== undefined && source.exitCode !== exitCode) return null
      // A process that was stopped on purpose hasn't failed, whatever its code. Otherwise any code
      // but 0 counts as a failure, and so does null.
      const hasFailed = !stopped && exitCode !== 0
      return source.kind !== 'failed' || hasFailed ? { exitCode, ...(stopped && { stopped }) } : null
    })
  }
  private noteProcess(key: string, tell: (source: ProcessSource) => Record<string, unknown> | null): void {
    const isIt = (source: MonitorSource): source is ProcessSource =>
      source.type === 'process' && source.paneKey === key
    if (!this.monitors.isAwaited(isIt)) return
    void this.attempt(() => {
      // Searches the terminal's last output first, so that a monitor for a text fires before one for the end.
      this.read()
      this.monitors.notice(source => (isIt(source) ? tell(source) : null))
    })
  }
  printed(key: string, bytes: Buffer): void {
    const held = this.unread.get(key)
    // Without a monitor for this terminal, its held output is dropped, so a later monitor doesn't
    // find text from before it was set.
    if (!this.monitors.isAwaited(source => source.type === 'output' && source.paneKey === key)) {
      if (held) this.unread.delete(key)
      return
    }
    // A negative start keeps the end of the buffer, or all of it if it is shorter than the limit.
    this.unread.set(key, (held ? Buffer.concat([held, bytes]) : bytes).subarray(-MAX_UNREAD))
    // The first print starts the timer and later ones don't delay it, so steady output is still
    // searched. The timer doesn't keep the process running.
    this.timer ??= setTimeout(() => this.attempt(() => this.read()), READ_MS).unref()
  }
  private read(): void {
    clearTimeout(this.timer)
    // Must be reset, because printing starts a new timer only if none is set.
    this.timer = undefined
    const unread = [...this.unread]
    // Emptied before the loop, which puts unfinished lines back.
    this.unread.clear()
    for (const [key, bytes] of unread) {
      const text = plainOutput(bytes.toString())
      const lastLine = text.lastIndexOf('\n') + 1
      // Keeps the last line if it is unfinished, to search it again once it is longer. If a recurring monitor has found its text
      // there, the line is dropped, because that monitor would report it twice.
      let rest = bytes.subarray(bytes.lastIndexOf(LINE_FEED) + 1)
      this.monitors.notice((source, { repeat }) => {
        if (source.type !== 'output' || source.paneKey !== key) return null
        const at = findMatch(source.pattern, text)
        if (at < 0) return null
        if (at >= lastLine && repeat.type === 'recurring') rest = rest.subarray(rest.length)
        // Finds the start of the line with the match. In "ok\nfail" a match at 3 finds the break
        // at 2, so the line starts at 3. Without a break before it, -1 becomes 0.
        const start = text.lastIndexOf('\n', at - 1) + 1
        return { line: text.slice(start).split('\n', 1)[0]!.trim().slice(0, MAX_LINE) }
      })
      // This sets no timer: the line is searched with the next output, or when the process starts
      // or ends.
      if (rest.length) this.unread.set(key, rest)
    }
  }

  private async noteTask(
    taskId: string,
    entries: readonly TaskTimelineEntry[],
    invoke: Invoke,
  ): Promise<void> {
    const task = (await invoke('get_task', { taskId }))?.task
    if (!task) return
    const { number, projectId, title } = task
    const labelOf = (status: string) => TASK_STATUSES.find(({ id }) => id === status)?.label ?? status
    for (const { createdAt, editedAt, event } of entries)
      this.monitors.notice((source, { createdAtMs }) => {
        // Skips edits of old entries and what happened before the monitor was set.
        if (source.type !== 'task' || editedAt || createdAt < createdAtMs) return null
        // A source with a task fits that one only, and one without fits all tasks of its project.
        if (source.taskId ? source.taskId !== taskId : source.projectId !== projectId) return null
        if (source.kind !== (event?.kind ?? 'comment')) return null
        const told = { taskId, number, title }
        if (event?.kind !== 'statusChanged') return told
        const [from, to] = [labelOf(event.from), labelOf(event.to)]
        // The wanted status may be given by its id or by its label.
        const isWanted = !source.to || [event.to, to].some(name => plain(name) === plain(source.to!))
        return isWanted ? { ...told, from, to } : null
      })
  }
  private async noteRunEnd(executionId: string, invoke: Invoke): Promise<void> {
    // Waits a moment, because the event is sent just before the run's record is stored.
    await Promise.resolve()
    const run = await invoke('get_automation_debug_run', { executionId })
    if (!run) return
    const { automationId, error, status } = run
    const told = { status, ...(error && { error }) }
    // A failed run is told twice, because monitors for its end and monitors for its failure wait
    // for different kinds.
    this.noteRun(automationId, 'finished', told)
    if (status === 'failed') this.noteRun(automationId, 'failed', told)
  }
  private noteRun(automationId: string, kind: string, payload: Record<string, unknown>): void {
    this.monitors.notice(source => {
      const isIt = source.type === 'automation' && source.automationId === automationId
      return isIt && source.kind === kind ? { automationId, ...payload } : null
    })
  }
}
