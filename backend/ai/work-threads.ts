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

/** Prefix of task threads. Only their agents get the tools to hand in results. */
export const TASK_THREAD = 'task-'

export interface ThreadWork {
  /** Begins with "task-", or another prefix for which tools are offered. */
  threadId: string
  title: string
  cwd: string
  /** The folder is a worktree that was made for the thread. */
  target?: 'newWorktree'
  projectRootPath: string
  /** Null stands for the person's default. */
  agent: {
    agentId: string | null
    model: string | null
    effort: string | null
    speed: string | null
    extendedContext?: boolean
  }
  /** The agent may read but change nothing. */
  readOnly: boolean
  permissionMode: string | null
  link: NonNullable<AiSessionView['link']>
  source: TurnSource
  pictureIds?: readonly string[]
  /** The part of a task's plan that this work is about. */
  workstream?: number
}
export interface WorkEnd {
  outcome: 'done' | 'failed' | 'stopped'
  /** The agent's last message. */
  answer: string
  /** The plan that the agent wanted to have approved. */
  plan: string | null
  error: string | null
  /** How many requests were refused without asking the person. */
  refusals?: number
}
/** The operations with agents that tasks and automations can use. */
export interface AgentWork {
  /** Resolves when the agent has finished all work in the thread. */
  run(work: ThreadWork, prompt: string): Promise<WorkEnd>
  say(threadId: string, prompt: string, source: TurnSource, pictureIds?: readonly string[]): Promise<WorkEnd>
  /** Resolves with the result when the thread's current work ends. */
  end(threadId: string): Promise<WorkEnd>
  stop(threadId: string): void
  archive(threadId: string): void
  settleTask(taskId: string): void
  /** Drops a thread's open requests, because its work continues elsewhere. */
  withdraw(threadId: string): void
  /** Notifies the person about a thread. False where their settings turn this off. */
  notify(threadId: string, news: ThreadNews): Promise<boolean>
  /** The title of a thread whose agent works or waits for an answer in a folder. */
  findWorkerIn(folder: string): string | null
  /** The sources of all prompts since the person's last one. */
  promptedBy(threadId: string): TurnSource[]
  chainOf(threadId: string): AutomationChain | undefined
  /** Whether the person has written in the thread after the task or automation did. */
  isLed(threadId: string): boolean
  isShown(threadId: string): boolean
  /** The thread's folder; null for a deleted thread. */
  folderOf(threadId: string): string | null
  changedFiles(threadId: string): string[]
  ask(question: {
    agentId: string
    model: string | null
    effort?: string | null
    maxTurns?: number
    cwd: string
    prompt: string
    /** JSON schema of the answer, if it shall be JSON. */
    schema?: unknown
  }): Promise<string>
  /**
   * Offers tools to threads whose id begins with the prefix. They need no permission. With `alone`, everything else that needs
   * permission is refused.
   */
  offerTools(threadPrefix: string, tools: readonly AgentTool[], options?: { alone?: boolean }): void
  /** Called when a thread begins or stops waiting for the person. Returns a function that removes the listener. */
  onWaiting(listener: (threadId: string, isWaiting: boolean) => void): () => void
  /** Called when a thread continues because the person answered a request from before a restart. */
  onTakenUp(listener: (threadId: string) => void): void
}

const ANSWER_MS = 5 * 60_000
/** Prefix of custom agents in settings. */
const PERSONA = 'agent:'

const isByPerson = ({ author, source }: AiTurn): boolean => !source && (!author || author.kind === 'user')

/**
 * Threads whose prompts come from tasks and automations. The person can read them all, and write in those that change something.
 */
export class WorkThreads implements AgentWork {
  private readonly plans = new Map<string, string>()
  private readonly free = new Map<string, { names: ReadonlySet<string>; alone: boolean }>()
  private readonly refusals = new Map<string, number>()
  private readonly waiting = new Set<string>()
  /** Threads that are being prepared for their prompt. Resolves to false if the thread was stopped before. */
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
    // A custom agent's own rules take precedence over those of the step.
    const permissionMode = choice.permissionMode ?? work.permissionMode
    this.requireBudget(this.threads.host.accountIn(choice.agentId, projectRootPath))
    const mode = work.readOnly ? 'plan' : 'agent'
    const place = { cwd, projectRootPath, target }
    const spec = { ...choice, ...place, threadId, label: title, mode, permissionMode } as const
    const thread = await this.threads.ensure(spec)
    if (persona) thread.record.change(view => (view.agent = summaryOfDefinition(persona)))
    const isFirst = !thread.record.view.turns.length
    // A read-only question doesn't change the mode of a thread with earlier work.
    if (isFirst || !work.readOnly) await thread.changeSettings({ mode, permissionMode })
    if (isFirst) thread.record.details.generatedTitle = title
    thread.record.change(view => {
      // A thread that did work stays open for prompts by the person, also after a review in it. A plan without tools to hand it
      // in waits for the person's approval.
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
  /** The next step may use a thread that is still being prepared, so wait for that. */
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
  /** No person is there to agree to exceed the budget. */
  private requireBudget(agentId: string): void {
    if (this.threads.host.findSpentBudget(agentId)) throw new Error(BUDGET_SPENT)
  }
  end(threadId: string): Promise<WorkEnd> {
    // The thread may have asked something before this call.
    if (this.waiting.has(threadId)) for (const listener of this.listeners) listener(threadId, true)
    return this.whenEnded(threadId)
  }
  private async whenEnded(threadId: string): Promise<WorkEnd> {
    const thread = await this.whenBegun(threadId, found => found)
    // Prompts that the person adds meanwhile belong to the same work.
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
  /** Resolves the chosen agent program and model, or the custom agent. */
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
  /** Stops agents in a folder that is about to be deleted. Their next write would create it again. */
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
    // These tools only hand in results, so they also count as read-only.
    const handIn = { readOnly: true, isOffered: (callerId: string) => callerId.startsWith(threadPrefix) }
    this.tools.add(tools.map(tool => ({ ...tool, ...handIn })))
  }
  /** Whether the tool hands in a thread's results. A custom agent's rules can't turn it off. */
  handsInBy(threadId: string, name: string): boolean {
    return this.free.get(this.findPrefix(threadId) ?? '')?.names.has(name) ?? false
  }
  /** The prefix under which the thread got its tools. */
  private findPrefix(threadId: string): string | undefined {
    return [...this.free.keys()].find(prefix => threadId.startsWith(prefix))
  }
  /** Decides permission requests of these threads. Null leaves the decision to the usual rules. */
  judge({ threadId, turns }: AiSessionView, request: PermissionRequest): AgentToolRule | null {
    const prefix = this.findPrefix(threadId)
    if (prefix === undefined) return null
    if (request.planApproval && turns.findLast(isPrompt)?.mode === 'plan') {
      // Only a plan was wanted. The task or automation decides what follows.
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
  /** Runs an action, and reports if it set an idle thread to work. */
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
