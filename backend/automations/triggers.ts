import type { AutomationChain } from '@shared/automations/chain.ts'
import { findDueRun, nextCronRun } from '@shared/automations/cron-schedule.ts'
import { parseCron } from '@shared/automations/cron-syntax.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { Automation, AutomationDebugRun, AutomationNode } from '@shared/automations/records.ts'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { Task } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { PullRequestHappening, PullRequestNews } from '@shared/pull-requests/polling.ts'
import { whenConnected } from '../when-connected.ts'
import { findTaskStatus } from './find-task-status.ts'
import type { Backend } from '../service.ts'
import { causeOf, describeLength, lengthen, MAX_IN_A_ROW, newChain, noteCause } from '../chains.ts'
import type { LastingRun } from './runs.ts'
import type { Start } from './start-line.ts'
import { findFolderProject } from '../workspace/templates/binding-project.ts'

/**
 * How often schedules are compared with the clock. `callAt` can't do that: it waits for a fixed time, but when a schedule is due
 * changes if the computer gets another time or time zone.
 */
const LOOK_MS = 20_000
/** If the last check was longer ago, the computer has slept, or Orvo was closed. */
const AWAKE_MS = 3 * LOOK_MS
/** If the clock was set back by more than this, it had been wrong before. */
const MOST_BACK_MS = 60 * 60_000
/** If a pull request starts automations again within this time, what they did may be the cause, for example a push. */
const AGAIN_MS = 60 * 60_000
const LAUNCH = 'automation-launch'
const CHECKED = 'checkedUntil'

const PULL_REQUEST_TRIGGERS: Record<PullRequestHappening, AutomationNodeType> = {
  opened: 'pullRequestOpenedTrigger',
  reviewRequested: 'pullRequestReviewRequestedTrigger',
  checksFailed: 'pullRequestChecksFailedTrigger',
  merged: 'pullRequestMergedTrigger',
  reviewSubmitted: 'pullRequestReviewSubmittedTrigger',
}

/** Says why an automation waits for the person. Colleagues alone may have caused what happened to a pull request. */
export function describeWait({ chain, seeds }: Start): string {
  // Agents that were set off by an earlier start may also have made the chain too long.
  if (!seeds.pullRequest || chain.depth <= MAX_IN_A_ROW) return describeLength(chain)
  const times = MAX_IN_A_ROW + 1
  return `This was started ${times} times by ${chain.startedBy}, each time within an hour of the last.`
}

type Fire = (start: Start) => void
interface Known {
  automations: () => readonly Automation[]
  projects: () => readonly Project[]
  task: (taskId: string) => Promise<Task | null>
  /** Returns the automations whose prompts led to what a thread does now. */
  promptersOf: (threadId: string) => readonly string[]
  /** Returns the chain for what the agent of a thread starts. */
  chainOf: (threadId: string) => AutomationChain | undefined
  /** Returns the chain of the automation whose step starts or stops a script now. */
  chainOn: (scriptKey: string) => AutomationChain | undefined
  /** Returns the chain of the automation or agent for which the page does something now. Undefined if the person does it. */
  chainOfPage: () => AutomationChain | undefined
  /** Tells if a run that a trigger has started still goes on, or waits to begin. */
  isBusy: (automationId: string, triggerNodeId: string) => boolean
  /** Returns the run that a trigger has started and that still goes on, first one that waits for the person's answer. */
  findRun: (automationId: string, triggerNodeId: string) => LastingRun | undefined
  /** Tells the person that a schedule was due and not started, because of this run. */
  tellMissed: (automation: Automation, run: LastingRun) => void
  /** Removes that message, because the person has stopped the run. */
  withdrawMissed: (automationId: string, executionId: string) => void
  /** Tells if a trigger has started a run since the given time. */
  hasRunSince: (automationId: string, triggerNodeId: string, since: number) => boolean
}

export class Triggers {
  private timer: NodeJS.Timeout | undefined
  isStarted = false
  /** Schedules before this time have been dealt with. */
  private checkedUntil = 0
  /** Times until this one come a second time, because the clock was set back. */
  private repeatedUntil = 0
  /**
   * The runs because of which a schedule wasn't started, and when it was last due while the run waited for the person. Null if the
   * run worked all the time.
   */
  private readonly missed = new Map<string, Date | null>()
  private readonly statuses = new Map<string, string>()
  private readonly busy = new Map<string, boolean>()
  /** The keys of the requests with which each thread waits for the person. */
  private readonly waiting = new Map<string, readonly string[]>()

  constructor(
    private readonly backend: Backend,
    private readonly known: Known,
    private readonly fire: Fire,
  ) {}

  start(): void {
    if (this.isStarted) return
    this.isStarted = true
    const { backend } = this
    backend.onEvent('pane-status:changed', ({ status: { displayStatus: status, key } }) => {
      if (this.statuses.get(key) === status) return
      this.statuses.set(key, status)
      const cause = this.known.chainOn(key)
      if (cause || status === 'running') noteCause(key, cause ?? this.known.chainOfPage())
      this.each(
        'scriptStatusTrigger',
        ({ data }) => {
          const isIt = key === `script:${String(data.scriptId)}` && status === data.status
          return isIt ? { script: { id: data.scriptId, status } } : null
        },
        causeOf(key),
      )
    })
    backend.onEvent('ai-thread-summary:changed', ({ summary }) => this.noteThread(summary))
    backend.onEvent('task-timeline:changed', ({ taskId, upserted }) => {
      for (const { event } of upserted)
        if (event?.kind === 'statusChanged') void this.noteMove(taskId, event.from, event.to)
    })
    backend.onEvent('git:pull-request-news', news => this.notePull(news))
    // If the backend was restarted while Orvo kept running, triggers for the start of the app must not fire again.
    const launch = process.env.ORVO_LAUNCH
    const { documents } = backend.database
    const isBack = !!launch && documents.get<string>(LAUNCH, 'last') === launch
    this.checkedUntil = documents.get<number>(LAUNCH, CHECKED) ?? Date.now()
    this.keepChecked()
    this.plan()
    if (!launch || isBack) return
    documents.put(LAUNCH, 'last', launch)
    this.each('appStartTrigger', () => ({}))
  }
  close(): void {
    clearTimeout(this.timer)
    this.isStarted = false
  }

  /** Starts all automations that an event concerns. Returns false if there are none. */
  private each(
    type: AutomationNodeType,
    matches: (node: AutomationNode, automation: Automation) => Record<string, unknown> | null,
    // All automations that are started by the same event belong to the same chain.
    chain = newChain(),
  ): boolean {
    // Closing Orvo ends scripts and agents, and nothing may start because of that.
    if (!this.isStarted) return false
    const enabled = this.known.automations().filter(automation => automation.enabled)
    const starts = enabled.flatMap(automation =>
      automation.graph.nodes.flatMap(trigger => {
        const seeds = trigger.type === type ? matches(trigger, automation) : null
        return seeds ? { automation, trigger, seeds, chain } : []
      }),
    )
    for (const start of starts) this.fire(start)
    return starts.length > 0
  }

  /** Sets the timer for the next schedule. Called whenever an automation has changed. */
  plan(): void {
    if (!this.isStarted) return
    clearTimeout(this.timer)
    const since = new Date(this.checkedUntil)
    const dates: number[] = []
    for (const { enabled, graph } of this.known.automations())
      for (const { data, type } of enabled ? graph.nodes : [])
        if (type === 'cronTrigger') dates.push(nextCronRun(String(data.cron), since)?.getTime() ?? Infinity)
    // The timer also runs if there are no schedules, because a new project may bring automations.
    const wait = Math.min(LOOK_MS, Math.max(0, Math.min(...dates) - Date.now()))
    this.timer = setTimeout(() => void this.lookInTime(), wait)
    this.timer.unref()
  }
  private async lookInTime(): Promise<void> {
    const { timer } = this
    // Automations that were due during the sleep would mostly fail without a network.
    if (Date.now() - this.checkedUntil > AWAKE_MS) await whenConnected()
    // The timer was set again if automations were changed meanwhile, or stopped with Orvo.
    if (timer !== this.timer || !this.isStarted) return
    this.look()
    this.plan()
  }
  /**
   * Starts automations that are due, or were while Orvo was closed. An automation that was due several times is started once. Also
   * called before automations are changed, because a new schedule would otherwise also apply to the time before.
   */
  runDue(): void {
    if (!this.isStarted) return
    this.look()
    this.keepChecked()
  }
  private keepChecked(): void {
    this.backend.database.documents.put(LAUNCH, CHECKED, this.checkedUntil)
  }
  private look(): void {
    // Makes Node.js look up the computer's time zone again. Otherwise, schedules would keep the one from the start.
    if (!process.env.TZ) delete process.env.TZ
    const now = Date.now()
    if (now < this.checkedUntil) {
      const wasWrong = now < this.checkedUntil - MOST_BACK_MS
      this.repeatedUntil = wasWrong ? now : Math.max(this.repeatedUntil, this.checkedUntil)
      this.checkedUntil = now
    }
    if (now === this.checkedUntil) return
    const since = this.checkedUntil
    this.checkedUntil = now
    let wasDue = false
    this.each('cronTrigger', (trigger, automation) => {
      const { data, id } = trigger
      const due = findDueRun(String(data.cron), since, now)
      if (!due) return null
      wasDue = true
      // Skips a start while the last run still works. Runs that take longer than the schedule's interval would pile up otherwise.
      if (this.known.isBusy(automation.id, id)) {
        this.noteMissed(automation, trigger, due)
        return null
      }
      // As when summer time ends, only schedules for certain hours leave out the times that come again.
      const isRepeated = due.getTime() <= this.repeatedUntil && parseCron(String(data.cron)).hours
      if (isRepeated && this.known.hasRunSince(automation.id, id, due.getTime())) return null
      return { schedule: { dueAt: due.toISOString() } }
    })
    // The time of the last check only has to be stored when an automation was due.
    if (wasDue) this.keepChecked()
  }

  /**
   * A run that waits for the person may do so for days, so its schedule is made up for. Other runs may never end, such as tests that
   * wait for changed files. Without a word, the schedule would seem to go on. One for every hour or minute is often due too early.
   */
  private noteMissed(automation: Automation, { data, id }: AutomationNode, due: Date): void {
    const run = this.known.findRun(automation.id, id)
    if (!run || !(run.isAsking || parseCron(String(data.cron)).hours)) return
    const { executionId, isAsking } = run
    if (!this.missed.has(executionId)) this.known.tellMissed(automation, run)
    this.missed.set(executionId, isAsking ? due : (this.missed.get(executionId) ?? null))
  }
  /** Called when a run has ended. Starts its schedule once if that was due while the run waited for the person. */
  makeUp({ automationId, executionId, status, triggerNodeId }: AutomationDebugRun): void {
    const due = this.missed.get(executionId)
    const wasTold = this.missed.delete(executionId)
    if (wasTold && status === 'canceled') this.known.withdrawMissed(automationId, executionId)
    if (!due || status === 'canceled') return
    this.each('cronTrigger', ({ id }, automation) => {
      const isIt = automation.id === automationId && id === triggerNodeId
      return isIt ? { schedule: { dueAt: due.toISOString() } } : null
    })
  }

  private notePull({ isOwn, kind, projectId, pullRequest }: PullRequestNews): void {
    // A pull request is opened and merged only once. Automations that cause this again do so with the person's next one.
    const isOnce = kind === 'opened' || kind === 'merged'
    const name = isOnce && isOwn ? 'your pull requests' : `pull request #${pullRequest.number}`
    const cause = `${projectId} ${kind} ${name}`
    const chain = causeOf(cause, AGAIN_MS) ?? newChain()
    const hasStarted = this.each(
      PULL_REQUEST_TRIGGERS[kind],
      (_node, automation) => (automation.projectId === projectId ? { pullRequest } : null),
      chain,
    )
    if (hasStarted) noteCause(cause, lengthen(chain, { name }))
  }

  private noteThread(summary: AiThreadSummary): void {
    const { busy, cwd, error, pending, projectRootPath, status, threadId, title } = summary
    const projects = this.known.projects()
    const project = findFolderProject(projects, projectRootPath) ?? findFolderProject(projects, cwd)
    const wasBusy = this.busy.get(threadId) ?? false
    this.busy.set(threadId, busy)
    const keys = pending.map(({ key }) => key)
    // If no agent runs when a thread is first seen, its requests are from before Orvo was started, and were dealt with then.
    const known = this.waiting.get(threadId) ?? (summary.runtimeSessionKey ? [] : keys)
    const asked = pending.filter(({ key }) => !known.includes(key))
    this.waiting.set(threadId, keys)
    const isDone = !error && status !== 'error' && !summary.lastTurnStopped
    const hasEnded = wasBusy && !busy && !summary.lastTurnSteered
    const ended = hasEnded ? (isDone ? 'turnFinished' : 'turnFailed') : null
    if (!project || (!ended && !asked.length)) return
    // Threads that belong to an automation start no others. An automation could otherwise start itself again for ever, or two
    // could start each other.
    if (threadId.startsWith('automation-')) return
    const prompters = this.known.promptersOf(threadId)
    const thread = { id: threadId, threadId, title, status, error }
    this.each(
      'aiThreadTrigger',
      ({ data }, automation) => {
        if (automation.projectId !== project.id || prompters.includes(automation.id)) return null
        if (data.event !== 'needsInput') return data.event === ended ? { thread } : null
        return asked.some(({ kind }) => data.pending === 'any' || data.pending === kind) ? { thread } : null
      },
      this.known.chainOf(threadId),
    )
  }

  private async noteMove(taskId: string, from: string, to: string): Promise<void> {
    const cause = this.known.chainOfPage()
    const task = await this.known.task(taskId)
    if (!task) return
    const isOne = (wanted: unknown, status: string) =>
      typeof wanted !== 'string' || !wanted.trim() || findTaskStatus(wanted)?.id === status
    this.each(
      'taskStatusTrigger',
      ({ data }, automation) => {
        const isIt = automation.projectId === task.projectId && isOne(data.from, from) && isOne(data.to, to)
        return isIt ? { task, change: { from, to } } : null
      },
      task.chain ?? cause,
    )
  }
}
