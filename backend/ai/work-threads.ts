import { defaultAgentIn } from '@shared/agent-ids.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { isPlanApprovalPermission } from '@shared/ai/plan-approval.ts'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import { isByPerson, type TurnSource } from '@shared/ai/turn-origins.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { isPathInside } from '@shared/paths.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { inRealFolder } from '@system/places.ts'
import { BUDGET_SPENT } from '../ai-usage/budgets.ts'
import type { Database } from '../storage/database.ts'
import { readPart } from '../workspace/app-data.ts'
import { findProjectAround } from '../workspace/project-around.ts'
import type { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import { specOfDefinition, summaryOfDefinition } from './definitions/definition-spec.ts'
import { withUsualAgent } from './usual-agent.ts'
import { chainFrom } from './prompts/from-agent.ts'
import { notifyFromThread, type ThreadNews } from './notify-from-thread.ts'
import { isPrompt, threadTitle, turnText } from './read-view.ts'
import type { PageSessions } from './page-sessions.ts'
import type { PermissionRequest, Thread } from './thread.ts'
import type { Threads } from './threads.ts'
import { findOwnTool } from './own-tools.ts'
import type { AgentTool, ToolServer } from './tools/tool-server.ts'
import { findSharedFiles } from './turn-files/shared-files.ts'

/** Prefix of the ids of threads that work on tasks. Only their agents get the tools for handing in results. */
export const TASK_THREAD = 'task-'

export interface ThreadWork {
  /** Id of the thread. It begins with "task-" or another prefix for which tools are offered. */
  threadId: string
  title: string
  cwd: string
  /** Set if the folder is a worktree that was made for this thread. */
  target?: 'newWorktree'
  projectRootPath: string
  /** The chosen agent. A field that is null stands for the person's default. */
  agent: {
    agentId: string | null
    model: string | null
    effort: string | null
    speed: string | null
    extendedContext?: boolean
  }
  /** True if the agent may only read, and change nothing. */
  readOnly: boolean
  permissionMode: string | null
  link: NonNullable<AiSessionView['link']>
  source: TurnSource
  pictureIds?: readonly string[]
  /** Number of the part of the task's plan that this work is about. */
  workstream?: number
}
export interface WorkEnd {
  outcome: 'done' | 'failed' | 'stopped'
  /** The agent's last message. */
  answer: string
  /** The plan for which the agent asked approval. Null if it made none. */
  plan: string | null
  error: string | null
  /** How many requests for permission were refused without asking the person. */
  refusals?: number
}
/** Operations on agents for tasks and automations. */
export interface AgentWork {
  /** Sends a prompt to a thread, which is created if needed. Resolves when the agent has finished all work there. */
  run(work: ThreadWork, prompt: string): Promise<WorkEnd>
  /** Resolves when the thread has got its prompt. If that fails, there may be no thread that shows why. */
  whenAsked(threadId: string): Promise<unknown>
  say(threadId: string, prompt: string, source: TurnSource, pictureIds?: readonly string[]): Promise<WorkEnd>
  /** Resolves with the result when the thread's agent has finished its current work. */
  end(threadId: string): Promise<WorkEnd>
  /**
   * An agent may end its turn with a question without whose answer it can't go on. This waits for the answer, and for the work after
   * it. Without an answer, the work counts as stopped.
   */
  whenAnswered(threadId: string, end: WorkEnd): Promise<WorkEnd>
  stop(threadId: string): void
  archive(threadId: string): void
  /** Notes what a thread is about, for example a task. */
  link(threadId: string, link: NonNullable<AiSessionView['link']>): void
  settleTask(taskId: string): void
  /** Removes a thread's open questions, because its work continues in another thread. */
  withdraw(threadId: string): void
  /** Shows the person a notification about a thread. Returns false if their settings turn such notifications off. */
  notify(threadId: string, news: ThreadNews): Promise<boolean>
  /** Returns the title of a thread whose agent is at work in a folder, or waits for an answer there. `among` limits the threads. */
  findWorkerIn(folder: string, among?: ReadonlySet<string>): string | null
  /** Returns where the prompts came from that were sent after the person's last one. */
  promptedBy(threadId: string): TurnSource[]
  /** Returns the chain for what a thread's agent starts. */
  chainOf(threadId: string): AutomationChain | undefined
  /** Tells if the person has taken over the thread: they have written in it after the task or automation did. */
  isLed(threadId: string): boolean
  isShown(threadId: string): boolean
  /** Returns the folder of a thread. Null if the thread was deleted. */
  folderOf(threadId: string): string | null
  changedFiles(threadId: string): string[]
  /** Lists the files that also have uncommitted changes of others than the agents of these threads, for example of the person. */
  findSharedFiles(cwd: string, threadIds: readonly string[], paths: readonly string[]): Promise<string[]>
  ask(question: {
    agentId: string
    model: string | null
    effort?: string | null
    maxTurns?: number
    cwd: string
    /** Folder of the project to which the question belongs, if `cwd` may be elsewhere. The agent uses that project's account. */
    projectRootPath?: string | null
    prompt: string
    /** JSON schema for the answer. Without it, the answer is plain text. */
    schema?: unknown
    /** Ends the agent when it is aborted. */
    signal?: AbortSignal
  }): Promise<string>
  /**
   * Offers tools to all threads whose id begins with a prefix. Agents may use them without asking. With `alone`, these agents may
   * do nothing else that needs permission.
   */
  offerTools(threadPrefix: string, tools: readonly AgentTool[], options?: { alone?: boolean }): void
  /**
   * Calls the listener whenever a thread begins to wait for the person, or no longer does. Returns a function that removes the
   * listener.
   */
  onWaiting(listener: (threadId: string, isWaiting: boolean) => void): () => void
  /** Calls the listener when a thread continues because the person has answered a question from before Orvo was restarted. */
  onTakenUp(listener: (threadId: string) => void): void
}

const ANSWER_MS = 5 * 60_000
/** In settings, the id of a custom agent has this prefix, and that of an agent program hasn't. */
const PERSONA = 'agent:'

/**
 * Threads whose prompts come from tasks and automations. The person can read them all, and can write in those whose agents may
 * change something.
 */
export class WorkThreads implements AgentWork {
  private readonly plans = new Map<string, string>()
  private readonly free = new Map<string, { names: ReadonlySet<string>; alone: boolean }>()
  private readonly refusals = new Map<string, number>()
  private readonly waiting = new Set<string>()
  /**
   * Threads that are being prepared for their first prompt. The promise resolves to false if the thread was stopped before that.
   */
  private readonly beginning = new Map<string, Promise<boolean>>()
  /** For each thread, the last prompt that was added to earlier work. */
  private readonly adding = new Map<string, Promise<void>>()
  private readonly stopped = new Set<string>()
  /** Resolves the promises of `whenAnswered`, so that it looks again if there is an answer. */
  private readonly looking = new Set<() => void>()
  private readonly listeners = new Set<(threadId: string, isWaiting: boolean) => void>()
  private takeUp: ((threadId: string) => void) | undefined

  constructor(
    private readonly threads: Threads,
    private readonly definitions: AgentDefinitions,
    private readonly sessions: PageSessions,
    private readonly tools: ToolServer,
    private readonly database: () => Database,
    private readonly settings: () => Partial<AppSettings>,
  ) {}

  async run(work: ThreadWork, prompt: string): Promise<WorkEnd> {
    const { threadId } = work
    const beginning = this.begin(work, prompt).finally(() => {
      this.beginning.delete(threadId)
      this.stopped.delete(threadId)
    })
    this.beginning.set(threadId, beginning)
    if (await beginning) return await this.whenEnded(threadId)
    return { outcome: 'stopped', answer: '', plan: null, error: null }
  }
  private async begin(work: ThreadWork, prompt: string): Promise<boolean> {
    const { threadId, cwd, projectRootPath, target, title, link, source } = work
    const { choice, persona } = this.resolveAgent(work)
    // A custom agent keeps its own permission mode. With the full access that a task may give, its program would skip its rules.
    const permissionMode = persona ? choice.permissionMode : work.permissionMode
    this.requireBudget(this.threads.host.accountIn(choice.agentId, projectRootPath))
    const mode = work.readOnly ? 'plan' : 'agent'
    const place = { cwd, projectRootPath, target }
    const spec = { ...choice, ...place, threadId, label: title, mode, permissionMode } as const
    const thread = await this.threads.ensure(spec)
    thread.record.change(view => (view.agent = persona && summaryOfDefinition(persona)))
    thread.record.details.systemPrompt = choice.systemPrompt ?? null
    const isFirst = !thread.record.view.turns.length
    const { agentId: provider, model, effort, speed } = choice
    const chosen = JSON.stringify([provider, model, effort, speed])
    // The task's settings may name another agent or model since the thread's last step, for example after a used-up subscription.
    // While they name the same, the thread keeps what the person has chosen in the thread itself.
    const isChosenAnew = thread.record.details.chosenByWork !== chosen
    thread.record.details.chosenByWork = chosen
    await thread.changeSettings({
      ...(isChosenAnew && { model, effort, speed }),
      ...(isChosenAnew && provider !== thread.record.view.provider && { provider }),
      // If a thread has done other work before, a question that needs no rights doesn't change its mode.
      ...((isFirst || !work.readOnly) && { mode, permissionMode }),
    })
    if (isFirst) thread.record.details.generatedTitle = title
    thread.record.change(view => {
      // Marks a thread as read-only for the person if its agent only read something for a task. A thread that changed files stays
      // open for their prompts, also after a review in it. So does one with a plan that waits for their approval, because its
      // agent has no tool to hand it in.
      const isTaken = this.findPrefix(threadId) !== undefined
      const automatedReadOnly = isTaken && work.readOnly && (isFirst || view.automatedReadOnly)
      Object.assign(view, { link, archived: false, automatedReadOnly })
    })
    this.plans.delete(threadId)
    const attachments = isFirst ? this.findPictures(work.pictureIds ?? []) : []
    if (this.stopped.has(threadId)) return false
    thread.send({ prompt, attachments, mode, recordHistory: false }, { source })
    return true
  }
  async whenAsked(threadId: string): Promise<void> {
    await (this.adding.get(threadId) ?? this.beginning.get(threadId))
  }
  /** Runs an action on a thread, once the thread is prepared. The next step of a task may use it before that. */
  private whenBegun<T>(threadId: string, act: (thread: Thread) => T): T | Promise<T> {
    const go = () => act(this.threads.get(threadId))
    return this.beginning.get(threadId)?.then(go) ?? go()
  }
  async say(
    threadId: string,
    prompt: string,
    source: TurnSource,
    pictureIds: readonly string[] = [],
  ): Promise<WorkEnd> {
    const attachments = this.findPictures(pictureIds)
    this.plans.delete(threadId)
    const add = async () =>
      await this.whenBegun(threadId, thread => {
        this.requireBudget(thread.agent.account)
        thread.send({ prompt, attachments, recordHistory: false }, { source })
      })
    const adding = add().finally(() => this.adding.delete(threadId))
    this.adding.set(threadId, adding)
    await adding
    return await this.whenEnded(threadId)
  }
  /** Throws if an agent's budget is spent. Tasks and automations can't exceed it, because nobody is there to agree. */
  private requireBudget(agentId: string): void {
    if (this.threads.host.findSpentBudget(agentId)) throw new Error(BUDGET_SPENT)
  }
  end(threadId: string): Promise<WorkEnd> {
    // The thread may have asked the person something before this call, and the listeners have to know.
    if (this.waiting.has(threadId)) for (const listener of this.listeners) listener(threadId, true)
    return this.whenEnded(threadId)
  }
  private async whenEnded(threadId: string): Promise<WorkEnd> {
    const thread = await this.whenBegun(threadId, found => found)
    const outcome = await thread.work.whenOver()
    const { view } = thread.record
    const last = view.turns.findLast(({ role }) => role === 'assistant')
    return {
      outcome,
      answer: last ? turnText(last) : '',
      plan: this.plans.get(threadId) ?? null,
      error: outcome === 'failed' ? (view.error ?? 'The agent failed.') : null,
      refusals: this.refusals.get(threadId) ?? 0,
    }
  }
  async whenAnswered(threadId: string, end: WorkEnd): Promise<WorkEnd> {
    // Looks for the thread each time, because an idle one may be unloaded, or deleted.
    const find = () => this.threads.find(threadId)?.record
    const countTurns = () => find()?.view.turns.length
    const findQuestion = () => {
      const { details, view } = find() ?? {}
      return view?.nextStep?.blocked && !view.archived && !details!.stopped ? view.nextStep.id : null
    }
    while (end.outcome === 'done' && find()?.view.nextStep?.blocked) {
      const [question, count] = [findQuestion(), countTurns()]
      while (question && findQuestion() === question)
        await new Promise<void>(resolve => this.looking.add(resolve))
      if (countTurns() === count || !find()) return { ...end, outcome: 'stopped' }
      end = await this.whenEnded(threadId)
    }
    return end
  }
  private lookAgain(): void {
    for (const look of this.looking) look()
    this.looking.clear()
  }
  /** Finds the agent for some work: a custom agent, or an agent program with a model. */
  private resolveAgent({ agent, cwd, projectRootPath, title }: ThreadWork) {
    const project = findProjectAround(this.database().documents, projectRootPath)
    const settings = { ...this.settings(), defaultAiProvider: defaultAgentIn(this.settings(), project?.id) }
    if (!agent.agentId?.startsWith(PERSONA))
      return { choice: withUsualAgent(settings, { ...agent, systemPrompt: null }), persona: null }
    const persona = this.definitions.find(agent.agentId.slice(PERSONA.length))
    const usual = withUsualAgent(settings, { agentId: null, model: null })
    const place = { root: projectRootPath, cwd, callerTitle: title }
    return { choice: specOfDefinition(this.definitions, persona, usual, place), persona }
  }
  private findPictures(ids: readonly string[]): AttachmentPayload[] {
    return readPart(this.database().documents, 'libraryItems').flatMap(({ id, name = 'Image', path }) => {
      const file = { kind: 'image', name, mimeType: 'image/png', size: 0, dataBase64: null } as const
      return path && ids.includes(id) ? [{ ...file, path }] : []
    })
  }
  stop(threadId: string): void {
    if (this.beginning.has(threadId)) this.stopped.add(threadId)
    this.threads.find(threadId)?.stop(true)
    this.lookAgain()
  }
  withdraw(threadId: string): void {
    this.threads.find(threadId)?.withdraw()
  }
  async notify(threadId: string, news: ThreadNews): Promise<boolean> {
    return await this.whenBegun(threadId, thread => {
      if (thread.record.view.archived || this.settings().aiAgentNotifications === false) return false
      notifyFromThread(thread, news)
      return true
    })
  }
  archive(threadId: string): void {
    const thread = this.threads.find(threadId)
    if (thread && !thread.isWorking && !thread.record.view.archived) thread.setArchived(true)
  }
  link(threadId: string, link: NonNullable<AiSessionView['link']>): void {
    this.threads.change(threadId, view => (view.link = link))
  }
  settleTask(taskId: string): void {
    for (const { link, threadId, unreadBadge } of this.threads.listSummaries()) {
      if (unreadBadge !== 'completion' || link?.kind !== 'task' || link.taskId !== taskId) continue
      const record = this.threads.find(threadId)?.record
      record?.change(view => (view.unreadBadge = null))
      record?.tellSummary()
    }
  }
  findWorkerIn(folder: string, among?: ReadonlySet<string>): string | null {
    const working = this.threads.listWorkingIn(folder)
    const thread = working.find(({ record }) => !among || among.has(record.view.threadId))
    return thread ? threadTitle(thread.record.view, thread.record.details) : null
  }
  /**
   * Stops agents that work in a folder which is about to be deleted. If one wrote a file after that, the folder would exist
   * again.
   */
  stopIn(folder: string): void {
    for (const thread of this.threads.listWorkingIn(folder)) thread.stop(true)
  }
  async endIdleIn(folder: string): Promise<void> {
    const idle = this.threads
      .listOpen()
      .filter(({ isWorking, record }) => !isWorking && isPathInside(record.view.cwd, folder))
    await Promise.all(idle.map(({ agent }) => agent.close()))
  }
  archiveIn(folder: string): void {
    for (const { threadId, cwd } of this.threads.listSummaries())
      if (isPathInside(cwd, folder)) this.archive(threadId)
  }
  promptedBy(threadId: string): TurnSource[] {
    const prompts = (this.threads.find(threadId)?.record.view.turns ?? []).filter(isPrompt)
    return prompts.slice(prompts.findLastIndex(isByPerson) + 1).flatMap(({ source }) => source ?? [])
  }
  chainOf(threadId: string): AutomationChain | undefined {
    const thread = this.threads.find(threadId)
    return thread ? chainFrom(thread.record) : undefined
  }
  isLed(threadId: string): boolean {
    const { queuedPrompts = [], turns = [] } = this.threads.find(threadId)?.record.view ?? {}
    const last = turns.findLast(isPrompt)
    return queuedPrompts.length > 0 || (last !== undefined && isByPerson(last))
  }
  isShown(threadId: string): boolean {
    return this.threads.isShown(threadId)
  }
  folderOf(threadId: string): string | null {
    return this.threads.find(threadId)?.record.view.cwd ?? null
  }
  changedFiles(threadId: string): string[] {
    const turns = this.threads.find(threadId)?.record.view.turns ?? []
    const files = turns.flatMap(turn => turn.fileChanges?.fileList ?? [])
    // Earlier versions kept the paths as the agent wrote them, also through links.
    const paths = files.flatMap(({ isUnreported, oldPath = [], path }) =>
      isUnreported ? [] : [path, oldPath].flat(),
    )
    return [...new Set(paths.map(inRealFolder))]
  }
  findSharedFiles(...request: Parameters<AgentWork['findSharedFiles']>): Promise<string[]> {
    return findSharedFiles(this.database(), ...request)
  }
  ask({
    agentId,
    cwd,
    effort,
    maxTurns,
    model,
    projectRootPath,
    prompt,
    schema,
    signal,
  }: Parameters<AgentWork['ask']>[0]): Promise<string> {
    const key = `ask-${Date.now()}-${Math.random()}`
    const spec = {
      agentId,
      model,
      effort,
      maxTurns,
      cwd,
      projectRootPath,
      threadId: key,
      label: 'Question',
      purpose: 'ephemeral',
    } as const
    this.requireBudget(this.threads.host.accountIn(agentId, projectRootPath ?? cwd))
    return this.sessions.runOnce(key, spec, { prompt, signal, timeoutMs: ANSWER_MS, responseSchema: schema })
  }

  offerTools(threadPrefix: string, tools: readonly AgentTool[], { alone = false } = {}): void {
    this.free.set(threadPrefix, { names: new Set(tools.map(({ name }) => name)), alone })
    // Tools that only hand in results count as read-only, so that agents also get them in plan mode.
    const handIn = { readOnly: true, isOffered: (callerId: string) => callerId.startsWith(threadPrefix) }
    this.tools.add(tools.map(tool => ({ ...tool, ...handIn })))
  }
  /** Tells if a thread needs this tool to hand in its results. The rules of a custom agent can't forbid such tools. */
  handsInBy(threadId: string, name: string): boolean {
    return this.free.get(this.findPrefix(threadId) ?? '')?.names.has(name) ?? false
  }
  /** Returns the prefix of the thread's id for which tools are offered. Undefined if there is none. */
  private findPrefix(threadId: string): string | undefined {
    return [...this.free.keys()].find(prefix => threadId.startsWith(prefix))
  }
  /**
   * Decides about requests for permission in threads that work for tasks and automations. Null leaves the decision to the usual
   * rules.
   */
  judge({ threadId, turns }: AiSessionView, request: PermissionRequest): AgentToolRule | null {
    const prefix = this.findPrefix(threadId)
    if (prefix === undefined) return null
    const { alone, names } = this.free.get(prefix)!
    const name = findOwnTool(threadId, request)
    if (name && names.has(name)) return 'allow'
    const plan = request.toolContent ?? null
    const isPlan = isPlanApprovalPermission({ ...request, toolContent: plan })
    if (isPlan && turns.findLast(isPrompt)?.mode === 'plan') {
      // The agent asks to carry out its plan. That is refused, because only a plan was wanted: the task or automation decides
      // what follows.
      this.plans.set(threadId, plan ?? '')
      return 'off'
    }
    if (!alone) return null
    this.refusals.set(threadId, (this.refusals.get(threadId) ?? 0) + 1)
    return 'off'
  }

  onWaiting(listener: (threadId: string, isWaiting: boolean) => void): () => void {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }
  onTakenUp(listener: (threadId: string) => void): void {
    this.takeUp = listener
  }
  /** Runs an action of the person, such as an answer. If it set an idle thread to work again, the task or automation is told. */
  goOn<T>(thread: Thread, act: () => T): T {
    const wasWorking = thread.isWorking
    const result = act()
    if (!wasWorking && thread.isWorking) this.takeUp?.(thread.record.view.threadId)
    return result
  }
  noteSummary(threadId: string, isWaiting: boolean): void {
    this.lookAgain()
    if (this.waiting.has(threadId) === isWaiting) return
    this.waiting[isWaiting ? 'add' : 'delete'](threadId)
    for (const listener of this.listeners) listener(threadId, isWaiting)
  }
}
