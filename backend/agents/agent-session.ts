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
  WriteTextFileRequest,
  ToolKind,
} from '@agentclientprotocol/sdk'
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { APP_VERSION } from '@shared/version.ts'
import type { RunMark } from '@system/runs.ts'
import { callAfter } from '../call-at.ts'
import { learnOwnEnvironment } from '../environment.ts'
import { AgentConnection, AgentRefusal, type AgentWire, methodNotFound } from './agent-connection.ts'
import { DraftConnection } from './draft/draft-connection.ts'
import { AgentEnded, endedMessage, startFailureMessage } from './agent-failure.ts'
import { AgentFiles, type ToolFiles, toolFiles } from './agent-files.ts'
import { agentEnvironment, type AgentLaunch, AgentProcess } from './agent-process.ts'
import { AgentTurns, type TurnEnd } from './agent-turns.ts'
import type { AgentSettings } from './config-options.ts'
import { cleanTalk, namedArguments, SecretFilter } from '../hide-secrets.ts'
import { offerAtAddress } from './mcp/program-address.ts'
import { asInTerminal } from './own-settings.ts'
import { OWN_SERVER } from './own-server.ts'
import { type PendingAnswer, PendingRequests, type PersonRequest } from './pending-requests.ts'
import { ServerCalls } from './server-calls.ts'
import { SessionOptions, type SessionStart } from './session-options.ts'
import type { TakenTool } from './definitions/tool-rules.ts'
import { ForbiddenTools } from './forbidden-tools.ts'
import { GrantedTools } from './granted-tools.ts'
import { withoutTools } from './definitions/without-tools.ts'
import { contentText } from './tool-texts.ts'
import { SubagentSessions } from './subagent-sessions.ts'
import { UpdateTranslator } from './translate-updates.ts'
import { readUsage } from './turn-usage.ts'

const PROTOCOL_VERSION = 1
/** If an agent hasn't stopped its turn within this time after being asked to, its process is ended. */
const STOP_MS = 4000
/** When a session is loaded, the agent repeats the whole conversation. After a pause of this length, that counts as done. */
const QUIET_MS = 300
/** How much text an agent may write in one turn. In an endless loop, it would fill memory and disk. */
const MAX_WRITTEN = 10_000_000

export interface AgentListener {
  event(event: AiSessionEvent): void
  files?(files: ToolFiles): void
  /** Called when the person has allowed a tool call. The agent gets the answer only after this has resolved. */
  allow?(toolId: string): Promise<void> | undefined
  /** Called when the agent has refused a permission mode. It will ask the person instead. */
  refusedLevel?(message: string): void
  /** Called when the agent works although no turn is open. Its work waits until `goOn` or `prompt` is called. */
  wantsTurn?(): void
  /** Called when the agent's process has ended. */
  ended?(): void
}
export interface SessionRequest {
  cwd: string
  mcpServers: McpServer[]
  settings: AgentSettings
  /** The session to continue, by the agent's own id. Null begins a new one. */
  resume: string | null
  /** The options of the session to continue, as the person has set them. */
  known?: readonly AgentConfigOption[]
  /** Aborting this cancels the start. */
  signal?: AbortSignal
  /** Tools that are forbidden to a custom agent. */
  off?: readonly TakenTool[]
}

/** Returns the mode to which the agent has changed. Some agents report that as text in their answer. */
function toldMode(update: SessionNotification['update']): string | undefined {
  if (update.sessionUpdate === 'current_mode_update') return update.currentModeId
  const text = update.sessionUpdate === 'agent_message_chunk' ? contentText(update.content) : ''
  return /^\s*\[MODE_UPDATE\] (\w+)\s*$/.exec(text)?.[1]
}
const secretsOf = (server: McpServer) =>
  ('headers' in server ? server.headers : server.env).map(({ name, value }) => [name, value] as const)
/**
 * Tells if an event is a piece of streamed text. Such text is cleaned of secrets before, because a single piece may contain only
 * half a secret.
 */
const isStreamed = ({ kind }: AiSessionEvent) => /^(text|reasoning)-/.test(kind)

export class AgentSession {
  readonly id: string = randomUUID()
  readonly options: SessionOptions
  promptCapabilities: PromptCapabilities = {}
  /** True if the agent takes more prompts within a running turn. */
  takesSteering = false
  /** The last notification of each method, except for updates of the session. */
  private readonly notices = new Map<string, unknown>()
  private onNotice: (() => void) | undefined
  private sessionId = ''
  private ended: AgentEnded | undefined
  private hasAnswered = false
  private replaying = false
  private replayedAt = 0
  private readonly turns: AgentTurns
  /** How many changes of settings the agent hasn't confirmed yet. */
  private settling = 0
  /** Resolves when the agent has answered the last change of settings. */
  private applied = Promise.resolve()
  /** How many more rounds of tool calls the agent may make in this turn. */
  private roundsLeft = Infinity
  private stopTimer: NodeJS.Timeout | undefined
  private readonly process: AgentProcess
  private readonly connection: AgentWire
  private readonly translator: UpdateTranslator
  private readonly subagents: SubagentSessions
  private readonly serverCalls: ServerCalls
  private readonly pending: PendingRequests
  private readonly files: AgentFiles
  private readonly secrets: SecretFilter
  private readonly forbidden: ForbiddenTools
  private readonly granted: GrantedTools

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
    this.granted = new GrantedTools(mcpServers.find(({ name }) => name.startsWith(OWN_SERVER))?.name)
    this.forbidden = new ForbiddenTools(off ?? [])
    this.translator = new UpdateTranslator(event => this.tell(event), this.secrets, MAX_WRITTEN)
    this.subagents = new SubagentSessions(event => this.tell(event), this.secrets, MAX_WRITTEN)
    // Ends the text that is being streamed, because any other event ends it.
    const interject = (event: AiSessionEvent) => {
      this.translator.finishText()
      this.tell(event)
    }
    this.pending = new PendingRequests(interject)
    this.turns = new AgentTurns(
      listener.wantsTurn && (() => listener.wantsTurn?.()),
      () => !this.isBetweenSteps || this.pending.isWaiting || this.subagents.isRunning,
    )
    this.files = new AgentFiles(cwd, interject, files => listener.files?.(files))
    this.process = new AgentProcess(launch, cwd)
    const Connection = launch.triesDraft ? DraftConnection : AgentConnection
    this.connection = new Connection(this.process.output, this.process.input, {
      request: (method, params) => this.answer(method, params),
      notification: (method, params) => this.hear(method, params),
      fault: what => this.end(what),
      clean: text => this.secrets.clean(text),
    })
    this.options = new SessionOptions(launch, this.connection, configOptions =>
      this.tell({ kind: 'config-options-update', configOptions }),
    )
    this.process.onFailedStart(error => {
      this.ended ??= new AgentEnded(error.message)
      this.connection.close(error)
    })
    // Waits until the rest of the output was read, because the process ends before that.
    this.process.onEnd(how => this.connection.whenRead(() => this.end(`ended unexpectedly (${how})`)))
  }
  private tell(event: AiSessionEvent): void {
    this.listener.event(isStreamed(event) ? event : cleanTalk(event, text => this.secrets.clean(text)))
  }

  /** Starts an agent and begins a session with it. Throws if the agent can't run, or if the person has to sign in first. */
  static async open(
    launch: AgentLaunch,
    request: SessionRequest,
    listener: AgentListener,
  ): Promise<AgentSession> {
    await learnOwnEnvironment()
    await launch.fetch?.(request.signal)
    const usual = await asInTerminal(launch, request)
    const session = new AgentSession(usual, request.cwd, listener, request.mcpServers, request.off)
    const stop = () => session.end('was stopped while it started')
    if (request.signal?.aborted) stop()
    request.signal?.addEventListener('abort', stop)
    return await session.within(launch, async () => {
      await session.start(request)
      return session
    })
  }
  /** Starts an agent only to find out what it can do, and ends it again. */
  static async inspect<Found>(
    launch: AgentLaunch,
    cwd: string,
    look: (session: AgentSession, info: InitializeResponse) => Promise<Found>,
  ): Promise<Found> {
    await learnOwnEnvironment()
    await launch.fetch?.()
    const session = new AgentSession({ ...launch, triesDraft: false }, cwd, { event() {} })
    try {
      return await session.within(launch, async () => look(session, await session.initialize()))
    } finally {
      void session.close()
    }
  }
  private async within<Result>(
    { onFetched, startMs }: AgentLaunch,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const seconds = Math.round(startMs / 1000)
    const cancel = callAfter(startMs, () => this.end(`did not answer within ${seconds} seconds`))
    try {
      const result = await work()
      onFetched?.()
      return result
    } catch (error) {
      void this.close()
      throw error
    } finally {
      cancel()
    }
  }

  get isOpen(): boolean {
    return !this.ended
  }
  /** True if no tool is running. Another prompt can then interrupt the agent without losing any work. */
  get isBetweenSteps(): boolean {
    return this.translator.runningTools === 0
  }

  /** Sends a prompt and waits until the agent has answered. `maxRounds` limits how many rounds of tool calls it may make. */
  prompt(prompt: ContentBlock[], maxRounds?: number | null): Promise<TurnEnd> {
    return this.turn(maxRounds, async () => {
      const { sessionId } = this
      const response = await this.request('session/prompt', { sessionId, prompt })
      return { reason: (response.stopReason as StopReason) ?? 'end_turn', usage: readUsage(response) }
    })
  }
  /** True while the agent answers a prompt, or does what it has begun by itself. */
  get isInTurn(): boolean {
    return this.turns.isOpen
  }
  /**
   * Adds a prompt to the running turn. The agent reads it after its current step. Returns false if the turn can't take it, for
   * example because it has just ended: then the prompt has to be sent as usual.
   */
  async steer(prompt: ContentBlock[]): Promise<boolean> {
    const { sessionId } = this
    // Without this wish, the agent would begin a turn of its own with the prompt if none is running.
    const _meta = { steering: { idleBehavior: 'promptRequired' } }
    const { outcome } = await this.request('_session/steering', { sessionId, prompt, _meta })
    return outcome === 'injected'
  }
  /** True if the agent has begun something by itself that no turn shows yet. */
  get hasGoneOn(): boolean {
    return this.turns.isWaiting
  }
  /** Lets the agent do what it has begun by itself, and waits until that is done. */
  goOn(maxRounds?: number | null): Promise<TurnEnd> {
    return this.turn(maxRounds, () => this.turns.goOn())
  }
  private async turn(maxRounds = Infinity as number | null, work: () => Promise<TurnEnd>): Promise<TurnEnd> {
    this.roundsLeft = maxRounds ?? Infinity
    try {
      const end = await this.turns.run(work)
      return this.roundsLeft < 0 ? { ...end, reason: 'max_turn_requests' } : end
    } catch (error) {
      // An update that had waited for this turn was incomplete.
      if (error instanceof TypeError) this.end('sent a message with parts missing')
      // Until the agent's process has ended, it may still write files, and these belong to this turn.
      if (this.ended) await this.process.end()
      throw this.ended ?? error
    } finally {
      clearTimeout(this.stopTimer)
      this.serverCalls.forget()
      this.translator.reset()
      this.pending.cancelAll()
      this.granted.endTurn()
    }
  }

  /** Changes the session's settings, after earlier changes. They apply from the next turn on. */
  async apply(...given: Parameters<SessionOptions['apply']>): Promise<void> {
    this.settling++
    const applying = this.applied.then(() => this.options.apply(...given))
    this.applied = applying.catch(() => {})
    try {
      await applying
    } finally {
      this.settling--
      if (!this.turns.isOpen) clearTimeout(this.stopTimer)
    }
  }

  /**
   * Cancels all that the agent does: the turn, sub-agents that work on after it, or a change of settings that wasn't confirmed yet.
   * If the agent doesn't react in time, its process is ended.
   */
  cancel(): void {
    for (const sessionId of [this.sessionId, ...this.subagents.listCancellable()])
      this.connection.notify('session/cancel', { sessionId })
    if (!this.turns.isOpen && !this.settling) return
    // Answers the agent's open questions, because it only then handles the cancellation.
    this.pending.cancelAll()
    this.turns.stop()
    clearTimeout(this.stopTimer)
    const giveUp = () => this.end('did not stop when it was asked to, so it was ended')
    this.stopTimer = setTimeout(giveUp, STOP_MS).unref()
  }

  /** Cancels only the work of one sub-agent. Returns false if it isn't running. */
  cancelSubagent(sessionId: string): boolean {
    const isRunning = this.subagents.listCancellable().includes(sessionId)
    if (isRunning) this.connection.notify('session/cancel', { sessionId })
    return isRunning
  }

  /** Gives the person's answer to the agent. Returns false if the question is no longer open. */
  answerPending(requestId: string, answer: PendingAnswer): boolean {
    return this.pending.answer(requestId, answer)
  }

  /** Ends the agent. Resolves when its process has ended. */
  close(): Promise<void> {
    this.ended ??= new AgentEnded('The agent was closed.')
    this.disconnect(this.ended)
    return this.process.end()
  }

  private end(what: string): void {
    if (this.ended) return
    const errors = this.secrets.clean(this.process.lastErrors)
    const message = this.hasAnswered
      ? endedMessage(this.launch, what)
      : startFailureMessage(this.launch, what, errors)
    this.ended = new AgentEnded(message)
    this.disconnect(this.ended)
    void this.process.end()
  }
  private disconnect(reason: Error): void {
    this.connection.close(reason)
    this.turns.fail(reason)
    this.subagents.end()
    this.listener.ended?.()
  }
  /** Waits for a notification that belongs to no session, such as one about the sign-in. Undefined if none comes in time. */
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

  /** Sends a request. If the answer isn't a record, returns an empty one. */
  async request(method: string, params: unknown): Promise<Record<string, unknown>> {
    const answer = await this.connection.request<unknown>(method, params)
    return typeof answer === 'object' && answer !== null ? (answer as Record<string, unknown>) : {}
  }

  private async initialize(): Promise<InitializeResponse> {
    const info = await this.request('initialize', {
      protocolVersion: PROTOCOL_VERSION,
      clientInfo: { name: 'orvo', title: 'Orvo', version: APP_VERSION },
      clientCapabilities: {
        // Agents aren't offered to read files through Orvo, because some don't understand the error for a file that doesn't exist
        // yet. They read files themselves.
        fs: { readTextFile: false, writeTextFile: true },
        elicitation: { form: {}, url: {} },
        auth: { terminal: true },
        subagents: {},
        _meta: { 'terminal-auth': true },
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
    const [{ _meta, agentCapabilities, agentInfo }] = await Promise.all([
      this.initialize(),
      this.options.loadPrices(),
    ])
    this.promptCapabilities = agentCapabilities?.promptCapabilities ?? {}
    this.takesSteering = (_meta as { steering?: { supported?: unknown } })?.steering?.supported === true
    const { http, sse } = agentCapabilities?.mcpCapabilities ?? {}
    const reached = mcpServers.filter(server => !('type' in server) || (server.type === 'http' ? http : sse))
    // GitHub Copilot refuses MCP servers that are programs, although the protocol demands support for them. So these servers are
    // offered at an HTTP address.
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
    this.options.begin(session, restored ? known : [], agentInfo?.name)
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
  /** Continues an earlier session. Null if the agent doesn't know it any more. */
  private async restore(method: string, params: { sessionId: string }): Promise<SessionStart | null> {
    this.replaying = true
    try {
      const answer: Partial<NewSessionResponse> = await this.request(method, params)
      // Waits until the agent has repeated the conversation, because some agents send their response before that.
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

  /** Tells if a message belongs to this session. Some agents run further sessions of their own, and report these, too. */
  private isOurs(params: unknown): boolean {
    const { sessionId } = (params ?? {}) as { sessionId?: unknown }
    return (
      !this.sessionId ||
      sessionId === undefined ||
      sessionId === this.sessionId ||
      this.subagents.has(sessionId)
    )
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
    const { sessionId, update: told } = params as SessionNotification
    const isCall = told.sessionUpdate === 'tool_call' || told.sessionUpdate === 'tool_call_update'
    const update = isCall ? this.serverCalls.name(told) : told
    const isTalk = /_chunk$|^tool_call|^plan$|^subagent_|^session_message/.test(update.sessionUpdate)
    // Ignores the conversation that the agent repeats, because the thread has it already.
    if (this.replaying && isTalk) {
      this.replayedAt = performance.now()
      // The agent may give these sub-agents more work, and doesn't name them again then.
      if (update.sessionUpdate === 'subagent_update') this.subagents.add(update.sessionId)
      return
    }
    if (update.sessionUpdate === 'subagent_update') return this.subagents.note(update)
    if (this.subagents.has(sessionId)) return this.turns.take(update, () => this.takeFrom(sessionId, update))
    const mode = toldMode(update)
    if (mode !== undefined) return this.options.setMode(mode)
    if (update.sessionUpdate === 'config_option_update') return this.options.replace(update.configOptions)
    this.turns.take(update, () => this.take(update))
  }
  private takeFrom(subagent: string, update: SessionNotification['update']): void {
    this.watch(update)
    this.subagents.hear(subagent, update)
    this.turns.awaitSilence()
  }
  private take(update: SessionNotification['update']): void {
    this.watch(update)
    this.translate(update)
    this.turns.hear(update)
  }
  private watch(update: SessionNotification['update']): void {
    if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return
    this.listener.files?.(toolFiles(update))
    const deed = this.forbidden.findDeed(update)
    if (deed) this.end(`${deed}, which it isn't allowed to do, so it was ended`)
  }
  private translate(update: SessionNotification['update']): void {
    if (!this.turns.isOpen) return this.translator.translateLate(update)
    const wasBetweenSteps = this.isBetweenSteps
    this.translator.translate(update)
    // Counts rounds of tool calls. Calls that run at the same time are one round.
    if (update.sessionUpdate === 'tool_call' && wasBetweenSteps && --this.roundsLeft === -1) this.cancel()
    if (this.translator.isOver) this.end('wrote more in one turn than anybody can read, so it was ended')
  }

  private async askPermission(request: RequestPermissionRequest): Promise<unknown> {
    const { options, sessionId, toolCall } = request
    const subagent = this.subagents.translator(sessionId)
    const translator = subagent ?? this.translator
    translator.announce(toolCall)
    const asked = { ...request, toolCall: translator.withChange(toolCall) }
    const answer = await this.pending.askPermission(asked, subagent && sessionId)
    const { outcome } = answer
    const chosen = options.find(
      option => outcome.outcome === 'selected' && option.optionId === outcome.optionId,
    )
    const isAllowed = chosen?.kind.startsWith('allow') === true
    if (isAllowed) await this.listener.allow?.(toolCall.toolCallId)
    if (!isAllowed) translator.drop(toolCall.toolCallId)
    if (isAllowed) this.granted.note(toolCall, chosen)
    return answer
  }
  /** Asks the person to allow a call to one of Orvo's own tools. Returns true at once if the agent has asked for it already. */
  async askFor(tool: string, rawInput: unknown, question = tool): Promise<boolean> {
    return this.granted.take(tool) || this.askPerson(question, rawInput)
  }
  /** Asks the person for permission. `kind` is a kind of tool in the protocol, or another that the page knows. */
  async askPerson(title: string, rawInput: unknown, kind = 'other'): Promise<boolean> {
    if (!this.turns.isOpen) return false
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
  private withinTurn<Answer>(answer: () => Promise<Answer>): Promise<Answer> {
    return new Promise(done => this.turns.within(() => done(answer())))
  }
  /** Asks the person in this thread for another agent that works for this one. */
  async relay(request: PersonRequest): Promise<PendingAnswer> {
    return this.turns.isOpen ? this.pending.wait(request) : { action: 'cancel', answers: {}, by: 'turn' }
  }
  private answer(method: string, params: unknown): Promise<unknown> {
    if (!this.isOurs(params)) return Promise.reject(new AgentRefusal(-32602, 'This session is not known.'))
    switch (method) {
      case 'session/request_permission': {
        const asked = params as RequestPermissionRequest
        return this.withinTurn(() => {
          const request = { ...asked, toolCall: this.serverCalls.describe(asked.toolCall) }
          this.listener.files?.({ ...toolFiles(request.toolCall), waits: true })
          this.forbidden.noteQuestion(request.toolCall.toolCallId)
          return this.askPermission(request)
        })
      }
      case 'elicitation/create': {
        const { sessionId } = params as { sessionId?: string }
        const subagent = this.subagents.has(sessionId) ? sessionId : undefined
        return this.pending.askQuestion(params as CreateElicitationRequest, subagent)
      }
      // Agents are told that they can't read files through Orvo, but some try to.
      case 'fs/read_text_file':
        return this.files.read(params as ReadTextFileRequest)
      case 'fs/write_text_file':
        if (this.off?.includes('edit'))
          return Promise.reject(new AgentRefusal(-32602, 'You may not change files.'))
        return this.withinTurn(() => this.files.write(params as WriteTextFileRequest))
      default:
        return Promise.reject(methodNotFound(method))
    }
  }
}
