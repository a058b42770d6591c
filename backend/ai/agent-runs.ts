import { randomUUID } from 'node:crypto'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { newMessageId, newSegmentId } from '@shared/ai/ids.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import { type AiThreadSummary, threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AgentRun, AgentRunOutcome } from '@shared/ai/thread-work.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { AgentRunHistoryEntry } from '@shared/contract/agent-definitions.ts'
import type { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import { BUDGET_SPENT, requireBudget as requireOwnBudget } from '../ai-usage/budgets.ts'
import { afterReport } from '../chains.ts'
import { toQueuedPrompt } from './prompts/change-queue.ts'
import { isPrompt, threadTitle, turnText } from './read-view.ts'
import { programOf, specOfDefinition, summaryOfDefinition } from './definitions/definition-spec.ts'
import type { Thread } from './thread.ts'
import { addPrompt } from './transcript.ts'
import type { Threads } from './threads.ts'
import { WorkLimit } from './work-limit.ts'

const RUN_THREAD = 'run-'
const MAX_REPORT = 20_000
const MAX_TITLE = 80
const MINUTE_MS = 60_000
/** The page compares this text, too. */
const RESUMED = 'resumed by you'
const ENDS: Record<AgentRunOutcome, string> = {
  done: 'reported back',
  failed: 'failed',
  stopped: 'was stopped',
  timedOut: 'ran out of time',
}

type RunWorktree = NonNullable<AgentRun['worktree']>
type Caller = { threadId: string; title: string; by: 'user' | 'agent'; outcome?: AgentRunOutcome }
interface RunOrigin {
  by: Caller['by']
  /** The automations and agents that led to the call. Undefined if the person wanted it. */
  chain?: AutomationChain
  retried?: AgentRun
  request?: AiPromptRequest
  /** Set when the budget was checked already, or when the person agreed to exceed it. */
  isPaid?: true
}

interface PreparedRun {
  begin: () => string
  drop: () => Promise<void>
}
interface RunningAgent {
  agentId: string
  /** Thread whose agent has started this run. Missing if the person did. */
  calledBy?: string
  isStopped?: true
  /** The run's own thread. Missing while its worktree is being created. */
  thread?: Thread
  /** Time limit for the run. */
  limit?: WorkLimit
}

function reportOf({ record }: Thread, report: AgentDefinition['run']['report'] = 'summary'): string {
  const { turns } = record.view
  const told = report === 'transcript' ? turns : turns.slice(-1)
  return told.map(turnText).filter(Boolean).join('\n\n').slice(-MAX_REPORT)
}

/** Runs of custom agents. Each run works in a thread of its own, and reports back to the thread that called it. */
export class AgentRuns {
  private readonly running = new Map<string, RunningAgent>()
  /** Worktrees of runs whose own thread doesn't exist yet, by the thread's id. */
  private readonly worktrees = new Map<string, RunWorktree>()

  constructor(
    private readonly threads: Threads,
    private readonly definitions: AgentDefinitions,
  ) {
    threads.onWorktree = (threadId, made) => {
      if (!threadId.startsWith(RUN_THREAD)) return
      const worktree: RunWorktree = { ...made, status: 'active' }
      if (threads.find(threadId)) this.changeWorktree(threadId, () => worktree)
      else this.worktrees.set(threadId, worktree)
    }
    // If Orvo quit during a run, the run is marked as stopped at the next start.
    threads.onRecovered = () => {
      for (const thread of threads.listOpenRuns()) {
        const runId = thread.record.view.threadId.slice(RUN_THREAD.length)
        if (!this.running.has(runId)) this.end(runId, thread, 'stopped', reportOf(thread))
      }
    }
  }

  async start(callerId: string, agentId: string, brief: string, origin: RunOrigin): Promise<string> {
    const { begin } = await this.prepare(callerId, agentId, brief, origin)
    return begin()
  }
  /** Does everything that can fail before a run begins. This way, several runs can be prepared before the first one starts. */
  private async prepare(
    callerId: string,
    agentId: string,
    brief: string,
    { by, chain, isPaid, request, retried }: RunOrigin,
  ): Promise<PreparedRun> {
    const caller = this.threads.get(callerId)
    const agent = this.definitions.find(agentId)
    this.requireFree(agent, brief)
    const spent = this.threads.host.findSpentBudget(this.accountOf(agent, caller))
    if (by === 'user') requireOwnBudget(spent, isPaid)
    else if (spent) throw new Error(BUDGET_SPENT)

    const runId = randomUUID()
    const threadId = RUN_THREAD + runId
    // Registers the run before its worktree exists, so that calls made meanwhile count it towards the agent's `maxParallel`.
    const own: RunningAgent = { agentId, ...(by === 'agent' && { calledBy: callerId }) }
    this.running.set(runId, own)
    let thread: Thread
    try {
      thread = await this.prepareThread(caller, agent, threadId, by)
    } catch (error) {
      this.running.delete(runId)
      throw error
    }
    own.thread = thread
    const worktree = this.worktrees.get(threadId)
    this.worktrees.delete(threadId)
    const drop = async () => {
      this.running.delete(runId)
      if (worktree) await this.threads.removeWorktree(threadId, worktree.path)
      await this.threads.delete(threadId)
    }
    if (own.isStopped) {
      await drop()
      throw new Error('The person has stopped you, so nobody was called.')
    }
    const begin = () => {
      const { id, name, handle, avatar } = agent
      const run: AgentRun = {
        runId,
        threadId,
        agent: { id, name, handle, avatar },
        title: brief.trim().split('\n')[0]!.slice(0, MAX_TITLE),
        startedAtMs: Date.now(),
        anchorTurnId: retried?.anchorTurnId ?? this.anchor(caller, runId, `@${handle} ${brief}`, request),
        worksIn: agent.run.worksIn,
        ...(worktree && { worktree }),
        ...(retried && { retryOf: retried.runId }),
      }
      caller.record.change(view => (view.agentRuns = [...view.agentRuns, run]))
      const callerTitle = threadTitle(caller.record.view, caller.record.details)
      const { attachments, contexts } = request ?? {}
      const source = { kind: 'agentBrief', callerTitle, chain } as const
      thread.send({ prompt: brief, attachments, contexts }, { source })
      void this.follow(callerId, run, agent, thread, { by, chain })
      return runId
    }
    return { begin, drop }
  }
  private accountOf(agent: AgentDefinition, { record }: Thread): string {
    const { cwd, projectRootPath, provider } = record.view
    return this.threads.host.accountIn(programOf(agent, provider), projectRootPath ?? cwd)
  }
  private requireFree({ enabled, id, name, run }: AgentDefinition, brief: string): void {
    if (!enabled) throw new Error(`${name} is turned off. Turn it on in Settings › Agents.`)
    if (!brief.trim()) throw new Error(`Tell ${name} what to do.`)
    const atWork = [...this.running.values()].filter(({ agentId }) => agentId === id).length
    if (atWork >= run.maxParallel)
      throw new Error(`${name} is at work in ${atWork} threads already. Wait until one of them is done.`)
  }
  /**
   * Starts a run for every custom agent that the prompt mentions. Returns false if it mentions none, because the thread's own
   * agent has to answer then.
   */
  async answerMentions(
    threadId: string,
    request: AiPromptRequest,
    requireBudget: (agentId: string) => void,
  ): Promise<boolean> {
    const targets = (request.displaySegments ?? []).flatMap(segment =>
      segment.kind === 'mention' && typeof segment.target === 'object' && 'agentId' in segment.target
        ? segment.target.agentId
        : [],
    )
    if (!targets.length) return false
    const caller = this.threads.get(threadId)
    const own = caller.record.view.agent?.id
    const agents = this.definitions
      .list()
      .agents.filter(({ calling, id }) => calling.mention && id !== own && targets.includes(id))
    if (!agents.length) return false
    // Checks all mentioned agents before starting any. If only some of them started, the person would send the prompt again, and
    // those would get it twice.
    for (const agent of agents) this.requireFree(agent, request.prompt)
    // Throws if the budget of one of the accounts is spent. The page then asks the person, and sends the prompt again.
    for (const agent of agents) requireBudget(this.accountOf(agent, caller))
    const { attachments, contexts, prompt } = request
    const prepared: PreparedRun[] = []
    try {
      for (const { id } of agents)
        prepared.push(
          await this.prepare(threadId, id, prompt, {
            by: 'user',
            isPaid: true,
            request: prepared.length ? { attachments, contexts, prompt } : request,
          }),
        )
    } catch (error) {
      await Promise.allSettled(prepared.map(run => run.drop()))
      throw error
    }
    for (const run of prepared) run.begin()
    return true
  }
  private async prepareThread(
    caller: Thread,
    agent: AgentDefinition,
    threadId: string,
    by: Caller['by'],
  ): Promise<Thread> {
    const { run } = agent
    if (run.worksIn !== 'worktree') await caller.folder.enterNewWorktree()
    const { view, details } = caller.record
    const root = view.projectRootPath ?? view.cwd
    const title = threadTitle(view, details)
    const isApart = run.worksIn === 'worktree'
    // The folder is prepared before the run is shown, because creating a worktree can fail.
    const place = await this.threads.prepareFolder({
      cwd: isApart ? root : view.cwd,
      projectRootPath: root,
      target: isApart ? 'newWorktree' : 'local',
      threadId,
    })
    const thread = await this.threads.ensure({
      ...specOfDefinition(
        this.definitions,
        agent,
        { agentId: view.provider, model: view.model },
        { root, cwd: view.cwd, callerTitle: title },
      ),
      ...place,
      threadId,
      label: agent.name,
      mode: run.worksIn === 'readonly' ? 'plan' : 'agent',
    })
    const origin: Caller = { threadId: view.threadId, title, by }
    thread.record.change(now => Object.assign(now, { agent: summaryOfDefinition(agent), origin }))
    return thread
  }
  /** Returns the id of the person's turn below which the run is shown. Adds a turn with the prompt if needed. */
  private anchor(caller: Thread, runId: string, text: string, request?: AiPromptRequest): string {
    const { record } = caller
    // While the thread's own agent works, no turn is added, because the rest of its answer would appear below the wrong prompt.
    if (request?.displaySegments && !caller.isWorking)
      addPrompt(
        record,
        toQueuedPrompt(request, files => this.threads.host.storeFiles(files)),
        request,
      )
    const index = record.view.turns.findLastIndex(isPrompt)
    const turn: AiTurn = record.view.turns[index] ?? {
      id: newMessageId(),
      role: 'user',
      streaming: false,
      submittedAtMs: Date.now(),
      items: [{ kind: 'text', segment: { id: newSegmentId(), text, streaming: false } }],
    }
    const shown: AiTurn = { ...turn, items: [...turn.items, { kind: 'agent-runs', runIds: [runId] }] }
    record.change(view => (view.turns[index < 0 ? view.turns.length : index] = shown))
    return turn.id
  }

  private async follow(
    callerId: string,
    run: AgentRun,
    agent: AgentDefinition,
    thread: Thread,
    { by, chain: call }: RunOrigin,
  ): Promise<void> {
    let isLate = false
    const limit = new WorkLimit(agent.run.timeoutMinutes * MINUTE_MS, () => {
      isLate = true
      thread.stop(true, false)
    })
    Object.assign(this.running.get(run.runId)!, { limit })
    const end = await thread.work.whenOver()
    limit.pause()
    const report = reportOf(thread, agent.run.report)
    const outcome = isLate ? 'timedOut' : end
    this.end(run.runId, thread, outcome, report)
    const caller = this.threads.find(callerId)
    if (!caller) return
    if (by === 'agent' && thread.work.state === 'stopped') caller.unprompted.noteStopped(agent.name, report)
    else if (by === 'agent') {
      // An agent made the call, so it gets the run's report as a prompt.
      const { id: agentId, name, handle, avatar } = agent
      const text = `${name} ${ENDS[outcome]}${report ? `:\n\n${report}` : '.'}`
      const { runId } = run
      const chain = call && afterReport(call)
      const author = { kind: 'agent', agentId, name, handle, avatar, runId, chain } as const
      caller.send({ prompt: text, recordHistory: false }, { author })
    } else if (outcome === 'done' && report) caller.noteReport(agent.name, report)
    caller.record.tellSummary()
  }

  /** Shows what a called agent does now, and what it asks the person, in the thread that called it. */
  noteSummary({ pending: [asked], threadId, tools }: AiThreadSummary): void {
    const thread = threadId.startsWith(RUN_THREAD) && this.threads.find(threadId)
    if (!thread) return
    const { view } = thread.record
    const run = this.findRun(view)
    if (!run || run.outcome) return
    const limit = this.running.get(run.runId)?.limit
    if (asked) limit?.pause()
    else limit?.run()
    const step = view.planEntries.find(({ status }) => status === 'in_progress')?.content
    // A name without a space is a tool's technical name.
    const tool = tools.findLast(({ name }) => name.includes(' '))?.name
    const statusLine = run.statusLine === RESUMED ? RESUMED : (step ?? tool ?? null)
    const asks = asked ? asked.title || asked.preview : null
    if (statusLine !== (run.statusLine ?? null) || asks !== (run.asks ?? null))
      this.changeRun(view, known => ({ ...known, asks, statusLine }))
  }
  private end(runId: string, thread: Thread, outcome: AgentRunOutcome, report: string): void {
    this.running.delete(runId)
    const { record } = thread
    record.change(view => (view.origin = { ...(view.origin as Caller), outcome }))
    record.tellSummary()
    const end = { outcome, finishedAtMs: Date.now(), report: report || null, statusLine: null, asks: null }
    this.changeRun(record.view, run => ({ ...run, ...end }))
  }
  /**
   * Marks a finished run as running again when the person writes in its thread. The thread that called it gets no second report.
   */
  async resume(thread: Thread): Promise<void> {
    const { origin, threadId } = thread.record.view
    if (!threadId.startsWith(RUN_THREAD) || !thread.isWorking) return
    const { outcome, ...caller } = (origin ?? {}) as Caller
    const run = this.findRun(thread.record.view)
    if (!run?.outcome) return
    this.running.set(run.runId, { agentId: run.agent.id, thread })
    thread.record.change(view => (view.origin = caller))
    this.changeRun(thread.record.view, ({ finishedAtMs: _, outcome: __, ...rest }) => ({
      ...rest,
      startedAtMs: Date.now(),
      statusLine: RESUMED,
    }))
    this.end(run.runId, thread, await thread.work.whenOver(), reportOf(thread))
    this.threads.find(caller.threadId)?.record.tellSummary()
  }

  private findCaller({ origin }: AiSessionView): Thread | null {
    const { threadId } = (origin ?? {}) as Partial<Caller>
    return threadId ? this.threads.find(threadId) : null
  }
  /** Returns the entry of a run, which is stored in the thread that called it. */
  private findRun(view: AiSessionView): AgentRun | undefined {
    const runs = this.findCaller(view)?.record.view.agentRuns
    return runs?.find(({ threadId }) => threadId === view.threadId)
  }
  private changeRun(own: AiSessionView, change: (run: AgentRun) => AgentRun): void {
    const { threadId } = own
    this.findCaller(own)?.record.change(view => {
      view.agentRuns = view.agentRuns.map(run => (run.threadId === threadId ? change(run) : run))
    })
  }
  private changeWorktree(
    threadId: string,
    change: (former: AgentRun['worktree']) => AgentRun['worktree'],
  ): void {
    const thread = this.threads.find(threadId)
    if (thread) this.changeRun(thread.record.view, run => ({ ...run, worktree: change(run.worktree) }))
  }
  endWorktree(threadId: string, end: 'merged' | 'discarded'): void {
    if (!threadId.startsWith(RUN_THREAD)) return
    this.changeWorktree(
      threadId,
      worktree => worktree && { ...worktree, status: worktree.status === 'active' ? end : worktree.status },
    )
  }
  /** Removes the worktree of a run, with all changes in it. */
  async discardWorktree(callerId: string, runId: string): Promise<void> {
    const { agent, threadId, worktree } = this.find(callerId, runId)
    if (worktree?.status !== 'active') throw new Error('This run has no worktree any more.')
    if (this.threads.get(threadId).isWorking)
      throw new Error(`${agent.name} is still at work. Stop it first.`)
    const [other] = this.threads.listWorkingIn(worktree.path)
    if (other) {
      const { view, details } = other.record
      throw new Error(`“${threadTitle(view, details)}” works there, too. Stop it first.`)
    }
    await this.threads.removeWorktree(threadId, worktree.path)
    this.endWorktree(threadId, 'discarded')
  }

  private find(callerId: string, runId: string): AgentRun {
    const run = this.threads.get(callerId).record.view.agentRuns.find(known => known.runId === runId)
    if (!run) throw new Error('This thread has no such agent run.')
    return run
  }
  stop(callerId: string, runId: string): void {
    const { runId: own } = this.find(callerId, runId)
    this.running.get(own)?.thread?.stop(true)
  }
  /** Stops all runs that a thread's agent has started. */
  stopCalledBy(callerId: string): void {
    for (const run of this.running.values())
      if (run.calledBy === callerId) {
        run.isStopped = true
        run.thread?.stop(true)
      }
  }
  async retry(callerId: string, runId: string, isPaid?: true): Promise<void> {
    const run = this.find(callerId, runId)
    const brief = this.threads.find(run.threadId)?.record.details.firstPrompt
    if (!brief) throw new Error('The thread of this run was deleted, and with it what the agent was told.')
    await this.start(callerId, run.agent.id, brief, { by: 'user', isPaid, retried: run })
  }
  list(agentId: string, limit: number): AgentRunHistoryEntry[] {
    const all = this.threads.listSummaries()
    const assistants = new Set(all.flatMap(({ purpose, threadId }) => (purpose === 'orvo' ? threadId : [])))
    return all
      .filter(({ agent }) => agent?.id === agentId)
      .toSorted((one, other) => other.createdAt.localeCompare(one.createdAt))
      .slice(0, limit)
      .map(summary => ({ ...threadSummaryToHistoryEntry(summary), ...describeRun(summary, assistants) }))
  }
}

/** Describes how a run ended, and who called it. Nobody did if the person talked with the agent themselves. */
function describeRun(
  summary: AiThreadSummary,
  assistants: ReadonlySet<string>,
): Pick<AgentRunHistoryEntry, 'caller' | 'outcome'> {
  const { busy, lastTurnStopped, link, origin, status, threadId } = summary
  if (origin) {
    const { outcome, ...caller } = origin as Caller
    const by = caller.by === 'agent' && assistants.has(caller.threadId) ? 'orvo' : caller.by
    return { caller: { ...caller, by }, ...(outcome && { outcome }) }
  }
  const ended = status === 'error' ? 'failed' : lastTurnStopped ? 'stopped' : 'done'
  const title = link?.kind === 'task' ? `Task ${String(link.taskNumber)}` : 'An automation'
  return { ...(link && { caller: { threadId, title } }), ...(!busy && { outcome: ended }) }
}
