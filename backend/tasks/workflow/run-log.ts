/*
 * Keeps the record of one run of agents and hands it to a listener whenever it changes. `note`
 * wraps a single piece of work and follows it as a step, and `end` closes the whole record. The
 * record is one object that is changed in place, so the listener gets the same reference each
 * time.
 */
import { randomUUID } from 'node:crypto'
import type { AutomationDebugRun, AutomationDebugStep } from '@shared/automations/records.ts'
import { createDebugValues } from '../../automations/debug-values.ts'
import type { WorkEnd } from '../../ai/work-threads.ts'

const show = createDebugValues()
/**
 * Steps here have no variables, so they all share this one value.
 */
const NOTHING = show({})

/**
 * Records what agents were asked in a step, and what they answered. Has the form of an automation's run, so that it can be shown
 * like one.
 */
export class RunLog {
  private readonly record: AutomationDebugRun

  constructor(
    executionId: string,
    automationId: string,
    taskId: string,
    private readonly tell: (run: AutomationDebugRun) => void,
  ) {
    const subject = { kind: 'task', id: taskId }
    const begun = { startedAtMs: Date.now(), status: 'running', steps: [] } as const
    this.record = { executionId, automationId, triggerNodeId: 'trigger', subject, ...begun, steps: [] }
    tell(this.record)
  }

  async note<T extends WorkEnd>(
    { label, nodeId, prompt, threadId }: Record<'label' | 'nodeId' | 'prompt' | 'threadId', string>,
    work: () => Promise<T>,
  ): Promise<T> {
    const session = { threadId }
    const step: AutomationDebugStep = {
      stepId: randomUUID(),
      nodeId,
      nodeType: 'runAiPromptAction',
      label,
      status: 'running',
      inputs: show({ prompt }),
      output: show({ session }),
      variablesBefore: NOTHING,
      variablesAfter: NOTHING,
      variableChanges: NOTHING,
      startedAtMs: Date.now(),
    }
    this.record.steps.push(step)
    this.tell(this.record)
    try {
      const end = await work()
      step.status = 'succeeded'
      // A plan takes precedence over the answer as the response that is shown.
      step.output = show({ session, response: end.plan ?? end.answer })
      return end
    } catch (error) {
      // If `end` has closed the record while the work was going on, its error is taken for a
      // consequence of that and counts as canceled.
      step.status = this.record.status === 'running' ? 'failed' : 'canceled'
      step.error = (error as Error).message
      throw error
    } finally {
      step.finishedAtMs = Date.now()
      step.durationMs = step.finishedAtMs - step.startedAtMs
      this.tell(this.record)
    }
  }
  end(status: 'succeeded' | 'failed' | 'canceled', error: string | null = null): void {
    // The first call decides: a later one can't turn a canceled run into a failed one.
    if (this.record.status !== 'running') return
    for (const step of this.record.steps) if (step.status === 'running') step.status = 'canceled'
    Object.assign(this.record, { status, error, finishedAtMs: Date.now() })
    this.tell(this.record)
  }
}
