import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type {
  ContentBlock,
  CreateElicitationRequest,
  InitializeResponse,
  McpServer,
  NewSessionResponse,
  PromptCapabilities,
  ReadTextFileRequest,
  RequestPermissionRequest,
  SessionNotification,
  StopReason,
  ToolCallUpdate,
  WriteTextFileRequest,
  ToolKind,
} from '@agentclientprotocol/sdk'
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { APP_VERSION } from '@shared/version.ts'
import { AgentConnection, AgentRefusal, type AgentWire, methodNotFound } from './agent-connection.ts'
import { DraftConnection } from './draft/draft-connection.ts'
import { AgentEnded, endedMessage, startFailureMessage } from './agent-failure.ts'
import { AgentFiles, type ToolFiles, toolFiles } from './agent-files.ts'
import { agentEnvironment, type AgentLaunch, AgentProcess } from './agent-process.ts'
import type { RunMark } from './marked-processes.ts'
import type { AgentSettings } from './config-options.ts'
import { cleanTalk, namedArguments, SecretFilter } from './hide-secrets.ts'
import { offerAtAddress } from './mcp/program-address.ts'
import { type PendingAnswer, PendingRequests } from './pending-requests.ts'
import { ServerCalls } from './server-calls.ts'
import { SessionOptions, type SessionStart } from './session-options.ts'
import { type RuntimeTool, type TakenTool, toolOfKind } from './definitions/tool-rules.ts'
import { withoutTools } from './definitions/without-tools.ts'
import { contentText, parentCallOf } from './tool-texts.ts'
import { UpdateTranslator } from './translate-updates.ts'
import { readUsage, type TurnUsage } from './turn-usage.ts'

const PROTOCOL_VERSION = 1
/** An agent that goes on for longer after it was told to stop is ended. */
const STOP_MS = 4000
/** So long after its last word an agent has told all of an old conversation. */
const QUIET_MS = 300
/** An agent that got stuck would fill the memory and the disk. */
const MAX_WRITTEN = 10_000_000

export interface AgentListener {
  event(event: AiSessionEvent): void
  files?(files: ToolFiles): void
  /** A call was allowed, and begins once this has settled. */
  allow?(toolId: string): Promise<void> | undefined
  /** The agent works, but asks where it was allowed to go ahead. */
  refusedLevel?(message: string): void
}
export interface SessionRequest {
  cwd: string
  mcpServers: McpServer[]
  settings: AgentSettings
  /** The agent's own name of a session to go on with. */
  resume: string | null
  /** What that one offered, and what was chosen there. */
  known?: readonly AgentConfigOption[]
  /** Ends an agent that is still starting. */
  signal?: AbortSignal
  /** For an agent that has rules: what it may not do at all. */
  off?: readonly TakenTool[]
}
export interface TurnEnd {
  reason: StopReason
  usage: TurnUsage | null
}

/** Some agents tell a change of their mode as a part of the answer. */
function toldMode(update: SessionNotification['update']): string | undefined {
  if (update.sessionUpdate === 'current_mode_update') return update.currentModeId
  const text = update.sessionUpdate === 'agent_message_chunk' ? contentText(update.content) : ''
  return /^\s*\[MODE_UPDATE\] (\w+)\s*$/.exec(text)?.[1]
}
const secretsOf = (server: McpServer) =>
  ('headers' in server ? server.headers : server.env).map(({ name, value }) => [name, value] as const)
/** Streamed text was cleaned on its way; it comes in pieces that may each hold half a secret. */
const isStreamed = ({ kind }: AiSessionEvent) => /^(text|reasoning)-/.test(kind)
const OWN_SERVER = 'velmora-thread-'
const DEEDS: Record<RuntimeTool, string> = {
  read: 'read a file',
  edit: 'changed a file',
  execute: 'ran a command',
  web: 'went to the web',
}

/** One agent process with one session in it. */
export class AgentSession {
  /** Names this session in events. */
  readonly id: string = randomUUID()
  readonly options: SessionOptions
  promptCapabilities: PromptCapabilities = {}
  /** What the agent said beside its sessions. */
  private readonly notices = new Map<string, unknown>()
  private onNotice: (() => void) | undefined
  private sessionId = ''
  private ended: AgentEnded | undefined
  private hasAnswered = false
  private replaying = false
  private replayedAt = 0
  private prompting = false
  /** Settings that the agent was given and hasn't taken yet. */
  private settling = 0
  /** How often the agent may still go and use tools in this turn. */
  private roundsLeft = Infinity
  private stopTimer: NodeJS.Timeout | undefined
  private readonly process: AgentProcess
  private readonly connection: AgentWire
  private readonly translator: UpdateTranslator
  /** By the call that started each. */
  private readonly subagents = new Map<string, UpdateTranslator>()
  private readonly serverCalls: ServerCalls
  private readonly pending: PendingRequests
  private readonly files: AgentFiles
  private readonly secrets: SecretFilter
  /** Calls of tools that are off, by their ids: agents name the kind of a call only once. */
  private readonly forbidden = new Map<string, RuntimeTool>()
  private readonly asked = new Set<string>()
  /** Titles of calls of our own tools that were allowed and didn't come yet, and of those that always are. */
  private granted: { title: string; always: boolean }[] = []

  get mark(): RunMark {
    return this.process.mark
  }

  private constructor(
    private readonly launch: AgentLaunch,
    cwd: string,
    private readonly listener: AgentListener,
    mcpServers: readonly McpServer[] = [],
    private readonly off?: readonly TakenTool[],
  ) {
    this.secrets = new SecretFilter([
      ...Object.entries(agentEnvironment(launch)),
      ...namedArguments(launch.args),
      ...mcpServers.flatMap(secretsOf),
    ])
    this.serverCalls = new ServerCalls(mcpServers.map(({ name }) => name))
    this.translator = new UpdateTranslator(event => this.tell(event), this.secrets, MAX_WRITTEN)
    // What was being written ends where something else begins.
    const interject = (event: AiSessionEvent) => {
      this.translator.finishText()
      this.tell(event)
    }
    this.pending = new PendingRequests(interject)
    this.files = new AgentFiles(cwd, interject, files => listener.files?.(files))
    this.process = new AgentProcess(launch, cwd)
    const Connection = launch.triesDraft ? DraftConnection : AgentConnection
    this.connection = new Connection(this.process.output, this.process.input, {
      request: (method, params) => this.answer(method, params),
      notification: (method, params) => this.hear(method, params),
      fault: what => this.end(what),
      clean: text => this.secrets.clean(text),
    })
    this.options = new SessionOptions(this.connection, configOptions =>
      this.tell({ kind: 'config-options-update', configOptions }),
    )
    this.process.onFailedStart(error => {
      this.ended ??= new AgentEnded(error.message)
      this.connection.close(error)
    })
    // What it said last is still read after its end.
    this.process.onEnd(how => this.connection.whenRead(() => this.end(`ended unexpectedly (${how})`)))
  }
  private tell(event: AiSessionEvent): void {
    this.listener.event(isStreamed(event) ? event : cleanTalk(event, text => this.secrets.clean(text)))
  }

  /** Starts the agent and a session in it; fails when the agent can't run or isn't signed in. */
  static async open(
    launch: AgentLaunch,
    request: SessionRequest,
    listener: AgentListener,
  ): Promise<AgentSession> {
    const session = new AgentSession(launch, request.cwd, listener, request.mcpServers, request.off)
    const stop = () => session.end('was stopped while it started')
    if (request.signal?.aborted) stop()
    request.signal?.addEventListener('abort', stop)
    return await session.within(launch.startMs, async () => {
      await session.start(request)
      return session
    })
  }
  /** Starts the agent only to learn what it offers. */
  static async inspect<Found>(
    launch: AgentLaunch,
    cwd: string,
    look: (session: AgentSession, info: InitializeResponse) => Promise<Found>,
  ): Promise<Found> {
    const session = new AgentSession({ ...launch, triesDraft: false }, cwd, { event() {} })
    try {
      return await session.within(launch.startMs, async () => look(session, await session.initialize()))
    } finally {
      void session.close()
    }
  }
  private async within<Result>(ms: number, work: () => Promise<Result>): Promise<Result> {
    const timer = setTimeout(() => this.end(`did not answer within ${Math.round(ms / 1000)} seconds`), ms)
    try {
      return await work()
    } catch (error) {
      void this.close()
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  get isOpen(): boolean {
    return !this.ended
  }
  /** Whether the agent is between two steps, where another prompt can take over. */
  get isBetweenSteps(): boolean {
    return this.translator.runningTools === 0
  }

  /** `maxRounds`: how often the agent may use tools and think on; no limit without it. */
  async prompt(prompt: ContentBlock[], maxRounds?: number | null): Promise<TurnEnd> {
    this.prompting = true
    this.roundsLeft = maxRounds ?? Infinity
    this.translator.begin()
    try {
      const { sessionId } = this
      const response = await this.request('session/prompt', { sessionId, prompt })
      const reason = (response.stopReason as StopReason) ?? 'end_turn'
      return { reason: this.roundsLeft < 0 ? 'max_turn_requests' : reason, usage: readUsage(response) }
    } catch (error) {
      // Until it is gone it may still write files, which belong to this turn.
      if (this.ended) await this.process.end()
      throw error
    } finally {
      this.prompting = false
      clearTimeout(this.stopTimer)
      for (const subagent of this.subagents.values()) subagent.reset()
      this.subagents.clear()
      this.serverCalls.forget()
      this.translator.reset()
      this.pending.cancelAll()
      this.granted = this.granted.filter(({ always }) => always)
    }
  }

  /** Lets the agent work by other settings from its next turn on. */
  async apply(...given: Parameters<SessionOptions['apply']>): Promise<void> {
    this.settling++
    try {
      await this.options.apply(...given)
    } finally {
      this.settling--
      if (!this.prompting) clearTimeout(this.stopTimer)
    }
  }

  /** Asks the agent to end its turn, and ends the agent when it doesn't, or when it never takes the settings for one. */
  cancel(): void {
    if (!this.prompting && !this.settling) return
    if (this.prompting) this.connection.notify('session/cancel', { sessionId: this.sessionId })
    // The agent waits for these answers before it looks at anything else.
    this.pending.cancelAll()
    clearTimeout(this.stopTimer)
    const giveUp = () => this.end('did not stop when it was asked to, so it was ended')
    this.stopTimer = setTimeout(giveUp, STOP_MS).unref()
  }

  /** False when nothing of that id waits. */
  answerPending(requestId: string, answer: PendingAnswer): boolean {
    return this.pending.answer(requestId, answer)
  }

  /** Settles when the agent is gone. */
  close(): Promise<void> {
    this.ended ??= new AgentEnded('The agent was closed.')
    this.connection.close(this.ended)
    return this.process.end()
  }

  private end(what: string): void {
    if (this.ended) return
    const errors = this.secrets.clean(this.process.lastErrors)
    const message = this.hasAnswered
      ? endedMessage(this.launch, what)
      : startFailureMessage(this.launch, what, errors)
    this.ended = new AgentEnded(message)
    this.connection.close(this.ended)
    void this.process.end()
  }
  /** What an agent tells beside its sessions, such as who is signed in; nothing when that doesn't come in time. */
  async waitForNotice(method: string, ms: number): Promise<unknown> {
    if (!this.notices.has(method))
      await new Promise<void>(done => {
        const timer = setTimeout(done, ms)
        this.onNotice = () => {
          if (!this.notices.has(method)) return
          clearTimeout(timer)
          done()
        }
      })
    return this.notices.get(method)
  }

  /** Every request of ours is answered by a record; an agent that gives something else can't be used. */
  async request(method: string, params: unknown): Promise<Record<string, unknown>> {
    const answer = await this.connection.request<unknown>(method, params)
    return typeof answer === 'object' && answer !== null ? (answer as Record<string, unknown>) : {}
  }

  private async initialize(): Promise<InitializeResponse> {
    const info = await this.request('initialize', {
      protocolVersion: PROTOCOL_VERSION,
      clientInfo: { name: 'orvo', title: 'Orvo', version: APP_VERSION },
      clientCapabilities: {
        // Agents read files themselves; some don't understand the refusal for a file that is still to be made.
        fs: { readTextFile: false, writeTextFile: true },
        elicitation: { form: {}, url: {} },
        auth: { terminal: true },
        _meta: { 'terminal-auth': true, 'subagent-transcript': true },
      },
    })
    this.hasAnswered = true
    const { protocolVersion } = info as Partial<InitializeResponse>
    if (protocolVersion !== PROTOCOL_VERSION)
      throw new Error(
        `${this.launch.name} speaks another version of the agent protocol (${protocolVersion ?? 'none'}). ` +
          'Install a version of it that fits this Orvo.',
      )
    return info as unknown as InitializeResponse
  }

  private async start({ cwd, mcpServers, known, settings, resume }: SessionRequest): Promise<void> {
    const { agentCapabilities, agentInfo } = await this.initialize()
    this.promptCapabilities = agentCapabilities?.promptCapabilities ?? {}
    const { http, sse } = agentCapabilities?.mcpCapabilities ?? {}
    const reached = mcpServers.filter(server => !('type' in server) || (server.type === 'http' ? http : sse))
    // GitHub Copilot refuses servers that run as a program, which the protocol wants of every agent.
    const servers = agentInfo?.name === 'Copilot' ? await this.withoutPrograms(reached, cwd) : reached
    const place = { cwd, mcpServers: servers, ...(this.off && withoutTools(this.off)) }
    const canResume = Boolean(agentCapabilities?.sessionCapabilities?.resume)
    const restored =
      resume && (canResume || agentCapabilities?.loadSession)
        ? await this.restore(canResume ? 'session/resume' : 'session/load', { ...place, sessionId: resume })
        : null
    const session = restored ?? ((await this.request('session/new', place)) as unknown as SessionStart)
    if (typeof session.sessionId !== 'string' || !session.sessionId)
      throw new Error(
        `${this.launch.name} could not begin a session. Start it in a terminal to see what it lacks.`,
      )
    this.sessionId = session.sessionId
    this.tell({ kind: 'init', sessionId: session.sessionId })
    if (resume) {
      const mode = restored ? (canResume ? 'resumed' : 'replayed') : 'fresh'
      this.tell({ kind: 'context-restored', mode })
    }
    this.options.begin(session, restored ? known : [])
    await this.options.apply(settings, ({ message }) => {
      console.warn(`[agents] ${this.launch.name} refused a permission mode:`, message)
      this.listener.refusedLevel?.(message)
    })
  }
  private withoutPrograms(servers: readonly McpServer[], cwd: string): Promise<McpServer[]> {
    return Promise.all(
      servers.map(async server => {
        if ('type' in server) return server
        const offer = await offerAtAddress(server, cwd)
        this.process.onEnd(offer.close)
        if (this.ended) offer.close()
        return offer.server
      }),
    )
  }
  /** Nothing when the agent has forgotten the session. */
  private async restore(method: string, params: { sessionId: string }): Promise<SessionStart | null> {
    this.replaying = true
    try {
      const answer: Partial<NewSessionResponse> = await this.request(method, params)
      // Some agents answer first and tell the conversation afterwards.
      if (method === 'session/load')
        for (let left = QUIET_MS; left > 0; left = this.replayedAt + QUIET_MS - performance.now())
          await sleep(left)
      return { ...answer, sessionId: params.sessionId }
    } catch (error) {
      if (error instanceof AgentRefusal) return null
      throw error
    } finally {
      this.replaying = false
    }
  }

  /** Some agents have further sessions of their own, which are not this thread's. */
  private isOurs(params: unknown): boolean {
    const { sessionId } = (params ?? {}) as { sessionId?: unknown }
    return !this.sessionId || sessionId === undefined || sessionId === this.sessionId
  }
  private hear(method: string, params: unknown): void {
    if (method === 'elicitation/complete') {
      const { elicitationId } = params as { elicitationId: string }
      return this.tell({ kind: 'question-complete', elicitationId })
    }
    if (method !== 'session/update') {
      this.notices.set(method, params)
      return this.onNotice?.()
    }
    if (!this.isOurs(params)) return
    const { update: told } = params as SessionNotification
    const isCall = told.sessionUpdate === 'tool_call' || told.sessionUpdate === 'tool_call_update'
    const update = isCall ? this.serverCalls.name(told) : told
    const isTalk = /_chunk$|^tool_call|^plan$/.test(update.sessionUpdate)
    // We have the transcript already.
    if (this.replaying && isTalk) {
      this.replayedAt = performance.now()
      return
    }
    if (update.sessionUpdate === 'tool_call' || update.sessionUpdate === 'tool_call_update') {
      this.listener.files?.(toolFiles(update))
      this.watchForbidden(update)
    }
    const mode = toldMode(update)
    if (mode !== undefined) return this.options.setMode(mode)
    if (update.sessionUpdate === 'config_option_update') return this.options.replace(update.configOptions)
    const subagent = isTalk && parentCallOf(update)
    if (subagent) return this.prompting ? this.subagentTranslator(subagent).translate(update) : undefined
    if (!this.prompting) return this.translator.translateLate(update)
    const wasBetweenSteps = this.isBetweenSteps
    this.translator.translate(update)
    // Tools that run side by side are one round.
    if (update.sessionUpdate === 'tool_call' && wasBetweenSteps && --this.roundsLeft === -1) this.cancel()
    if (this.translator.isOver) this.end('wrote more in one turn than anybody can read, so it was ended')
  }

  /** Some agents use tools without asking. One that goes on with what it may not do isn't let go on at all. */
  private watchForbidden({ kind, status, toolCallId }: ToolCallUpdate): void {
    const tool = toolOfKind(kind) ?? this.forbidden.get(toolCallId)
    // Who asked was told no, whatever it calls the end of that.
    if (!tool || !this.off?.includes(tool) || this.asked.has(toolCallId)) return
    this.forbidden.set(toolCallId, tool)
    if (status === 'completed') this.end(`${DEEDS[tool]}, which is off for it, so it was ended`)
  }
  private subagentTranslator(sessionId: string): UpdateTranslator {
    const known = this.subagents.get(sessionId)
    if (known) return known
    const tell = (event: AiSessionEvent) => this.tell({ kind: 'subagent-update', sessionId, event })
    const translator = new UpdateTranslator(tell, this.secrets, MAX_WRITTEN)
    this.subagents.set(sessionId, translator)
    return translator
  }

  private async askPermission(request: RequestPermissionRequest): Promise<unknown> {
    const { options, toolCall } = request
    if (this.prompting && !parentCallOf(toolCall)) this.translator.announce(toolCall)
    const answer = await this.pending.askPermission({
      ...request,
      toolCall: this.translator.withChange(toolCall),
    })
    const { outcome } = answer
    const chosen = options.find(
      option => outcome.outcome === 'selected' && option.optionId === outcome.optionId,
    )
    const isAllowed = chosen?.kind.startsWith('allow') === true
    if (isAllowed) await this.listener.allow?.(toolCall.toolCallId)
    if (!isAllowed) this.translator.drop(toolCall.toolCallId)
    // The title of a command is the command, and may name anything.
    else if (toolCall.kind !== 'execute' && toolCall.title?.includes(OWN_SERVER))
      this.granted.push({ title: toolCall.title, always: chosen?.kind === 'allow_always' })
    return answer
  }
  /** Asks the person for one of our own tools, unless the agent has done that already. */
  async askFor(tool: string, rawInput: unknown): Promise<boolean> {
    const known = this.granted.find(({ title }) => title.includes(tool))
    if (known) {
      if (!known.always) this.granted = this.granted.filter(one => one !== known)
      return true
    }
    return this.askPerson(tool, rawInput)
  }
  /** `kind` is one of the agents' own, or one that the page knows besides. */
  async askPerson(title: string, rawInput: unknown, kind = 'other'): Promise<boolean> {
    if (!this.prompting) return false
    const { outcome } = await this.pending.askPermission({
      sessionId: this.sessionId,
      toolCall: { toolCallId: randomUUID(), title, kind: kind as ToolKind, rawInput },
      options: [
        { optionId: 'allow', name: 'Allow', kind: 'allow_once' },
        { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
      ],
    })
    return outcome.outcome === 'selected' && outcome.optionId === 'allow'
  }
  private answer(method: string, params: unknown): Promise<unknown> {
    if (!this.isOurs(params)) return Promise.reject(new AgentRefusal(-32602, 'This session is not known.'))
    switch (method) {
      case 'session/request_permission': {
        const asked = params as RequestPermissionRequest
        const request = { ...asked, toolCall: this.serverCalls.describe(asked.toolCall) }
        this.listener.files?.({ ...toolFiles(request.toolCall), waits: true })
        this.asked.add(request.toolCall.toolCallId)
        return this.askPermission(request)
      }
      case 'elicitation/create':
        return this.pending.askQuestion(params as CreateElicitationRequest)
      // Not offered, but cheap to answer for agents that ask all the same.
      case 'fs/read_text_file':
        return this.files.read(params as ReadTextFileRequest)
      case 'fs/write_text_file':
        if (this.off?.includes('edit'))
          return Promise.reject(new AgentRefusal(-32602, 'You may not change files.'))
        return this.files.write(params as WriteTextFileRequest)
      default:
        return Promise.reject(methodNotFound(method))
    }
  }
}
