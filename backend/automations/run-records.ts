import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'
import type { Backend } from '../service.ts'

const MAX_RUNS = 50
/** Age from which the person isn't told of a run any more. */
const NEWS_MS = 7 * 24 * 60 * 60_000
const INDEX = 'automation-runs'
const RUN = 'automation-run'

export const isNews = (atMs: number): boolean => atMs > Date.now() - NEWS_MS

function summarize({ seeds: _, steps, ...run }: AutomationDebugRun): AutomationDebugRunSummary {
  return { ...run, stepCount: steps.length + (run.omittedSteps ?? 0) }
}

export class RunRecords {
  constructor(
    private readonly backend: Backend,
    private readonly isRunning: (executionId: string) => boolean,
  ) {}

  put(run: AutomationDebugRun): void {
    const { documents } = this.backend.database
    documents.put(RUN, run.executionId, run)
    const all = this.stored(run.automationId)
    const at = all.findIndex(({ executionId }) => executionId === run.executionId)
    // New runs are put first. They aren't sorted by time, because the computer's clock may have been changed.
    if (at < 0) all.unshift(summarize(run))
    else all[at] = summarize(run)
    for (const { executionId } of all.splice(MAX_RUNS)) documents.delete(RUN, executionId)
    documents.put(INDEX, run.automationId, all)
  }
  get(executionId: string): AutomationDebugRun | null {
    const run = this.backend.database.documents.get<AutomationDebugRun>(RUN, executionId)
    return run ? this.settle(run) : null
  }
  list(automationId: string, limit: number): AutomationDebugRunSummary[] {
    return this.stored(automationId)
      .slice(0, limit)
      .map(run => this.settle(run))
  }
  /**
   * Marks runs as ended that were interrupted when Orvo ended. Returns the newest recent one, so that the person can be told of it.
   * Runs of tasks are left out, because their task shows the interruption.
   */
  endInterrupted(automationId: string): AutomationDebugRunSummary | undefined {
    const left = this.stored(automationId).filter(
      ({ executionId, status }) => status === 'running' && !this.isRunning(executionId),
    )
    for (const { executionId } of left) {
      const run = this.get(executionId)
      if (run) this.put(run)
    }
    return left.find(run => !run.subject && isNews(run.startedAtMs))
  }
  private stored(automationId: string): AutomationDebugRunSummary[] {
    return this.backend.database.documents.get<AutomationDebugRunSummary[]>(INDEX, automationId) ?? []
  }
  /** Shows an interrupted run as cancelled. Its end is the time of its last record. */
  private settle<R extends AutomationDebugRun | AutomationDebugRunSummary>(run: R): R {
    if (run.status !== 'running') return run
    if (this.isRunning(run.executionId)) return { ...run, finishedAtMs: undefined }
    const finishedAtMs = run.finishedAtMs ?? run.startedAtMs
    const ended = { ...run, status: 'canceled' as const, finishedAtMs, error: 'Orvo ended while this ran.' }
    if (!('steps' in ended)) return ended
    const steps = ended.steps.map(step =>
      step.status === 'running' ? { ...step, status: 'canceled' as const } : step,
    )
    return { ...ended, finishedAtMs: Math.max(...steps.map(step => step.startedAtMs), finishedAtMs), steps }
  }
  drop(automationId: string): void {
    const { documents } = this.backend.database
    for (const { executionId } of this.stored(automationId)) documents.delete(RUN, executionId)
    documents.delete(INDEX, automationId)
  }
}
