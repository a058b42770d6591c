import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import type { AiSessionView, AiTurn } from '@shared/ai/session-records.ts'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { TurnSource } from '@shared/ai/turn-origins.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { isPathInside } from '@shared/paths.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { BUDGET_SPENT } from '../ai-usage/budgets.ts'
import type { Database } from '../storage/database.ts'
import { readPart } from '../workspace/app-data.ts'
import { outcomeOf } from './agent-runs.ts'
import type { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import { specOfDefinition, summaryOfDefinition } from './definitions/definition-spec.ts'
import { turnText } from './build-prompt.ts'
import { notifyFromThread, type ThreadNews } from './notify-from-thread.ts'
import { threadTitle } from './summarize-thread.ts'
import { chainOf, isPrompt } from './turns.ts'
import type { PageSessions } from './page-sessions.ts'
import type { PermissionRequest, Thread } from './thread.ts'
import type { Threads } from './threads.ts'
import { findOwnTool } from './own-tools.ts'
import type { AgentTool, ToolServer } from './tools/tool-server.ts'

/** Threads of tasks begin so; only their agents have the tools with which results are handed in. */
export const TASK_THREAD = 'task-'

/** Work that is given to an agent by the program itself. */
export interface ThreadWork {
  /** Begins with "task-", or the name of whatever else gives work. */
  threadId: string
  title: string
  cwd: string
  /** The folder is a worktree that was made for the thread. */
  target?: 'newWorktree'
  projectRootPath: string
  /** What is null is as the person usually has it. */
  agent: {
    agentId: string | null
    model: string | null
    effort: string | null
    speed: string | null
    extendedContext?: boolean
  }
  /** Looks around, and changes nothing. */
  readOnly: boolean
  permissionMode: string | null
  link: NonNullable<AiSessionView['link']>
  source: TurnSource
  /** Pictures of the library that belong to it. */
  pictureIds?: readonly string[]
  /** The part of a task's plan that it is about. */
  workstream?: number
}
export interface WorkEnd {
  outcome: 'done' | 'failed' | 'stopped'
  /** What the agent said at last. */
  answer: string
  /** The plan that it wanted approved. */
  plan: string | null
  error: string | null
  /** How often the agent was refused something without asking the person. */
  refusals?: number
}
/** What tasks and automations need of the agents. */
export interface AgentWork {
  /** Settles when the agent has nothing more to do in the thread. */
  run(work: ThreadWork, prompt: string): Promise<WorkEnd>
  /** Goes on in a thread that is there already. */
  say(threadId: string, prompt: string, source: TurnSource, pictureIds?: readonly string[]): Promise<WorkEnd>
  /** How what a thread does now ends. */
  end(threadId: string): Promise<WorkEnd>
  stop(threadId: string): void
  archive(threadId: string): void
  /** The person is done with a task: what its agents have finished is no news any more. */
  settleTask(taskId: string): void
  /** Others go on with its work: what it asked before a restart needs no answer any more. */
  withdraw(threadId: string): void
  /** Tells the person something that belongs to the thread; false where their inbox shows nothing of that kind. */
  notify(threadId: string, news: ThreadNews): Promise<boolean>
  /** The name of a thread whose agent works in a folder or waits for an answer there. */
  findWorkerIn(folder: string): string | null
  /** What has given the thread prompts since the person last did. */
  promptedBy(threadId: string): TurnSource[]
  /** The automations that have led to what the thread does. */
  chainOf(threadId: string): AutomationChain | undefined
  /** Whether the person said something there after whatever set it to work. */
  isLed(threadId: string): boolean
  /** Whether somebody has it open. */
  isShown(threadId: string): boolean
  /** Where its agent works; null for a thread that is gone. */
  folderOf(threadId: string): string | null
  /** Paths that were changed in the thread. */
  changedFiles(threadId: string): string[]
  /** One answer to one question, from an agent without a thread. */
  ask(question: {
    agentId: string
    model: string | null
    effort?: string | null
    /** How often it may use tools before it answers. */
    maxTurns?: number
    cwd: string
    prompt: string
    /** What JSON is wanted, where it is. */
    schema?: unknown
  }): Promise<string>
  /**
   * Tools for the agents of threads whose id begins so; they may be used without asking the person. With `alone` these
   * agents are refused whatever else they ask for.
   */
  offerTools(threadPrefix: string, tools: readonly AgentTool[], options?: { alone?: boolean }): void
  /** Called whenever it changes what a thread waits for, until the answer is called. */
  onWaiting(listener: (threadId: string, isWaiting: boolean) => void): () => void
  /** Called when a thread goes on as the person answers what it had asked before a restart. */
  onTakenUp(listener: (threadId: string) => void): void
}

const ANSWER_MS = 5 * 60_000
/** Settings name the person's own agents so. */
const PERSONA = 'agent:'

const isByPerson = ({ author, source }: AiTurn): boolean => !source && (!author || author.kind === 'user')

/** Threads in which agents work without a person at the prompt. The person can read them all, and steer those that change something. */
export class WorkThreads implements AgentWork {
  private readonly plans = new Map<string, string>()
  private readonly free = new Map<string, { names: ReadonlySet<string>; alone: boolean }>()
  private readonly refusals = new Map<string, number>()
  private readonly waiting = new Set<string>()
  /** Threads that are being made ready for their prompt; false for one that was stopped before it. */
  private readonly beginning = new Map<string, Promise<boolean>>()
  private readonly stopped = new Set<string>()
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
    // One of the person's own agents holds to its own rules, whatever the step would allow.
    const permissionMode = choice.permissionMode ?? work.permissionMode
    this.requireBudget(this.threads.host.accountIn(choice.agentId, projectRootPath))
    const mode = work.readOnly ? 'plan' : 'agent'
    const place = { cwd, projectRootPath, target }
    const spec = { ...choice, ...place, threadId, label: title, mode, permissionMode } as const
    const thread = await this.threads.ensure(spec)
    if (persona) thread.record.change(view => (view.agent = summaryOfDefinition(persona)))
    const isFirst = !thread.record.view.turns.length
    // A question about what was done in a thread leaves it as it is for whoever goes on there.
    if (isFirst || !work.readOnly) await thread.changeSettings({ mode, permissionMode })
    if (isFirst) thread.record.details.generatedTitle = title
    thread.record.change(view => {
      // Who did the work in a thread can be asked for more there, also after a review of it. A plan that nobody takes
      // waits for the person's word.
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
  /** A step that doesn't wait for its agent is followed at once by those that want something of the thread. */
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
    await this.whenBegun(threadId, thread => {
      this.requireBudget(thread.agent.account)
      thread.send({ prompt, attachments, recordHistory: false }, { source })
    })
    return await this.whenEnded(threadId)
  }
  /** Nobody can be asked whether it may cost more. */
  private requireBudget(agentId: string): void {
    if (this.threads.host.findSpentBudget(agentId)) throw new Error(BUDGET_SPENT)
  }
  end(threadId: string): Promise<WorkEnd> {
    // It may have asked something before this was begun.
    if (this.waiting.has(threadId)) for (const listener of this.listeners) listener(threadId, true)
    return this.whenEnded(threadId)
  }
  private async whenEnded(threadId: string): Promise<WorkEnd> {
    const thread = await this.whenBegun(threadId, found => found)
    // What the person adds meanwhile belongs to it.
    while (thread.isWorking) await thread.whenIdle()
    const { view } = thread.record
    const outcome = outcomeOf(thread)
    const last = view.turns.findLast(({ role }) => role === 'assistant')
    return {
      outcome: outcome === 'timedOut' ? 'failed' : outcome,
      answer: last ? turnText(last) : '',
      plan: this.plans.get(threadId) ?? null,
      error: outcome === 'failed' ? (view.error ?? 'The agent failed.') : null,
      refusals: this.refusals.get(threadId) ?? 0,
    }
  }
  /** An agent program with the chosen model, or one of the person's own agents. */
  private resolveAgent({ agent: { agentId, ...choice }, cwd, projectRootPath, title }: ThreadWork) {
    const usual = { agentId: this.settings().defaultAiProvider || DEFAULT_AGENT_ID, model: null }
    if (!agentId?.startsWith(PERSONA))
      return { choice: { ...choice, agentId: agentId || usual.agentId, permissionMode: null }, persona: null }
    const persona = this.definitions.find(agentId.slice(PERSONA.length))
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
    if (!thread || thread.isWorking || thread.record.view.archived) return
    thread.record.change(view => Object.assign(view, { archived: true, unreadBadge: null }))
    thread.record.answer()
    thread.record.tellSummary()
  }
  settleTask(taskId: string): void {
    for (const { link, threadId, unreadBadge } of this.threads.listSummaries()) {
      if (unreadBadge !== 'completion' || link?.kind !== 'task' || link.taskId !== taskId) continue
      const record = this.threads.find(threadId)?.record
      record?.change(view => (view.unreadBadge = null))
      record?.tellSummary()
    }
  }
  findWorkerIn(folder: string): string | null {
    const [thread] = this.threads.listWorkingIn(folder)
    return thread ? threadTitle(thread.record.view, thread.record.details) : null
  }
  /** The folder goes, and an agent would make it anew with its next file. */
  stopIn(folder: string): void {
    for (const thread of this.threads.listWorkingIn(folder)) thread.stop(true)
  }
  /** Ends the agents of a folder that do nothing. */
  async endIdleIn(folder: string): Promise<void> {
    const idle = this.threads
      .listOpen()
      .filter(({ isWorking, record }) => !isWorking && isPathInside(record.view.cwd, folder))
    await Promise.all(idle.map(({ agent }) => agent.close()))
  }
  /** Archives what worked in a folder that is gone. */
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
    return thread ? chainOf(thread.record.view) : undefined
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
    return [...new Set(turns.flatMap(turn => turn.fileChanges?.fileList.map(({ path }) => path) ?? []))]
  }
  ask({
    agentId,
    cwd,
    effort,
    maxTurns,
    model,
    prompt,
    schema,
  }: Parameters<AgentWork['ask']>[0]): Promise<string> {
    const key = `ask-${Date.now()}-${Math.random()}`
    const spec = {
      agentId,
      model,
      effort,
      maxTurns,
      cwd,
      threadId: key,
      label: 'Question',
      purpose: 'ephemeral',
    } as const
    this.requireBudget(this.threads.host.accountIn(agentId, cwd))
    return this.sessions.runOnce(key, spec, { prompt, timeoutMs: ANSWER_MS, responseSchema: schema })
  }

  offerTools(threadPrefix: string, tools: readonly AgentTool[], { alone = false } = {}): void {
    this.free.set(threadPrefix, { names: new Set(tools.map(({ name }) => name)), alone })
    // Handing in what was found is all that they do.
    const handIn = { readOnly: true, isOffered: (callerId: string) => callerId.startsWith(threadPrefix) }
    this.tools.add(tools.map(tool => ({ ...tool, ...handIn })))
  }
  /** Whether a thread's agent hands in its results by this tool, which nobody's rules may take from it. */
  handsInBy(threadId: string, name: string): boolean {
    return this.free.get(this.findPrefix(threadId) ?? '')?.names.has(name) ?? false
  }
  /** Under which tools for handing in results were offered to the thread's agent. */
  private findPrefix(threadId: string): string | undefined {
    return [...this.free.keys()].find(prefix => threadId.startsWith(prefix))
  }
  /** What such a thread's agent may do without the person; null for what is decided as in any other thread. */
  judge({ threadId, turns }: AiSessionView, request: PermissionRequest): AgentToolRule | null {
    const prefix = this.findPrefix(threadId)
    if (prefix === undefined) return null
    if (request.planApproval && turns.findLast(isPrompt)?.mode === 'plan') {
      // It was asked for a plan only: whoever gave the work decides what follows.
      this.plans.set(threadId, request.toolContent ?? '')
      return 'off'
    }
    const name = findOwnTool(threadId, request)
    const { alone, names } = this.free.get(prefix)!
    if (name && names.has(name)) return 'allow'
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
  /** Does what may set a thread to work that had nobody at work. */
  goOn(thread: Thread, act: () => void): void {
    const wasWorking = thread.isWorking
    act()
    if (!wasWorking && thread.isWorking) this.takeUp?.(thread.record.view.threadId)
  }
  noteSummary(threadId: string, isWaiting: boolean): void {
    if (this.waiting.has(threadId) === isWaiting) return
    this.waiting[isWaiting ? 'add' : 'delete'](threadId)
    for (const listener of this.listeners) listener(threadId, isWaiting)
  }
}
