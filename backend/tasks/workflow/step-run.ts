import { randomUUID } from 'node:crypto'
import type { Task, TaskPlan, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import type { EffectiveSizeValues, EffectiveTaskValues } from '@shared/tasks/effective-settings.ts'
import { type AgentWork, TASK_THREAD, type WorkEnd } from '../../ai/work-threads.ts'
import type { TaskRecords } from '../task-records.ts'
import type { RunLog } from './run-log.ts'
import { briefOf, remind, type TaskBrief } from './step-prompts.ts'
import { findRecord, parsePlan, type StepReports } from './step-reports.ts'
import { schemaOf, type StepDesk } from './step-tools.ts'

/** Thrown when a step was stopped. That isn't shown as an error. */
export class StepStopped extends Error {}

export interface StepPlace {
  cwd: string
  projectRootPath: string
}
export interface Question {
  prompt: string
  readOnly: boolean
  /** A thread in which to continue, because its agent knows the task already. */
  threadId?: string | null
  /** Text that is added to the thread's title. */
  label?: string
  workstream?: number
  /** The step that the thread belongs to, if that isn't the running one. */
  step?: TaskWorkflowStep
}
export interface Answer extends WorkEnd {
  threadId: string
  reports: StepReports
}

const STEP_NAMES: Record<TaskWorkflowStep, string> = {
  planning: 'Plan',
  implementation: 'Implement',
  review: 'Review',
}
/** Results that an agent has to hand in, as error messages call them. */
const RESULTS: Record<keyof StepReports, string> = {
  plan: 'a plan',
  slices: 'a proposal',
  review: 'a verdict',
  verification: 'a verdict',
}

export class StepRun {
  readonly runId = randomUUID()
  readonly threads = new Set<string>()
  isStopped = false
  /** True if the last agent had got its prompt when it ended. If not, no thread shows the reason of a failure. */
  hasBegun = false
  /** Resolves when all agents of the step have ended. */
  ended: Promise<void> = Promise.resolve()
  place: StepPlace | undefined
  /** Records what the agents do. Missing if an automation carries out the step, because that has a record of its own. */
  log: RunLog | undefined
  onStop: (() => void) | undefined
  /**
   * A thread in which an agent works on this step already. It continued because the person answered its question from before a
   * restart.
   */
  takenUp: string | undefined
  private readonly atWork = new Set<Promise<unknown>>()

  constructor(
    readonly taskId: string,
    readonly projectId: string,
    readonly step: TaskWorkflowStep,
    private readonly records: TaskRecords,
    private readonly work: AgentWork,
    private readonly desks: Map<string, StepDesk>,
    readonly settings: EffectiveTaskValues,
    readonly size: EffectiveSizeValues,
  ) {}

  get task(): Task {
    const task = this.records.find(this.taskId)
    if (!task || this.isStopped) throw new StepStopped()
    return task
  }
  get brief(): TaskBrief {
    const { task } = this
    const entries = this.records.store.listParts('entry', task.id)
    return briefOf(
      task,
      entries.filter(({ kind }) => kind === 'comment'),
    )
  }
  /**
   * Stops all agents of the step and waits until they have ended. After a failure, no other step may begin while they still work.
   */
  async halt(): Promise<void> {
    this.stop()
    await Promise.allSettled(this.atWork)
  }
  stop(): void {
    if (this.isStopped) return
    this.isStopped = true
    this.log?.end('canceled')
    this.onStop?.()
    for (const threadId of this.threads) this.work.stop(threadId)
  }

  /** Returns what all threads of the step have in common. */
  describeThread(step: TaskWorkflowStep, label = STEP_NAMES[step], workstream?: number) {
    const { task } = this
    // If one thread is used for all steps, its title doesn't name one of them.
    const prefix = this.size.shape === 'singleThread' ? '' : `${label}: `
    const { chain, id: taskId, number: taskNumber, projectId, title } = task
    return {
      title: `#${taskNumber} ${prefix}${title}`,
      ...this.place!,
      pictureIds: this.brief.pictureIds,
      link: {
        kind: 'task' as const,
        projectId,
        taskId,
        taskNumber,
        step,
        ...(workstream !== undefined && { workstream }),
      },
      source: { kind: 'taskStep' as const, taskRef: `#${taskNumber} ${title}`, step, chain },
    }
  }
  /** Makes a thread a part of the step: its agent can hand in results, and is stopped with the step. */
  async attend<T>(
    threadId: string,
    step: TaskWorkflowStep,
    work: (desk: StepDesk) => Promise<T>,
  ): Promise<T> {
    const desk: StepDesk = { reports: {}, sliceSizes: this.size.childSizes.value }
    this.noteThread(threadId, step)
    this.desks.set(threadId, desk)
    this.threads.add(threadId)
    const end = work(desk).finally(() => {
      this.threads.delete(threadId)
      this.desks.delete(threadId)
      this.atWork.delete(end)
    })
    this.atWork.add(end)
    const asked = this.work.whenAsked(threadId).then(
      () => true,
      () => false,
    )
    try {
      return await end
    } finally {
      this.hasBegun = await asked
    }
  }

  /** Waits until an agent has finished. If it has handed in its result, it needs no more answers from the person. */
  async whenDone(threadId: string, reports: StepReports, ended: Promise<WorkEnd>): Promise<WorkEnd> {
    const end = await ended
    return end.plan || Object.keys(reports).length ? end : await this.work.whenAnswered(threadId, end)
  }
  /** Sends a prompt to an agent and waits for the answer. Throws if the agent fails. */
  async ask(question: Question): Promise<Answer> {
    const step = question.step ?? this.step
    const { label, prompt, readOnly, workstream } = question
    // Continues in the given thread only if it works in the right folder, because a thread can't change that.
    const isHere = question.threadId && this.work.folderOf(question.threadId) === this.place!.cwd
    const { takenUp } = this
    this.takenUp = undefined
    const threadId = takenUp ?? (isHere ? question.threadId! : `${TASK_THREAD}${randomUUID()}`)
    const { agentId, model, effort, speed } = this.settings.ai[step]
    const details = {
      ...this.describeThread(step, label, workstream),
      threadId,
      agent: { agentId: agentId.value, model: model.value, effort: effort.value, speed: speed.value },
      readOnly,
      permissionMode: readOnly ? null : this.settings.implementationPermissionMode.value,
    }
    const work = () =>
      this.attend(threadId, step, async ({ reports }) => {
        const ended = takenUp ? this.work.end(takenUp) : this.work.run(details, prompt)
        const end = await this.whenDone(threadId, reports, ended)
        if (this.isStopped) throw new StepStopped()
        // The person has stopped the agent in its thread, so the whole step is stopped.
        if (end.outcome === 'stopped') {
          this.stop()
          throw new StepStopped()
        }
        if (end.outcome === 'failed') throw new Error(end.error ?? 'The agent failed.')
        if (end.plan) reports.plan ??= { markdown: end.plan, workstreams: [] }
        return { ...end, threadId, reports }
      })
    if (!this.log) return await work()
    const nodeId = label === 'Verify' ? 'verify' : 'agent'
    return await this.log.note({ label: label ?? STEP_NAMES[step], nodeId, prompt, threadId }, work)
  }

  /** Asks an agent for a result. If it forgets to hand it in, it is reminded once. Without tools, it can answer with JSON. */
  async askFor<K extends keyof StepReports>(
    question: Question,
    kind: K,
    tool: string,
    parse: (record: Record<string, unknown>) => NonNullable<StepReports[K]>,
  ): Promise<{ report: NonNullable<StepReports[K]>; threadId: string }> {
    const first = await this.ask(question)
    const { threadId } = first
    if (first.reports[kind]) return { report: first.reports[kind], threadId }
    const written = readAnswer(first, parse)
    if (written) return { report: written, threadId }
    const second = await this.ask({ ...question, prompt: remind(tool, schemaOf(tool)), threadId })
    const report = second.reports[kind] ?? readAnswer(second, parse)
    if (!report) throw new Error(`The agent ended without ${RESULTS[kind]}. Retry, or choose another agent.`)
    return { report, threadId }
  }
  /** Asks for a plan. A plain text isn't taken for one, because it may say why there is none. */
  askForPlan(question: Question): Promise<{ report: TaskPlan; threadId: string }> {
    return this.askFor(question, 'plan', 'write_task_plan', parsePlan)
  }

  private noteThread(threadId: string, step: TaskWorkflowStep): void {
    const { threads } = this.task.workflow
    if (threads[step].includes(threadId)) return
    this.records.edit(this.projectId, edit => {
      const { workflow } = edit.get(this.taskId)
      const own = [...workflow.threads[step], threadId]
      edit.update(this.taskId, { workflow: { ...workflow, threads: { ...workflow.threads, [step]: own } } })
      edit.event(this.taskId, 'ai', { kind: 'threadLinked', step })
    })
  }
}

function readAnswer<T>({ answer }: WorkEnd, parse: (record: Record<string, unknown>) => T): T | null {
  const record = findRecord(answer)
  if (!record) return null
  try {
    return parse(record)
  } catch {
    return null
  }
}

/** Runs `work` for each item. No more than `atOnce` run at the same time. */
export async function forEachOf<T>(
  items: readonly T[],
  atOnce: number,
  work: (item: T, index: number) => Promise<void>,
): Promise<void> {
  let next = 0
  const worker = async () => {
    while (next < items.length) {
      const index = next++
      await work(items[index]!, index)
    }
  }
  await Promise.all(Array.from({ length: Math.min(atOnce, items.length) }, worker))
}
