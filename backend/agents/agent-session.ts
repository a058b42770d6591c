import { randomUUID } from 'node:crypto'
import type {
  ContentBlock,
  CreateElicitationRequest,
  InitializeResponse,
  McpServer,
  NewSessionResponse,
  PromptResponse,
  ReadTextFileRequest,
  RequestPermissionRequest,
  SessionNotification,
  StopReason,
  WriteTextFileRequest,
} from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { APP_VERSION } from '@shared/version.ts'
import { AgentConnection, AgentRefusal, methodNotFound } from './agent-connection.ts'
import { AgentEnded, endedMessage } from './agent-failure.ts'
import { AgentFiles, type ToolFiles, toolFiles } from './agent-files.ts'
import {
  agentEnvironment,
  type AgentLaunch,
  type AgentProcess,
  endAgentProcess,
  startAgentProcess,
} from './agent-process.ts'
import type { AgentSettings } from './config-options.ts'
import { createSecretFilter } from './hide-secrets.ts'
import { type PendingAnswer, PendingRequests } from './pending-requests.ts'
import { SessionOptions } from './session-options.ts'
import { UpdateTranslator } from './translate-updates.ts'

const PROTOCOL_VERSION = 1
/** An agent that goes on for longer after it was told to stop is ended. */
const STOP_MS = 4000
/** An agent that got stuck would fill the memory and the disk. */
const MAX_WRITTEN = 10_000_000

export interface AgentListener {
  event(event: AiSessionEvent): void
  files?(files: ToolFiles): void
}
export interface SessionRequest {
  cwd: string
  mcpServers: McpServer[]
  settings: AgentSettings
  /** The agent's own name of a session to go on with. */
  resume: string | null
  /** Ends an agent that is still starting. */
  signal?: AbortSignal
}

const secretsOf = (server: McpServer) =>
  ('headers' in server ? server.headers : server.env).map(({ name, value }) => [name, value] as const)

/** One agent process with one session in it. */
export class AgentSession {
  /** Names this session in events. */
  readonly id: string = randomUUID()
  readonly options: SessionOptions
  promptCapabilities: { image?: boolean } = {}
  private sessionId = ''
  private ended: AgentEnded | undefined
  private replaying = false
  private prompting = false
  private stopTimer: NodeJS.Timeout | undefined
  private readonly child: AgentProcess
  private readonly connection: AgentConnection
  private readonly translator: UpdateTranslator
  private readonly pending: PendingRequests
  private readonly files: AgentFiles

  private constructor(
    private readonly launch: AgentLaunch,
    cwd: string,
    private readonly listener: AgentListener,
    mcpServers: readonly McpServer[] = [],
  ) {
    this.translator = new UpdateTranslator(event => listener.event(event))
    // What was being written ends where something else begins.
    const interject = (event: AiSessionEvent) => {
      this.translator.finishText()
      listener.event(event)
    }
    this.pending = new PendingRequests(interject)
    this.files = new AgentFiles(cwd, interject, files => listener.files?.(files))
    this.child = startAgentProcess(launch, cwd)
    this.connection = new AgentConnection(this.child.stdout, this.child.stdin, {
      request: (method, params) => this.answer(method, params),
      notification: (method, params) => this.hear(method, params),
      fault: what => this.end(what),
      clean: createSecretFilter([
        ...Object.entries(agentEnvironment(launch)),
        ...mcpServers.flatMap(secretsOf),
      ]),
    })
    this.options = new SessionOptions(this.connection, configOptions =>
      listener.event({ kind: 'config-options-update', configOptions }),
    )
    this.child.once('error', error => {
      this.ended ??= new AgentEnded(error.message)
      this.connection.close(error)
    })
    // What it said last is still read after its end.
    this.child.once('close', (code, signal) =>
      this.end(`ended unexpectedly (${signal ? `signal ${signal}` : `exit code ${code}`})`),
    )
  }

  /** Starts the agent and a session in it; fails when the agent can't run or isn't signed in. */
  static async open(
    launch: AgentLaunch,
    request: SessionRequest,
    listener: AgentListener,
  ): Promise<AgentSession> {
    const session = new AgentSession(launch, request.cwd, listener, request.mcpServers)
    const timer = setTimeout(
      () => session.end(`did not answer within ${Math.round(launch.startMs / 1000)} seconds`),
      launch.startMs,
    )
    request.signal?.addEventListener('abort', () => session.end('was stopped while it started'))
    try {
      await session.start(request)
      return session
    } catch (error) {
      session.close()
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  /** Starts the agent only to learn what it offers. */
  static async inspect(
    launch: AgentLaunch,
    cwd: string,
  ): Promise<{ info: InitializeResponse; open: Error | null }> {
    const session = new AgentSession(launch, cwd, { event() {} })
    const timer = setTimeout(() => session.end('did not answer in time'), launch.startMs)
    try {
      const info = await session.initialize()
      const open = await session.connection.request('session/new', { cwd, mcpServers: [] }).then(
        () => null,
        (error: Error) => error,
      )
      return { info, open }
    } finally {
      clearTimeout(timer)
      session.close()
    }
  }

  get isOpen(): boolean {
    return !this.ended
  }
  /** Whether the agent is between two steps, where another prompt can take over. */
  get isBetweenSteps(): boolean {
    return this.translator.runningTools === 0
  }

  async prompt(prompt: ContentBlock[]): Promise<StopReason> {
    this.prompting = true
    try {
      const response = await this.connection.request<PromptResponse>('session/prompt', {
        sessionId: this.sessionId,
        prompt,
      })
      return response.stopReason
    } finally {
      this.prompting = false
      clearTimeout(this.stopTimer)
      this.translator.reset()
      this.pending.cancelAll()
    }
  }

  /** Asks the agent to end its turn, and ends the agent when it doesn't. */
  cancel(): void {
    if (!this.prompting) return
    this.connection.notify('session/cancel', { sessionId: this.sessionId })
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

  close(): void {
    this.ended ??= new AgentEnded('The agent was closed.')
    this.connection.close(this.ended)
    endAgentProcess(this.child)
  }

  private end(what: string): void {
    if (this.ended) return
    this.ended = new AgentEnded(endedMessage(this.launch, what))
    this.connection.close(this.ended)
    endAgentProcess(this.child)
  }
  private initialize(): Promise<InitializeResponse> {
    return this.connection.request<InitializeResponse>('initialize', {
      protocolVersion: PROTOCOL_VERSION,
      clientInfo: { name: 'orvo', title: 'Orvo', version: APP_VERSION },
      clientCapabilities: {
        fs: { readTextFile: true, writeTextFile: true },
        elicitation: { form: {}, url: {} },
        auth: { terminal: true },
      },
    })
  }

  private async start({ cwd, mcpServers, settings, resume }: SessionRequest): Promise<void> {
    const { agentCapabilities } = await this.initialize()
    this.promptCapabilities = agentCapabilities?.promptCapabilities ?? {}
    const { http, sse } = agentCapabilities?.mcpCapabilities ?? {}
    const servers = mcpServers.filter(server => !('type' in server) || (server.type === 'http' ? http : sse))
    const place = { cwd, mcpServers: servers }
    const canResume = Boolean(agentCapabilities?.sessionCapabilities?.resume)
    const restored =
      resume && (canResume || agentCapabilities?.loadSession)
        ? await this.restore(canResume ? 'session/resume' : 'session/load', { ...place, sessionId: resume })
        : null
    const session = restored ?? (await this.connection.request<NewSessionResponse>('session/new', place))
    this.sessionId = session.sessionId
    this.listener.event({ kind: 'init', sessionId: session.sessionId })
    if (resume) {
      const mode = restored ? (canResume ? 'resumed' : 'replayed') : 'fresh'
      this.listener.event({ kind: 'context-restored', mode })
    }
    this.options.begin(session)
    await this.options.apply(settings)
  }
  /** Nothing when the agent has forgotten the session. */
  private async restore(method: string, params: { sessionId: string }): Promise<NewSessionResponse | null> {
    this.replaying = true
    try {
      const answer = await this.connection.request<Partial<NewSessionResponse> | null>(method, params)
      return { ...answer, sessionId: params.sessionId }
    } catch (error) {
      if (error instanceof AgentRefusal) return null
      throw error
    } finally {
      this.replaying = false
    }
  }

  private hear(method: string, params: unknown): void {
    if (method === 'elicitation/complete') {
      const { elicitationId } = params as { elicitationId: string }
      this.listener.event({ kind: 'question-complete', elicitationId })
      return
    }
    if (method !== 'session/update') return
    const { update } = params as SessionNotification
    const isTalk = /_chunk$|^tool_call|^plan$/.test(update.sessionUpdate)
    // We have the transcript already.
    if (this.replaying && isTalk) return
    if (update.sessionUpdate === 'tool_call' || update.sessionUpdate === 'tool_call_update')
      this.listener.files?.(toolFiles(update))
    if (update.sessionUpdate === 'current_mode_update') return this.options.setMode(update.currentModeId)
    if (update.sessionUpdate === 'config_option_update') return this.options.replace(update.configOptions)
    this.translator.translate(update)
    if (this.translator.written > MAX_WRITTEN)
      this.end('wrote more in one turn than anybody can read, so it was ended')
  }

  private answer(method: string, params: unknown): Promise<unknown> {
    switch (method) {
      case 'session/request_permission': {
        const request = params as RequestPermissionRequest
        this.listener.files?.(toolFiles(request.toolCall))
        return this.pending.askPermission(request)
      }
      case 'elicitation/create':
        return this.pending.askQuestion(params as CreateElicitationRequest)
      case 'fs/read_text_file':
        return this.files.read(params as ReadTextFileRequest)
      case 'fs/write_text_file':
        return this.files.write(params as WriteTextFileRequest)
      default:
        return Promise.reject(methodNotFound(method))
    }
  }
}
