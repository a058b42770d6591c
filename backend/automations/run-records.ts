import type { AutomationDebugRun, AutomationDebugRunSummary } from '@shared/automations/records.ts'
import type { Backend } from '../service.ts'

const MAX_RUNS = 50
const INDEX = 'automation-runs'
const RUN = 'automation-run'

function summarize({ steps, subject: _subject, ...run }: AutomationDebugRun): AutomationDebugRunSummary {
  return { ...run, stepCount: steps.length }
}

/** The newest runs of every automation, as they are kept beyond a restart. */
export class RunRecords {
  constructor(
    private readonly backend: Backend,
    private readonly isRunning: (executionId: string) => boolean,
  ) {}

  put(run: AutomationDebugRun): void {
    const { documents } = this.backend.database
    documents.put(RUN, run.executionId, run)
    const others = this.stored(run.automationId).filter(known => known.executionId !== run.executionId)
    const all = [summarize(run), ...others].toSorted((a, b) => b.startedAtMs - a.startedAtMs)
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
  private stored(automationId: string): AutomationDebugRunSummary[] {
    return this.backend.database.documents.get<AutomationDebugRunSummary[]>(INDEX, automationId) ?? []
  }
  /** One that ran when the program ended won't go on. */
  private settle<R extends AutomationDebugRun | AutomationDebugRunSummary>(run: R): R {
    if (run.status !== 'running' || this.isRunning(run.executionId)) return run
    return { ...run, status: 'canceled', finishedAtMs: run.finishedAtMs ?? run.startedAtMs }
  }
  drop(automationId: string): void {
    const { documents } = this.backend.database
    for (const { executionId } of this.stored(automationId)) documents.delete(RUN, executionId)
    documents.delete(INDEX, automationId)
  }
}
