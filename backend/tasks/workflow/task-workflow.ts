import { setImmediate as breathe } from 'node:timers/promises'
import type { AutomationDebugRun } from '@shared/automations/records.ts'
import type { Task, TaskStatusRole, TaskWorkflow, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { findLimitReset } from '@shared/ai/usage-limit.ts'
import { toErrorMessage } from '@shared/errors.ts'
import {
  type EffectiveTaskSettings,
  flattenEffectiveTaskSettings,
  inheritedTaskSettings,
  resolveTaskSize,
} from '@shared/tasks/effective-settings.ts'
import {
  countRunningStepsByStep,
  effectivePostCompletionAction,
  isTaskAtWork,
  roleOfStatus,
  statusOfRole,
  stepModeOf,
} from '@shared/tasks/workflow-rules.ts'
import { withStepMode } from '@shared/tasks/task-permissions.ts'
import { type AgentWork, TASK_THREAD } from '../../ai/work-threads.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import type { WorkflowAutomations } from '../../automations/workflow-automations.ts'
import { gitClient } from '../../git/git-client.ts'
import { callAt } from '../../call-at.ts'
import { whenConnected } from '../../when-connected.ts'
import { putInStatus } from '../move-task.ts'
import type { TaskEdit, TaskRecords } from '../task-records.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'
import { runAutomatedStep } from './automated-step.ts'
import { builtinWorkflowId } from './builtin-workflows.ts'
import { RunLog } from './run-log.ts'
import { sizeValuesOf, type Standing, standingOf } from './standing.ts'
import { recapPrompt } from './step-prompts.ts'
import { StepRun, StepStopped } from './step-run.ts'
import { createStepTools, type StepDesk } from './step-tools.ts'
import { type StepEnd, STEPS } from './steps.ts'
import type { TaskPlaces } from './task-places.ts'
import type { TaskWorkflows } from './task-workflows.ts'

/** How long to wait before looking again if a folder still has uncommitted changes. */
const DIRTY_MS = 10_000
const STOP_MS = 5000

const isOn = ({ untilMs }: NonNullable<TaskWorkflow['limit']>) => untilMs > Date.now()
/** How long to wait at least for a used-up subscription. Agents may name a time that has passed already. */
const LIMIT_MS = 30_000
const latest = (untilMs: number) => Math.max(untilMs, Date.now() + LIMIT_MS)
const statusFor = (role: TaskStatusRole) => statusOfRole(TASK_STATUSES, role)!.id
const haveChildrenEnded = ({ facts, workflow }: Task) =>
  workflow.state === 'waitingOnChildren' && facts.childTotal > 0 && facts.childDone === facts.childTotal

/** Sorts queued tasks by their time in the queue, but those of the same column by their order on the board. */
function inTurn(queued: readonly Task[]): Task[] {
  const columnOf = ({ projectId, status }: Task) => `${projectId} ${status}`
  const columns = new Map(queued.map(task => [columnOf(task), [] as Task[]]))
  for (const task of queued.toSorted((one, other) => other.rank - one.rank || other.number - one.number))
    columns.get(columnOf(task))!.push(task)
  return queued
    .toSorted((one, other) => (one.workflow.queuedAt ?? 0) - (other.workflow.queuedAt ?? 0))
    .map(task => columns.get(columnOf(task))!.pop()!)
}

/**
 * Runs agents for tasks, depending on the column that a task is in. What happens next follows from the task's record alone. So
 * after a change or a restart, it is enough to look at all tasks again.
 */
export class TaskEngine {
  private readonly runs = new Map<string, StepRun>()
  private readonly desks = new Map<string, StepDesk>()
  private readonly lowDiskAllowed = new Set<string>()
  private readonly dirtyUntil = new Map<string, number>()
  /** Tasks that the person has started again although the agent's subscription was used up. They may know better. */
  private readonly limitsIgnored = new Set<string>()
  private cancelClock = () => {}
  /** Threads in which an agent works on the next step already, by task. */
  private readonly takenUp = new Map<string, string>()
  /** Projects whose tasks may go on. True if only settings have changed there. */
  private readonly toLookAt = new Map<string, boolean>()
  private isLooking = false
  private isAwake = false

  private automations: { choice: TaskWorkflows; runs: WorkflowAutomations } | undefined

  constructor(
    private readonly records: TaskRecords,
    private readonly work: AgentWork,
    private readonly places: TaskPlaces,
    private readonly settingsOf: (task: Task) => EffectiveTaskSettings,
  ) {
    work.offerTools(
      TASK_THREAD,
      createStepTools(threadId => this.desks.get(threadId)),
    )
    work.onWaiting((threadId, isWaiting) => this.noteWaiting(threadId, isWaiting))
    work.onTakenUp(threadId => this.takeUp(threadId))
    records.onChange(projectId => this.look(projectId))
  }

  useAutomations(choice: TaskWorkflows, runs: WorkflowAutomations): void {
    this.automations = { choice, runs }
    runs.onChange(() => this.lookEverywhere(true))
  }
  private handlerOf(task: Task, step: TaskWorkflowStep | null, settings: EffectiveTaskSettings) {
    if (!step || !this.automations) return null
    const size = resolveTaskSize(task, flattenEffectiveTaskSettings(settings))
    return this.automations.choice.find(task.projectId, step, size)
  }

  /** Starts the engine. It continues with tasks that were waiting when Orvo ended. */
  wake(): void {
    if (this.isAwake) return
    this.isAwake = true
    this.lookEverywhere()
  }
  lookEverywhere(isBySettings = false): void {
    if (!this.isAwake) return
    for (const projectId of this.records.store.listProjects()) this.look(projectId, isBySettings)
  }
  /** Looks at a project's tasks a moment later. Several changes at the same time need that only once. */
  look(projectId: string, isBySettings = false): void {
    if (!this.isAwake) return
    this.toLookAt.set(projectId, isBySettings && this.toLookAt.get(projectId) !== false)
    if (!this.isLooking) void this.lookInTurn()
  }
  /** Looks at one project after the other. Lets other work run in between, because a project may have thousands of tasks. */
  private async lookInTurn(): Promise<void> {
    this.isLooking = true
    try {
      for (const [id, isBySettings] of this.toLookAt) {
        await breathe()
        if (!this.isAwake) return
        this.toLookAt.delete(id)
        this.settle(id, isBySettings)
      }
      this.isLooking = false
      this.startNext()
    } catch (error) {
      this.isLooking = false
      console.error('[tasks] the workflow could not go on:', error)
    }
  }

  private setWorkflow(edit: TaskEdit, taskId: string, patch: Partial<TaskWorkflow>): void {
    edit.update(taskId, { workflow: { ...edit.get(taskId).workflow, ...patch } })
  }
  private change(task: Task, patch: Partial<TaskWorkflow>, more?: (edit: TaskEdit) => void): void {
    this.records.edit(task.projectId, edit => {
      this.setWorkflow(edit, task.id, patch)
      more?.(edit)
    })
  }

  private settle(projectId: string, isBySettings: boolean): void {
    const tasks = this.records.tasksOf(projectId)
    for (const run of this.runs.values())
      if (run.projectId === projectId && !tasks.has(run.taskId) && !run.isStopped) run.stop()
    for (const task of tasks.values()) {
      if (this.runs.has(task.id)) continue
      const { state, step } = task.workflow
      if (isTaskAtWork(task)) {
        // The agent has ended with Orvo, so the step was interrupted.
        this.change(task, { state: 'stopped', reason: null }, edit =>
          edit.event(task.id, 'system', { kind: 'stepInterrupted', step: step! }),
        )
        continue
      }
      if (state === 'stopped' || state === 'error') continue
      if (haveChildrenEnded(task)) {
        this.records.edit(projectId, edit => this.toReview(edit, task.id))
        continue
      }
      const standing = this.standingOf(task)
      const { workflow } = task
      // People do this task's step, and go on with it although agents get that step from now on. Otherwise, one setting would start
      // agents on a whole column.
      if (isBySettings && state === 'idle' && !step && standing.step && standing.state !== 'idle') {
        const overrides = withStepMode(task.overrides, standing.step, 'human')
        this.records.edit(projectId, edit => edit.update(task.id, { overrides }))
        continue
      }
      const isSame = (Object.keys(standing) as (keyof Standing)[]).every(
        key => workflow[key] === standing[key],
      )
      if (!isSame)
        this.change(task, { ...standing, ...(standing.state === 'queued' && { queuedAt: Date.now() }) })
    }
  }

  private standingOf(task: Task): Standing {
    const settings = this.settingsOf(task)
    return standingOf(task, settings, wanted => this.handlerOf(task, wanted, settings) !== null)
  }
  private getsAiReview(task: Task): boolean {
    return stepModeOf(inheritedTaskSettings(this.settingsOf(task))!, task, 'review') === 'ai'
  }
  /** Tells if an agent would begin on the task by itself, either now or once its sub-tasks are completed. */
  whenStarts(task: Task): 'now' | 'later' | null {
    const { state } = task.workflow
    if (isTaskAtWork(task) || state === 'stopped' || state === 'error') return null
    if (haveChildrenEnded(task)) return this.getsAiReview(task) ? 'now' : null
    const standing = this.standingOf(task)
    return standing.state === 'queued' ? 'now' : standing.state === 'waitingOnChildren' ? 'later' : null
  }

  private startNext(): void {
    const queued = this.records.store
      .listProjects()
      .flatMap(id => [...this.records.tasksOf(id).values()])
      .filter(({ id, workflow }) => workflow.state === 'queued' && !this.runs.has(id))
    const limits = queued.flatMap(({ workflow: { limit } }) => (limit && isOn(limit) ? limit : []))
    for (const task of inTurn(queued)) {
      const agent = limits.length > 0 && !this.limitsIgnored.has(task.id) && this.agentOf(task)
      const limit = limits.find(one => one.agent === agent) ?? null
      const reason = limit ? 'usageLimit' : this.whyNot(task)
      if (reason === null) void this.start(task)
      else if (reason !== task.workflow.reason || limit?.untilMs !== task.workflow.limit?.untilMs)
        this.change(task, { reason, limit })
    }
    this.cancelClock()
    const next = Math.min(...limits.map(({ untilMs }) => untilMs))
    if (limits.length) this.cancelClock = callAt(next, () => void this.lookAtClock())
  }
  private async lookAtClock(): Promise<void> {
    await whenConnected()
    this.lookEverywhere()
  }
  /** Returns a text that stands for the agent of a task's step, with the subscription and model that it uses. */
  private agentOf(task: Task): string {
    const step = task.workflow.step!
    const settings = this.settingsOf(task)
    const { agentId, model } = settings.effective.ai[step]
    const automation = this.handlerOf(task, step, settings)?.automation.id
    // A project may have an account of its own.
    return [task.projectId, automation ?? agentId.value, automation ? null : model.value].join(' ')
  }
  private whyNot(task: Task): TaskWorkflow['reason'] {
    const step = task.workflow.step!
    const { effective } = this.settingsOf(task)
    const running = [...this.runs.values()]
    const sameStep = running.filter(run => run.projectId === task.projectId && run.step === step).length
    const recorded = countRunningStepsByStep(this.records.tasksOf(task.projectId).values())[step]
    if (Math.max(sameStep, recorded) >= effective.maxParallel[step].value) return 'capacity'
    const agents = running.reduce((sum, run) => sum + Math.max(1, run.threads.size), 0)
    if (agents >= effective.maxConcurrentAgents.value) return 'agentLimit'
    const place = this.placeOf(task, step)
    const writes = step === 'implementation'
    const isBusy = running.some(run => {
      const other = this.records.find(run.taskId)
      return other && (writes || run.step === 'implementation') && this.placeOf(other, run.step) === place
    })
    if (isBusy) return 'envBusy'
    return (this.dirtyUntil.get(task.id) ?? 0) > performance.now() ? 'envDirty' : null
  }

  private getsWorktree(task: Task, step: TaskWorkflowStep): boolean {
    if (step === 'review' || this.places.hasPlace(task)) return false
    return this.settingsOf(this.places.ownerOf(task)).effective.autoCreateEnv.value
  }
  /** Returns a text that stands for the folder in which a task will be worked on, even if its worktree doesn't exist yet. */
  private placeOf(task: Task, step: TaskWorkflowStep): string {
    return this.getsWorktree(task, step)
      ? `new for ${this.places.ownerOf(task).id}`
      : this.places.folderOf(task)
  }

  /**
   * Returns the folder that has a task's work. If agents are about to begin on it in a new worktree, that is created first. What is
   * done for the task until then would otherwise happen in the project's own folder, with the person's files.
   */
  async findWork(taskId: string): Promise<string> {
    const task = this.records.get(taskId)
    const { state, step } = task.workflow.state === 'idle' ? this.standingOf(task) : task.workflow
    if (state !== 'idle' && step && this.getsWorktree(task, step))
      await this.places.make(taskId, this.lowDiskAllowed.has(taskId))
    return await this.places.findWork(taskId)
  }

  private async start(task: Task): Promise<void> {
    const step = task.workflow.step!
    const settings = this.settingsOf(task)
    const size = sizeValuesOf(task, settings)!
    const { records, work, desks } = this
    const run = new StepRun(task.id, task.projectId, step, records, work, desks, settings.effective, size)
    this.runs.set(task.id, run)
    this.limitsIgnored.delete(task.id)
    run.ended = this.carryOut(run, settings).finally(() => {
      if (this.runs.get(task.id) === run) this.runs.delete(task.id)
      this.look(task.projectId)
    })
    await run.ended
  }
  private async carryOut(run: StepRun, settings: EffectiveTaskSettings): Promise<void> {
    const { taskId, projectId, step, runId } = run
    const { effective } = settings
    try {
      if (step === 'implementation' && (await this.wouldMix(run.task, settings))) {
        this.dirtyUntil.set(taskId, performance.now() + DIRTY_MS)
        setTimeout(() => this.look(projectId), DIRTY_MS).unref()
        return
      }
      const isResumed = run.task.workflow.threads[step].length > 0 && !run.task.workflow.fixRounds
      // Withdraws the open questions of earlier agents. If the person answered one later, two agents would work on the same step.
      run.takenUp = this.takenUp.get(taskId)
      this.takenUp.delete(taskId)
      for (const threadId of run.task.workflow.threads[step])
        if (threadId !== run.takenUp) this.work.withdraw(threadId)
      const handler = this.handlerOf(run.task, step, settings)
      if (!handler && this.automations) {
        const size = resolveTaskSize(run.task, flattenEffectiveTaskSettings(settings))!
        const tell = (log: AutomationDebugRun) =>
          this.automations!.runs.showRun(log, () => void this.stop(taskId, runId))
        run.log = new RunLog(runId, builtinWorkflowId(step, size), taskId, tell)
      }
      const begun = { state: 'running', reason: null, error: null, limit: null, runId } as const
      this.change(run.task, begun, edit => {
        edit.event(taskId, 'ai', { kind: 'stepStarted', step, resume: isResumed })
        // The step's agent reads the task as it is now, but only planning writes a new plan.
        const { plan, workflow } = edit.get(taskId)
        const isPlanOld = step === 'implementation' && !!plan && !!workflow.earlierText
        if (step !== 'review') this.setWorkflow(edit, taskId, { earlierText: isPlanOld ? 'plan' : null })
        // Work that begins now isn't merged yet, so an earlier merge no longer counts.
        if (step === 'implementation' && edit.get(taskId).isMerged) edit.update(taskId, { isMerged: false })
        if (roleOfStatus(TASK_STATUSES, edit.get(taskId).status) === 'planned')
          putInStatus(edit, taskId, statusFor('implementing'), 'ai')
      })
      if (effective.autoArchivePreviousStepThreads.value && run.size.shape !== 'singleThread')
        this.archiveEarlier(run)
      const makesOwn = this.getsWorktree(run.task, step)
      run.place = await this.places.prepare(taskId, makesOwn, this.lowDiskAllowed.delete(taskId))
      const base = step === 'implementation' ? await this.baseOf(run) : null
      const end = handler
        ? await runAutomatedStep(run, handler, this.automations!.runs, this.records, this.work)
        : await STEPS[step](run, this.records)
      run.log?.end('succeeded')
      this.finish(run, end, base)
    } catch (error) {
      // Orvo is closing, and may have closed its records already. Its next start marks the step and its log as interrupted.
      if (!this.isAwake) return
      if (error instanceof StepStopped || run.isStopped) this.noteStopped(run)
      else {
        const message = toErrorMessage(error)
        run.log?.end('failed', message)
        this.fail(run, message, findLimitReset(message))
      }
      await run.halt()
    }
  }
  /** Tells if uncommitted changes in the project's folder would get mixed up with those of the task. */
  private async wouldMix(task: Task, settings: EffectiveTaskSettings): Promise<boolean> {
    if (
      this.getsWorktree(task, 'implementation') ||
      this.places.worktreeOf(task) ||
      task.workflow.threads.implementation.length
    )
      return false
    const isCommitted = effectivePostCompletionAction(task, inheritedTaskSettings(settings)) !== null
    const isLeftThere = [...this.records.tasksOf(task.projectId).values()].some(
      ({ workflow: { postCompletion } }) =>
        postCompletion?.outcome === 'succeeded' && postCompletion.migrateMode === 'uncommittedChanges',
    )
    if (!isCommitted && !isLeftThere) return false
    return await gitClient.run('isDirty', { cwd: this.places.rootOf(task.projectId) }).catch(() => false)
  }
  /** Returns the current commit if the task is worked on in the project's own folder. Null otherwise. */
  private async baseOf({ task }: StepRun): Promise<string | null> {
    if (this.places.worktreeOf(task)) return null
    const cwd = this.places.rootOf(task.projectId)
    return await gitClient.run('readHead', { cwd }).catch(() => null)
  }
  private archiveEarlier({ task, step }: StepRun): void {
    const { threads } = task.workflow
    const order: TaskWorkflowStep[] = ['planning', 'implementation', 'review']
    // Corrections are made in the thread that did the work, so that thread isn't archived.
    const earlier =
      step === 'implementation'
        ? ['planning' as const, 'review' as const]
        : order.slice(0, order.indexOf(step))
    const kept = new Set(threads[step])
    // A thread that the person has open isn't archived.
    for (const id of earlier.flatMap(other => threads[other]))
      if (!kept.has(id) && !this.work.isShown(id)) this.work.archive(id)
  }

  private finish(run: StepRun, end: StepEnd, base: string | null): void {
    const { task, projectId, taskId, step } = run
    const settings = this.settingsOf(task)
    const outcome = end.kind === 'reviewed' && !end.approved ? 'changesRequested' : 'success'
    const idle = { state: 'idle', reason: null, error: null } as const
    let isForPerson = false
    const agent = this.agentOf(task)
    this.records.edit(projectId, edit => {
      // The agent works again, perhaps because the person has paid for more.
      for (const { id, workflow } of this.records.tasksOf(projectId).values())
        if (workflow.limit?.agent === agent) this.setWorkflow(edit, id, { limit: null })
      edit.event(taskId, 'ai', {
        kind: 'stepFinished',
        step,
        outcome,
        ...(end.message && { message: end.message }),
      })
      if (step === 'planning') {
        if (edit.get(taskId).workflow.earlierText) this.setWorkflow(edit, taskId, { earlierText: 'plan' })
        if (end.kind === 'proposed')
          this.setWorkflow(edit, taskId, {
            ...idle,
            reason: 'proposalPending',
            pendingProposalId: end.proposalId,
            wishes: null,
          })
        else {
          // With `step: 'planning'`, the task waits until the person has seen the plan. Without it, the work begins at once.
          this.setWorkflow(edit, taskId, {
            ...idle,
            step: settings.effective.reviewPlans.value ? 'planning' : null,
          })
          putInStatus(edit, taskId, statusFor('planned'), 'ai')
        }
      } else if (step === 'implementation') {
        const changes = base ? { changes: { localBaseSha: task.workflow.changes?.localBaseSha ?? base } } : {}
        this.setWorkflow(edit, taskId, { ...idle, step: null, fixes: null, ...changes })
        isForPerson = this.toReview(edit, taskId)
      } else {
        const rounds = task.workflow.fixRounds ?? 0
        const limit = run.size.maxReviewIterations.value
        const isBack = outcome === 'changesRequested' && rounds < limit
        this.setWorkflow(edit, taskId, { ...idle, step: null, fixRounds: isBack ? rounds + 1 : 0 })
        if (isBack) return putInStatus(edit, taskId, statusFor('implementing'), 'ai')
        if (outcome === 'changesRequested') edit.event(taskId, 'ai', { kind: 'reviewLimitReached', rounds })
        isForPerson = this.toPerson(edit, taskId, settings, outcome === 'success')
      }
    })
    if (isForPerson && settings.effective.generateReviewRecap.value) void this.recap(run)
    if (end.kind === 'proposed' && settings.effective.autoAcceptSlicePlans.value)
      this.onProposal?.(end.proposalId)
  }
  /** Called with each plan that is accepted automatically. */
  onProposal: ((proposalId: string) => void) | undefined

  /** Moves a task to a review, either by an agent or by the person. Returns true if the person is next. */
  private toReview(edit: TaskEdit, taskId: string): boolean {
    const task = edit.get(taskId)
    const settings = this.settingsOf(task)
    this.setWorkflow(edit, taskId, { state: 'idle', step: null, reason: null })
    if (!this.getsAiReview(task)) return this.toPerson(edit, taskId, settings)
    putInStatus(edit, taskId, statusFor('aiReviewing'), 'ai')
    return false
  }
  private toPerson(
    edit: TaskEdit,
    taskId: string,
    settings: EffectiveTaskSettings,
    isApproved = true,
  ): boolean {
    // Sub-tasks are usually reviewed together with their parent, so they are completed at once. But a rejected sub-task stays open,
    // because the parent's review doesn't know what was wrong.
    const isDone = isApproved && edit.get(taskId).facts.isPart && !settings.effective.sliceHumanReview.value
    putInStatus(edit, taskId, statusFor(isDone ? 'done' : 'humanReview'), 'ai')
    return !isDone
  }
  private async recap(run: StepRun): Promise<void> {
    const threadId = run.task.workflow.threads.implementation.at(-1)
    if (!threadId || !run.place) return
    try {
      const { answer } = await run.ask({
        prompt: recapPrompt(run.brief),
        readOnly: true,
        threadId,
        step: 'implementation',
        label: 'Recap',
      })
      if (!answer.trim() || !this.records.find(run.taskId)) return
      this.records.edit(run.projectId, edit =>
        edit.entry(run.taskId, 'ai', { kind: 'comment', body: answer.trim(), attachments: [], recap: true }),
      )
    } catch (error) {
      if (!(error instanceof StepStopped)) console.error('[tasks] no recap could be written:', error)
    }
  }

  /** Notes that a step has failed. If only the agent's subscription is used up, the step goes on once that begins anew. */
  private fail({ taskId, step }: StepRun, message: string, untilMs: number | null): void {
    const task = this.records.find(taskId)
    if (!task) return
    const now: Partial<TaskWorkflow> = untilMs
      ? {
          state: 'queued',
          reason: 'usageLimit',
          limit: { agent: this.agentOf(task), untilMs: latest(untilMs) },
        }
      : { state: 'error', reason: null, error: message }
    this.change(task, now, edit => edit.event(taskId, 'system', { kind: 'workflowError', step, message }))
  }
  private noteStopped({ taskId, step }: StepRun): void {
    const task = this.records.find(taskId)
    if (!task || !isTaskAtWork(task)) return
    this.change(task, { state: 'stopped', reason: null }, edit =>
      edit.event(taskId, 'user', { kind: 'stepStopped', step }),
    )
  }
  private noteWaiting(threadId: string, isWaiting: boolean): void {
    const run = [...this.runs.values()].find(({ threads }) => threads.has(threadId))
    const task = run && this.records.find(run.taskId)
    if (task && isTaskAtWork(task)) this.change(task, { state: isWaiting ? 'awaitingInput' : 'running' })
  }

  /** Continues an interrupted step, because the person has answered its agent's question from before a restart. */
  private takeUp(threadId: string): void {
    const task = this.records.store
      .listProjects()
      .flatMap(id => [...this.records.tasksOf(id).values()])
      .find(({ workflow: { state, step, threads } }) => {
        const isInterrupted = state === 'stopped' || state === 'error'
        return isInterrupted && step && threads[step].at(-1) === threadId
      })
    if (!task) return
    const settings = this.settingsOf(task)
    const { step } = task.workflow
    const shape = sizeValuesOf(task, settings)?.shape
    // If several agents or an automation work on the step, it isn't known which part this thread has done. Then the step isn't
    // continued.
    const isAlone = shape !== 'slices' && (shape !== 'workstreams' || step !== 'review')
    if (!isAlone || this.handlerOf(task, step, settings)) return
    this.takenUp.set(task.id, threadId)
    this.retry(task.id, false)
  }

  /** Tells if the last agent of the task's current step has got its prompt. Its thread then shows the reason of a failure. */
  hasAgentBegun(taskId: string): boolean {
    return this.runs.get(taskId)?.hasBegun === true
  }
  listAgentsOf(taskId: string): string[] {
    return [...(this.runs.get(taskId)?.threads ?? [])]
  }
  /**
   * Stops the agents of a task. With `runId`, only that run is stopped, because the person may not have seen that a newer one has
   * begun.
   */
  async stop(taskId: string, runId?: string): Promise<void> {
    const run = this.runs.get(taskId)
    if (runId && run?.runId !== runId) return
    const task = this.records.get(taskId)
    if (!run) {
      if (task.workflow.state === 'queued') this.change(task, { state: 'stopped', reason: null })
      return
    }
    run.stop()
    this.noteStopped(run)
    const late = new Promise(done => setTimeout(done, STOP_MS).unref())
    await Promise.race([run.ended, late])
  }
  retry(taskId: string, allowLowDisk: boolean): void {
    const task = this.records.get(taskId)
    // The step runs already, for example after a double click.
    if (task.workflow.state !== 'stopped' && task.workflow.state !== 'error') return
    if (allowLowDisk) this.allowLowDisk(taskId)
    this.limitsIgnored.add(taskId)
    // The person has started the step again themselves, so it no longer counts as a chain of automations that start each other.
    this.change(task, { state: 'idle', reason: null, error: null }, edit =>
      edit.update(taskId, { chain: undefined }),
    )
  }
  /**
   * Retries steps that were stopped because a budget was spent. Called when budgets have changed or a new budget period has begun.
   */
  continuePaid(): void {
    if (!this.isAwake) return
    for (const projectId of this.records.store.listProjects())
      for (const task of this.records.tasksOf(projectId).values())
        if (task.workflow.error?.includes(BUDGET_SPENT))
          this.change(task, { state: 'idle', reason: null, error: null })
  }
  allowLowDisk(taskId: string): void {
    this.lowDiskAllowed.add(taskId)
  }
  /** Starts nothing more, because Orvo is closing. The next start marks running steps as interrupted. */
  close(): void {
    this.isAwake = false
    this.cancelClock()
  }
}
