import { randomUUID } from 'node:crypto'
import type { Task, TaskPlan, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import type { EffectiveSizeValues, EffectiveTaskValues } from '@shared/tasks/effective-settings.ts'
import type { AgentWork, WorkEnd } from '../../ai/work-threads.ts'
import type { TaskRecords } from '../task-records.ts'
import type { TaskBrief } from './step-prompts.ts'
import { remind } from './step-prompts.ts'
import { findRecord, type StepReports } from './step-reports.ts'
import { type StepDesk, TASK_THREAD } from './step-tools.ts'

/** Ends a step that was stopped; nobody has to be told. */
export class StepStopped extends Error {}

export interface StepPlace {
  cwd: string
  projectRootPath: string
}
/** One question to an agent of the step. */
export interface Question {
  prompt: string
  readOnly: boolean
  /** Goes on in a thread that knows the task already. */
  threadId?: string | null
  /** What the thread is called beside the task. */
  label?: string
  workstream?: number
  /** The step to which the thread belongs, when it isn't the one at work. */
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

/** One step of one task at work, with the agents that work on it. */
export class StepRun {
  readonly runId = randomUUID()
  readonly threads = new Set<string>()
  isStopped = false
  /** Settles when none of its agents works any more. */
  ended: Promise<void> = Promise.resolve()
  place: StepPlace | undefined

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
    return { task, comments: entries.filter(({ kind }) => kind === 'comment') }
  }
  stop(): void {
    this.isStopped = true
    for (const threadId of this.threads) this.work.stop(threadId)
  }

  /** Lets an agent work on it; fails when the agent does. */
  async ask(question: Question): Promise<Answer> {
    const { task } = this
    const step = question.step ?? this.step
    const threadId = question.threadId ?? `${TASK_THREAD}${randomUUID()}`
    const { agentId, model, effort, speed } = this.settings.ai[step]
    const desk: StepDesk = { reports: {}, sliceSizes: this.size.childSizes.value }
    this.desks.set(threadId, desk)
    this.threads.add(threadId)
    this.noteThread(threadId, step)
    try {
      const end = await this.work.run(
        {
          threadId,
          title: `#${task.number} ${question.label ?? STEP_NAMES[step]}: ${task.title}`,
          ...this.place!,
          agent: {
            agentId: agentId.value,
            model: model.value,
            effort: effort.value,
            speed: speed.value,
          },
          pictureIds: task.attachments,
          readOnly: question.readOnly,
          permissionMode: question.readOnly ? null : this.settings.implementationPermissionMode.value,
          link: {
            kind: 'task',
            projectId: task.projectId,
            taskId: task.id,
            taskNumber: task.number,
            step,
            ...(question.workstream !== undefined && { workstream: question.workstream }),
          },
          source: { kind: 'taskStep', taskRef: `#${task.number} ${task.title}`, step },
        },
        question.prompt,
      )
      if (this.isStopped) throw new StepStopped()
      // Somebody pressed Stop in the thread itself.
      if (end.outcome === 'stopped') {
        this.isStopped = true
        throw new StepStopped()
      }
      if (end.outcome === 'failed') throw new Error(end.error ?? 'The agent failed.')
      return { ...end, threadId, reports: desk.reports }
    } finally {
      this.threads.delete(threadId)
      this.desks.delete(threadId)
    }
  }

  /**
   * Asks for something to be handed in. An agent that forgot it is reminded once; one that has no tools answers in words.
   */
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
    const second = await this.ask({ ...question, prompt: remind(tool), threadId })
    const report = second.reports[kind] ?? readAnswer(second, parse)
    if (!report)
      throw new Error(`The agent ended without a result (${tool}). Retry, or choose another agent.`)
    return { report, threadId }
  }
  /** Some agents can only write their plan as an answer. */
  async askForPlan(question: Question): Promise<{ report: TaskPlan; threadId: string }> {
    const { reports, plan, answer, threadId } = await this.ask(question)
    const markdown = (plan || answer).trim()
    if (!reports.plan && !markdown)
      throw new Error('The agent ended without a plan. Retry, or choose another agent.')
    return { report: reports.plan ?? { markdown, workstreams: [] }, threadId }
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

/** Runs the work for each item, so many at once. */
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
