import { once } from 'node:events'
import type { McpServer } from '@agentclientprotocol/sdk'
import { usualAgentTools } from '@shared/agents/agent-defaults.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { ASKS_FIRST, isFullAccessModeValue } from '@shared/ai-modes.ts'
import { describeAgentFailure } from '../agents/agent-failure.ts'
import type { AgentLaunch } from '../agents/agent-process.ts'
import { type AgentListener, AgentSession } from '../agents/agent-session.ts'
import type { TurnEnd } from '../agents/agent-turns.ts'
import { isOffered } from '../agents/config-options.ts'
import { rulesForOpenCode } from '../agents/definitions/opencode-rules.ts'
import { type AgentRules, mustAskFirst, takenTools } from '../agents/definitions/tool-rules.ts'
import { readOpenCodeSettings } from '../agents/own-settings.ts'
import { whenAnswering } from '../answering-folders.ts'
import { explainFolder } from '../explain-folder.ts'
import { requireTrustedFiles } from '../git/trust.ts'
import { worksInBackground } from './read-view.ts'
import { letsGoOn } from './thread-rights.ts'
import type { ThreadRecord } from './thread-record.ts'
import { saysItWaits } from './work-state.ts'

/** Time after which an unused agent is ended. The next prompt starts it again. */
const IDLE_MS = 15 * 60_000
/** How many unused agents may keep running. Each takes some hundred megabytes of memory, and starts again within seconds. */
const MAX_IDLE = 6
/** Agents that run but aren't used. The longest unused comes first. */
const idle = new Set<ThreadAgent>()

export interface AgentSource {
  /** Returns how to start an agent. Throws if the agent can't run. */
  launch(agentId: string): AgentLaunch
  /** Returns the account that an agent uses in a folder. That is `before`, as long as this account exists. */
  accountIn(agentId: string, folder: string, before?: string): string
  /** Returns the MCP servers of a project. If `threadId` is given, also the app's own server. */
  mcpServers(projectRootPath: string, threadId?: string): Promise<McpServer[]>
  /** Returns additional environment variables for agents that work in a folder. */
  environmentIn?(cwd: string): Promise<Record<string, string>>
  toolsFor?(view: AiSessionView): AgentRules | null
}

export const withEnvironment = (launch: AgentLaunch, env: Record<string, string>): AgentLaunch => ({
  ...launch,
  env: { ...launch.env, ...env },
})

const settingsOf = ({ args, env, program }: AgentLaunch) => JSON.stringify([program, args, env])

/** Thrown when starting an agent was cancelled. Callers don't show it as a failure. */
export class StartStopped extends Error {
  override message = 'The agent was stopped while it started.'
}

/** The agent process of a thread. It is started when a prompt needs it, and ended when it is unused. */
export class ThreadAgent {
  session: AgentSession | undefined
  /** True if the agent's session has got what every new session is told. Otherwise, the next prompt has to contain it. */
  isBriefed = false
  /** How many of the thread's first turns the agent's session doesn't know. The next prompt has to contain them. */
  unknownTurns = 0
  /** The account and rules that the agent was started with. */
  private rules: string | undefined
  /** The program, arguments and environment that the agent was started with. */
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
  get isInUse(): boolean {
    return this.isRunning || this.opening !== undefined
  }

  /** The agent's account. It can't change once the agent has answered, because another account couldn't load the conversation. */
  get account(): string {
    const { details, view } = this.record
    const { cliSessionId, cwd, projectRootPath, provider, turns } = view
    const hasAnswered = cliSessionId && turns.some(({ items, role }) => role === 'assistant' && items.length)
    const before = hasAnswered ? (details.account ?? provider) : undefined
    return this.source.accountIn(provider, projectRootPath ?? cwd, before)
  }

  /** Starts the agent if it doesn't run. If a start is under way already, waits for that one. */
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
    // Whether the person trusts the files is checked for a running agent, too: a fork's branch may have been checked out since.
    await Promise.race([requireTrustedFiles(cwd), once(signal, 'abort')])
    signal.throwIfAborted()
    const tools = this.source.toolsFor?.(this.record.view)
    this.settleLevel(tools)
    const { account } = this
    const rulesNow = () =>
      JSON.stringify([account, tools, this.asksFirst && this.session?.options.asksByRules])
    if (this.session?.isOpen && this.rules === rulesNow() && !this.isOutdated(account)) return this.session
    // The account or the rules have changed since the agent was started. It is ended, because it may have tools that are
    // forbidden now.
    await this.session?.close()
    // The new agent's first mode would otherwise count as a change that the old one has made.
    this.session = undefined
    this.record.details.account = account
    const known = this.source.launch(account)
    this.startedWith = settingsOf(known)
    const plain = { ...known, env: { ...(await this.source.environmentIn?.(cwd)), ...known.env } }
    const mcpServers = await this.source.mcpServers(projectRootPath ?? cwd, threadId)
    const rules = tools ?? (this.asksFirst ? usualAgentTools() : null)
    const launch = rules
      ? withEnvironment(
          plain,
          rulesForOpenCode(rules, mcpServers, await readOpenCodeSettings(plain, { cwd, signal })),
        )
      : plain
    this.isBriefed = false
    this.unknownTurns = turns.length
    const off = tools ? takenTools(tools) : undefined
    const { view } = this.record
    const request = { cwd, mcpServers, settings: view, known: view.configOptions, resume, signal, off }
    let refusal: string | undefined
    const session = await AgentSession.open(launch, request, {
      event: event => this.hear(event),
      files: files => this.listener.files?.(files),
      allow: toolId => this.listener.allow?.(toolId),
      refusedLevel: message => (refusal = message),
      wantsTurn: () => this.isRunning && this.listener.wantsTurn?.(),
      ended: () => this.listener.ended?.(),
    })
    this.session = session
    // Read only now, because the agent has just told its permission modes.
    this.rules = rulesNow()
    this.record.change(view => {
      view.backendSessionId = session.id
      view.takesSteering = session.takesSteering
    })
    this.settleLevel(tools)
    this.noteLevel(refusal)
    // An agent without a permission mode for asking reads its rules only at its start, so changed rules need another start.
    return this.rules === rulesNow() ? session : await this.start(signal)
  }
  private get asksFirst(): boolean {
    return this.record.view.permissionMode === ASKS_FIRST
  }
  /**
   * Corrects the thread's permission mode. A custom agent whose rules require asking always asks first. A mode that the agent's
   * program doesn't have would be shown without any effect: it is replaced by "ask first" if it may have been a mode that asks, or
   * else by the agent's default.
   */
  private settleLevel(tools: AgentRules | null | undefined): void {
    const { configOptions, permissionMode: level } = this.record.view
    const isKnown = level === null || level === ASKS_FIRST || isFullAccessModeValue(level)
    const known = isKnown || isOffered(configOptions, level) ? level : letsGoOn(level) ? null : ASKS_FIRST
    const permissionMode = tools && mustAskFirst(tools) ? ASKS_FIRST : known
    if (permissionMode !== level) this.record.change(view => Object.assign(view, { permissionMode }))
  }
  /**
   * Tells if the agent's settings, such as a key, have changed since it was started. While the agent has background tasks, the
   * answer is no, because a restart would end them.
   */
  private isOutdated(account: string): boolean {
    if (this.isServing) return false
    try {
      return settingsOf(this.source.launch(account)) !== this.startedWith
    } catch {
      // With the new settings the agent can't be started. The running one can still be used.
      return false
    }
  }
  /**
   * Shows why the agent has refused the wanted permission level. Without `refusal`, removes that message, because the agent has
   * accepted.
   */
  noteLevel(refusal?: string): void {
    this.record.change(view => {
      const { pendingSettings, permissionMode } = view
      // The person has changed settings meanwhile. They are applied with the next turn, so they aren't replaced here.
      if (pendingSettings && pendingSettings.appliesAt !== 'restart') return
      view.pendingSettings = refusal ? { permissionMode, appliesAt: 'restart', error: refusal } : null
    })
  }
  private hear(event: AiSessionEvent): void {
    if (event.kind === 'init')
      return this.record.change(view => {
        // Agents report what their current session has cost. A new session starts at zero.
        if (view.cliSessionId !== event.sessionId) this.record.costBeforeTurn = view.totalCostUsd = 0
        view.cliSessionId = event.sessionId
      })
    if (event.kind === 'context-restored') {
      this.isBriefed = event.mode !== 'fresh'
      if (this.isBriefed) this.unknownTurns = 0
      // Right after the first prompt, there is no conversation yet that the agent could have restored, so nothing is shown.
      if (this.record.view.turns.length <= 2) return
    }
    this.listener.event(event)
  }

  /** Lets the agent do what it has begun by itself, and waits until that is done. */
  goOn(maxRounds: number | null): Promise<TurnEnd> {
    this.endIdle()
    return this.session!.goOn(maxRounds)
  }
  cancel(): void {
    this.opening?.abort.abort()
    this.session?.cancel()
  }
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
      // An agent that only says that it waits is ended, too. Perhaps nothing will ever wake it, and then an automation would wait
      // for it for ever.
      if (worksInBackground(this.record.view)) this.closeWhenIdle()
      else void this.close()
    }, IDLE_MS).unref()
    const others = [...idle].filter(({ isServing }) => !isServing)
    for (const agent of others.slice(0, -MAX_IDLE)) void agent.close()
  }
  private endIdle(): void {
    clearTimeout(this.idleTimer)
    idle.delete(this)
  }
  /**
   * True while something works that would end with the agent: a server that the person uses, a sub-agent, or a build for which the
   * agent waits.
   */
  get isServing(): boolean {
    return worksInBackground(this.record.view) || saysItWaits(this.record.view)
  }

  describe(error: unknown): string {
    try {
      return describeAgentFailure(this.source.launch(this.account), error)
    } catch {
      return (error as Error).message
    }
  }
}
