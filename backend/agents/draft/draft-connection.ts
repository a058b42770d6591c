/*
 * Lets callers speak the current version of the protocol to an agent that may use the draft of the
 * next one. The first request has to be "initialize", because its answer decides whether anything
 * is translated; until then, and with older agents, messages pass through unchanged. With the
 * draft, requests and answers are converted here, while DraftUpdates converts what the agent
 * sends. The biggest difference is the end of a turn: it arrives as an update, so a pending turn
 * links the prompt to the notifications that follow.
 */
import type { Readable, Writable } from 'node:stream'
import {
  AgentConnection,
  AgentRefusal,
  type AgentWire,
  type ConnectionHandlers,
} from '../agent-connection.ts'
import { DraftUpdates } from './draft-updates.ts'
import { type Fields, listOf, toOldCommands, toOldMethods, toOldOptions } from './draft-records.ts'

const DRAFT_VERSION = 2
/**
 * The JSON-RPC code for an internal error, used if a failed turn names no code.
 */
const INTERNAL_ERROR = -32603

/**
 * A prompt that waits for its end. The two functions settle the promise that the caller of the
 * prompt holds.
 */
interface Turn {
  sessionId: unknown
  /** True once the agent has begun the turn. If it reports before that to be idle, that is the end of an earlier turn. */
  isTaken: boolean
  resolve(end: Fields): void
  reject(error: Error): void
}

/**
 * Connects to an agent with the draft of the protocol's next version, if the agent supports it. Translates everything, so that
 * other code only has to know the current version.
 */
export class DraftConnection implements AgentWire {
  private readonly wire: AgentConnection
  private readonly updates = new DraftUpdates()
  private isDraft = false
  /**
   * Undefined between turns, so that idle states reported then have no effect.
   */
  private turn: Turn | undefined

  constructor(
    input: Readable,
    output: Writable,
    private readonly handlers: ConnectionHandlers,
  ) {
    // The two handlers below replace those from the spread, so they have to come after it. They
    // read isDraft at each call, because it is still false when they are created.
    this.wire = new AgentConnection(input, output, {
      ...handlers,
      request: (method, params) =>
        handlers.request(method, this.isDraft ? this.updates.toOldRequest(method, params as Fields) : params),
      notification: (method, params) => {
        if (!this.isDraft || method !== 'session/update') return handlers.notification(method, params)
        const { sessionId, update } = params as { sessionId: string; update: Fields }
        // One update may turn into several old ones or none. They are passed on before the turn is
        // followed, so that the caller gets the last update before its prompt ends.
        for (const old of this.updates.toOld(sessionId, update)) handlers.notification(method, old)
        this.followTurn(sessionId, update)
      },
    })
  }

  async request<Result>(method: string, params: unknown): Promise<Result> {
    const given = params as Fields
    if (method === 'initialize') return (await this.initialize(given)) as Result
    if (!this.isDraft) return await this.wire.request<Result>(method, params)
    switch (method) {
      case 'session/new':
      case 'session/resume':
        return (await this.begin(method, given)) as Result
      case 'session/set_config_option': {
        // The draft wants to know the type of the value: true is sent as "boolean", and a text
        // such as "high" as "id".
        const type = typeof given.value === 'boolean' ? 'boolean' : 'id'
        const { configOptions } = await this.wire.request<Fields>(method, { ...given, type })
        return { configOptions: toOldOptions(configOptions) } as Result
      }
      case 'session/prompt':
        return (await this.prompt(given)) as Result
      default:
        return await this.wire.request<Result>(method, params)
    }
  }
  notify(method: string, params: unknown): void {
    this.wire.notify(method, params)
  }
  whenRead(then: () => void): void {
    this.wire.whenRead(then)
  }
  close(reason: Error): void {
    this.wire.close(reason)
    // Once the agent has confirmed the prompt, no request is open for it any more. Without this
    // line, the caller would wait forever for the end of the turn.
    this.turn?.reject(reason)
  }

  private async initialize(params: Fields): Promise<Fields> {
    const { _meta, elicitation } = params.clientCapabilities as Fields
    // Contains the fields of both versions, because the agent may only know the current one.
    const both = {
      ...params,
      protocolVersion: DRAFT_VERSION,
      info: params.clientInfo,
      capabilities: { auth: { terminal: {} }, elicitation, _meta },
    }
    const answer = await this.wire.request<Fields>('initialize', both)
    // An agent that only knows the current version has ignored the extra fields, and its answer
    // already has the right form.
    if (answer.protocolVersion !== DRAFT_VERSION) return answer
    this.isDraft = true
    const { session, _meta: meta } = (answer.capabilities ?? {}) as { session?: Fields; _meta?: unknown }
    const { mcp, prompt } = (session ?? {}) as { mcp?: Fields; prompt?: Fields }
    // In the draft, a capability is present as an object, so "image: {}" becomes true and a
    // missing one false.
    return {
      protocolVersion: params.protocolVersion,
      agentInfo: answer.info,
      agentCapabilities: {
        promptCapabilities: {
          image: Boolean(prompt?.image),
          audio: Boolean(prompt?.audio),
          embeddedContext: Boolean(prompt?.embeddedContext),
        },
        mcpCapabilities: { http: Boolean(mcp?.http), sse: false },
        sessionCapabilities: { resume: {} },
        _meta: meta,
      },
      authMethods: toOldMethods(answer.authMethods),
      _meta: answer._meta,
    }
  }

  private async begin(method: string, params: Fields): Promise<Fields> {
    // The type comes before the spread, so it is only a default: a server that says "http" keeps
    // that.
    const mcpServers = listOf(params.mcpServers).map(server => ({ type: 'stdio', ...server }))
    const answer = await this.wire.request<Fields>(method, { ...params, mcpServers })
    // The answer may lack the id when a session is resumed, because the caller has already given
    // it.
    const sessionId = answer.sessionId ?? params.sessionId
    const { availableCommands, configOptions } = answer
    // Sends the list of commands a little later, because the caller doesn't know the session's id yet.
    setImmediate(() => {
      const update = {
        sessionUpdate: 'available_commands_update',
        availableCommands: toOldCommands(availableCommands),
      }
      // Goes straight to the handler, because the commands are already in the old form.
      this.handlers.notification('session/update', { sessionId, update })
    })
    // The options are only replaced if the agent sent some, so a missing field stays missing.
    return {
      ...answer,
      sessionId,
      ...(configOptions !== undefined && { configOptions: toOldOptions(configOptions) }),
    }
  }

  /**
   * Sends a prompt. In the draft, the response only says that the turn has begun. Its end is reported as a state of the session.
   */
  private async prompt(params: Fields): Promise<Fields> {
    const { promise, reject, resolve } = withResolvers()
    const turn: Turn = { sessionId: params.sessionId, isTaken: false, reject, resolve }
    this.turn = turn
    // The response doesn't settle the promise, it only marks the turn as begun. A refused request
    // ends the turn at once.
    this.wire.request('session/prompt', params).then(() => (turn.isTaken = true), reject)
    try {
      return await promise
    } finally {
      this.turn = undefined
    }
  }
  private followTurn(sessionId: unknown, update: Fields): void {
    const { turn } = this
    if (!turn || turn.sessionId !== sessionId) return
    // The agent may echo the person's message before it responds to the prompt, and that also
    // proves that the turn has begun.
    if (update.sessionUpdate === 'user_message') turn.isTaken = true
    if (update.sessionUpdate !== 'state_update' || update.state !== 'idle' || !turn.isTaken) return
    const { _meta, error, stopReason, usage } = update
    // An idle state without a reason counts as a normal end. Only "error" makes the prompt fail,
    // with the defaults below for what the agent left out.
    if (stopReason !== 'error') return turn.resolve({ stopReason: stopReason ?? 'end_turn', usage, _meta })
    const { code = INTERNAL_ERROR, message = 'It gave no reason.' } = (error ?? {}) as {
      code?: number
      message?: string
    }
    turn.reject(new AgentRefusal(code, this.handlers.clean(message)))
  }
}

function withResolvers(): {
  promise: Promise<Fields>
  resolve: (end: Fields) => void
  reject: (error: Error) => void
} {
  // A promise runs its function at once, so both variables are set before they are returned.
  let resolve!: (end: Fields) => void
  let reject!: (error: Error) => void
  const promise = new Promise<Fields>((done, fail) => {
    resolve = done
    reject = fail
  })
  return { promise, resolve, reject }
}
