import { once } from 'node:events'
import type { McpServer } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { describeAgentFailure } from '../agents/agent-failure.ts'
import type { AgentLaunch } from '../agents/agent-process.ts'
import { type AgentListener, AgentSession } from '../agents/agent-session.ts'
import { type AgentRules, takenTools } from '../agents/definitions/tool-rules.ts'
import { rulesAsEnvironment } from '../agents/definitions/without-tools.ts'
import { whenAnswering } from '../answering-folders.ts'
import { explainFolder } from '../explain-folder.ts'
import type { ThreadRecord } from './thread-record.ts'

/** An agent that nobody has needed for so long is ended; it comes back with the next prompt. */
const IDLE_MS = 15 * 60_000
/** Each holds some hundred megabytes, and comes back within seconds. */
const MAX_IDLE = 6
/** Those that nobody needs now, the oldest first. */
const idle = new Set<ThreadAgent>()

/** Where a thread's agent comes from. */
export interface AgentSource {
  /** Fails when the agent can't run. */
  launch(agentId: string): AgentLaunch
  /** With which of its accounts an agent works in a folder: the one that it had before, as long as that is there. */
  accountIn(agentId: string, folder: string, before?: string): string
  /** The tools of a project, and for a thread those of this program. */
  mcpServers(projectRootPath: string, threadId?: string): Promise<McpServer[]>
  /** What agents that work in a folder find in their environment besides. */
  environmentIn?(cwd: string): Promise<Record<string, string>>
  /** What one of the person's own agents may do; null for any other. */
  toolsFor?(view: AiSessionView): AgentRules | null
}

export const withEnvironment = (launch: AgentLaunch, env: Record<string, string>): AgentLaunch => ({
  ...launch,
  env: { ...launch.env, ...env },
})

const settingsOf = ({ args, env, program }: AgentLaunch) => JSON.stringify([program, args, env])

/** Nothing went wrong: it wasn't wanted any more. */
export class StartStopped extends Error {
  override message = 'The agent was stopped while it started.'
}

/** The agent of a thread: started when it is needed, ended when it isn't. */
export class ThreadAgent {
  session: AgentSession | undefined
  /** Whether the agent's session knows what was said before. */
  isBriefed = false
  /** With which account and by which rules the agent was started. */
  private rules: string | undefined
  /** What the person has set for its start, such as a key. */
  private startedWith: string | undefined
  private opening: { session: Promise<AgentSession>; abort: AbortController } | undefined
  private idleTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly record: ThreadRecord,
    private readonly source: AgentSource,
    private readonly listener: AgentListener,
  ) {}

  get isRunning(): boolean {
    return this.session?.isOpen === true
  }
  /** It runs or starts. */
  get isInUse(): boolean {
    return this.isRunning || this.opening !== undefined
  }

  /** No other account knows what was said with this one, so the agent keeps it from its first answer on. */
  get account(): string {
    const { details, view } = this.record
    const { cliSessionId, cwd, projectRootPath, provider, turns } = view
    const hasAnswered = cliSessionId && turns.some(({ items, role }) => role === 'assistant' && items.length)
    const before = hasAnswered ? (details.account ?? provider) : undefined
    return this.source.accountIn(provider, projectRootPath ?? cwd, before)
  }

  /** Starts the agent when it doesn't run; once for all who need it. */
  open(): Promise<AgentSession> {
    this.endIdle()
    if (this.opening) return this.opening.session
    const abort = new AbortController()
    const session = this.start(abort.signal)
      .catch((error: unknown) => {
        throw abort.signal.aborted ? new StartStopped() : error
      })
      .finally(() => (this.opening = undefined))
    this.opening = { session, abort }
    return session
  }
  private async start(signal: AbortSignal): Promise<AgentSession> {
    const { cwd, projectRootPath, cliSessionId: resume, turns, threadId } = this.record.view
    await Promise.race([whenAnswering(cwd), once(signal, 'abort')])
    signal.throwIfAborted()
    const fault = explainFolder(cwd)
    if (fault) throw new Error(`${fault}\nMend this, or start a new thread in another folder.`)
    const tools = this.source.toolsFor?.(this.record.view)
    const { account } = this
    const rules = JSON.stringify([account, tools])
    if (this.session?.isOpen && this.rules === rules && !this.isOutdated(account)) return this.session
    this.rules = rules
    // Started by other rules, it has tools or an account that it may not have any more.
    await this.session?.close()
    this.record.details.account = account
    const known = this.source.launch(account)
    this.startedWith = settingsOf(known)
    const plain = { ...known, env: { ...(await this.source.environmentIn?.(cwd)), ...known.env } }
    const mcpServers = await this.source.mcpServers(projectRootPath ?? cwd, threadId)
    const launch = tools ? withEnvironment(plain, rulesAsEnvironment(tools, mcpServers)) : plain
    this.isBriefed = turns.length === 0
    const off = tools ? takenTools(tools) : undefined
    const { view } = this.record
    const request = { cwd, mcpServers, settings: view, known: view.configOptions, resume, signal, off }
    let refusal: string | undefined
    const session = await AgentSession.open(launch, request, {
      event: event => this.hear(event),
      files: files => this.listener.files?.(files),
      allow: toolId => this.listener.allow?.(toolId),
      refusedLevel: message => (refusal = message),
    })
    this.session = session
    this.record.change(view => (view.backendSessionId = session.id))
    this.noteLevel(refusal)
    return session
  }
  /** A new key holds from the next prompt on. What the agent left running outlasts that. */
  private isOutdated(account: string): boolean {
    if (this.isServing) return false
    try {
      return settingsOf(this.source.launch(account)) !== this.startedWith
    } catch {
      // It couldn't be started any more, but it runs.
      return false
    }
  }
  /** The agent has taken all settings, or it asks where it was allowed to go ahead, and says why. */
  noteLevel(refusal?: string): void {
    this.record.change(view => {
      const { pendingSettings, permissionMode } = view
      // What the person chose meanwhile waits for the next turn.
      if (pendingSettings && pendingSettings.appliesAt !== 'restart') return
      view.pendingSettings = refusal ? { permissionMode, appliesAt: 'restart', error: refusal } : null
    })
  }
  private hear(event: AiSessionEvent): void {
    if (event.kind === 'init')
      return this.record.change(view => {
        // What an agent tells is what its own session cost: another one begins at nothing.
        if (view.cliSessionId !== event.sessionId) this.record.costBeforeTurn = view.totalCostUsd = 0
        view.cliSessionId = event.sessionId
      })
    if (event.kind === 'context-restored') {
      this.isBriefed = event.mode !== 'fresh'
      // A thread without a word has nothing to restore.
      if (this.record.view.turns.length <= 2) return
    }
    this.listener.event(event)
  }

  /** Ends the running turn, or the start of the agent. */
  cancel(): void {
    this.opening?.abort.abort()
    this.session?.cancel()
  }
  /** Settles when the agent is gone. */
  async close(): Promise<void> {
    this.endIdle()
    const { opening, session } = this
    opening?.abort.abort()
    this.session = undefined
    this.record.change(view => (view.backendSessionId = null))
    await session?.close()
    await opening?.session.catch(() => {})
  }
  closeWhenIdle(): void {
    this.endIdle()
    idle.add(this)
    this.idleTimer = setTimeout(() => {
      if (this.isServing) this.closeWhenIdle()
      else void this.close()
    }, IDLE_MS).unref()
    const others = [...idle].filter(({ isServing }) => !isServing)
    for (const agent of others.slice(0, -MAX_IDLE)) void agent.close()
  }
  private endIdle(): void {
    clearTimeout(this.idleTimer)
    idle.delete(this)
  }
  /** What it left running would end with it, such as a server that the person works with. */
  private get isServing(): boolean {
    return this.record.view.backgroundTasks.some(({ state }) => state === 'running')
  }

  /** What the thread shows of a failure. */
  describe(error: unknown): string {
    try {
      return describeAgentFailure(this.source.launch(this.account), error)
    } catch {
      return (error as Error).message
    }
  }
}
