import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'
import type { Backend } from '../service.ts'
import { AutomationRun, type RunRequest } from './automation-run.ts'
import { longest } from '../chains.ts'
import type { Surroundings } from './run-context.ts'
import { RunRecords } from './run-records.ts'
import type { Start } from './start-line.ts'

/** How often the page is told about a run's progress. Each time, the whole run is sent, so long ones are sent less often. */
const TELL_MS = { least: 100, most: 2000 }
/** How often a run is stored while it is running. A crash can lose no more than this. */
const KEEP_MS = 2000

export interface LastingRun {
  executionId: string
  /** Whether one of its agents waits for the person's answer. */
  isAsking: boolean
}

export class Runs {
  private readonly records: RunRecords
  private readonly running = new Map<string, AutomationRun>()
  /** Steps of a task's built-in workflow. They are shown like the runs of automations. */
  private readonly shown = new Map<string, { run: AutomationDebugRun; cancel: () => void }>()
  private readonly telling = new Map<string, NodeJS.Timeout>()
  private readonly keeping = new Map<string, NodeJS.Timeout>()
  private readonly ends = new Set<Promise<unknown>>()
  private isClosing = false

  constructor(
    private readonly backend: Backend,
    private readonly onEnd: (run: AutomationDebugRun) => void,
  ) {
    this.records = new RunRecords(backend, id => this.running.has(id) || this.shown.has(id))
  }
  get count(): number {
    return this.running.size
  }
  listRunning(): { automationId: string; executionId: string }[] {
    return [...this.running.values()].map(({ record: { automationId, executionId } }) => ({
      automationId,
      executionId,
    }))
  }
  /** Returns the run that a trigger has started and that still goes on, first one that waits for the person's answer. */
  findRun(automationId: string, triggerNodeId: string): LastingRun | undefined {
    const runs = [...this.running.values()].filter(
      ({ record }) => record.automationId === automationId && record.triggerNodeId === triggerNodeId,
    )
    const run = runs.find(({ isAsking }) => isAsking) ?? runs[0]
    return run && { executionId: run.record.executionId, isAsking: run.isAsking }
  }
  /** Returns the chain of the run that starts, stops or awaits a script now. */
  chainOn(scriptKey: string): AutomationChain | undefined {
    return longest([...this.running.values()].filter(run => run.isOn(scriptKey)).map(({ chain }) => chain))
  }
  list(automationId: string, limit: number) {
    return this.records.list(automationId, limit)
  }
  endInterrupted(automationId: string): AutomationDebugRunSummary | undefined {
    return this.records.endInterrupted(automationId)
  }
  get(executionId: string): AutomationDebugRun | null {
    const going = this.running.get(executionId)?.record ?? this.shown.get(executionId)?.run
    return going ?? this.records.get(executionId)
  }

  begin(
    request: RunRequest,
    surroundings: Surroundings,
    subject?: AutomationDebugRun['subject'],
  ): Promise<AutomationDebugRun> {
    const run = new AutomationRun(request, surroundings, record => this.changed(record))
    const { record } = run
    const { automationId, executionId } = record
    if (subject) record.subject = subject
    this.records.put(record)
    this.running.set(executionId, run)
    this.backend.emit('automation:execution:started', { executionId, automationId })
    this.tell(record)
    const end = run.run().then(() => this.finish(record))
    this.ends.add(end)
    void end.catch(() => {}).finally(() => this.ends.delete(end))
    return end
  }
  private finish(record: AutomationDebugRun): AutomationDebugRun {
    const { executionId } = record
    clearTimeout(this.keeping.get(executionId))
    this.keeping.delete(executionId)
    this.running.delete(executionId)
    this.backend.emit('automation:execution:finished', { executionId })
    this.onEnd(record)
    // A run that Orvo's end has cancelled is stored as if it still ran. The next start then tells the person, as after a crash.
    const isInterrupted = this.isClosing && record.status === 'canceled'
    this.records.put(isInterrupted ? { ...record, status: 'running' } : record)
    return record
  }
  /** Records that an automation wasn't started. It is shown as a run that has failed. Returns that run's id. */
  refuse(
    { automation, trigger }: Start,
    error: string,
    held?: Pick<AutomationDebugRun, 'heldChain' | 'seeds'>,
  ): string {
    const now = Date.now()
    const times = { startedAtMs: now, finishedAtMs: now }
    const ids = { executionId: randomUUID(), automationId: automation.id, triggerNodeId: trigger.id }
    this.show({ ...ids, ...times, ...held, status: 'failed', error, steps: [] }, () => {})
    return ids.executionId
  }

  private changed(run: AutomationDebugRun): void {
    this.tell(run)
    const { executionId, status, steps } = run
    if (status !== 'running' || this.keeping.has(executionId)) return
    const keep = () => {
      this.keeping.delete(executionId)
      this.records.put({ ...run, finishedAtMs: Date.now() })
    }
    this.keeping.set(executionId, setTimeout(keep, Math.max(KEEP_MS, 2 * steps.length)).unref())
  }
  private tell(run: AutomationDebugRun): void {
    const { executionId, status, steps } = run
    const send = () => {
      clearTimeout(this.telling.get(executionId))
      this.telling.delete(executionId)
      this.backend.emit('automation:debug:run-updated', { run })
    }
    if (status !== 'running') send()
    else if (!this.telling.has(executionId)) {
      const wait = Math.min(TELL_MS.most, Math.max(TELL_MS.least, 2 * steps.length))
      this.telling.set(executionId, setTimeout(send, wait))
    }
  }
  /** Stores and shows other work in the form of a run, for example a step of a task. */
  show(run: AutomationDebugRun, cancel: () => void): void {
    const { executionId, status } = run
    const isKnown = this.shown.has(executionId)
    if (status === 'running') this.shown.set(executionId, { run, cancel })
    else this.shown.delete(executionId)
    if (!isKnown || status !== 'running') this.records.put(run)
    this.tell(run)
  }

  cancel(executionId: string): void {
    this.running.get(executionId)?.cancel()
    this.shown.get(executionId)?.cancel()
  }
  cancelAllOf(automationId: string): void {
    for (const run of this.running.values()) if (run.record.automationId === automationId) run.cancel()
  }
  killStep(executionId: string, stepId: string): void {
    this.running.get(executionId)?.killStep(stepId)
  }
  forget(automationId: string): void {
    this.records.drop(automationId)
  }
  /** Cancels all runs. Resolves when they have ended and are stored. */
  async close(): Promise<void> {
    this.isClosing = true
    for (const run of this.running.values()) run.cancel()
    await Promise.allSettled(this.ends)
  }
}
