import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { McpServer } from '@agentclientprotocol/sdk'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { ToolContent } from '@shared/contract/assistant.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { APP_VERSION } from '@shared/version.ts'
import { ownServerName } from '../own-tools.ts'

const MAX_BODY = 4 * 1024 * 1024
const METHOD_NOT_FOUND = -32601
const INVALID_PARAMS = -32602

export interface AgentTool {
  name: string
  description: string
  /** JSON Schema of each argument. Those named in `required` can't be left out. */
  properties: Record<string, object>
  required?: readonly string[]
  /**
   * True if the tool changes nothing. Agents get such tools in plan mode, too. By default, the verb in the tool's name decides.
   */
  readOnly?: boolean
  /** Returns false for threads that don't get the tool, or while the person has turned it off. */
  isOffered?(callerId: string): boolean
  /** Returns the question to the person for a call that would delete something for good, or read one of their terminals. */
  questionFor?(callerId: string, args: Record<string, unknown>): string | undefined
  /** Runs the tool. `signal` is aborted when the agent no longer waits for the result. */
  run(callerId: string, args: Record<string, unknown>, signal?: AbortSignal): unknown
}
/** A tool's result with additional content, such as images. */
export class ToolAnswer {
  constructor(
    readonly output: unknown,
    readonly content: readonly ToolContent[],
  ) {}
}
/** Returns a text that a tool can't do without. An agent that got an empty one would work, and cost money, for nothing. */
export function readText(args: Record<string, unknown>, name: string): string {
  const { [name]: text } = args
  if (typeof text !== 'string' || !text.trim()) throw new Error(`"${name}" is empty.`)
  return text
}
const READS = /^(find|get|list|read|search)_/
/**
 * Agents that get the `readOnlyHint` of tools, because in plan mode they leave out every tool without it. Other agents don't get
 * the hint: with it, they would let a model decide if a tool is safe, in place of asking the person.
 */
const LEAVES_OUT = /^(gemini|qwen)/

interface Message {
  id?: string | number | null
  method?: string
  params?: Record<string, unknown>
}

function requireKnownChoices({ properties }: AgentTool, args: Record<string, unknown>): void {
  for (const [name, property] of Object.entries(properties)) {
    const { enum: choices } = property as { enum?: readonly unknown[] }
    const given = args[name] ?? undefined
    if (choices && given !== undefined && !choices.includes(given))
      throw new Error(`"${name}" can't be ${JSON.stringify(given)}. Choose from: ${choices.join(', ')}.`)
  }
}

const onlyReads = ({ name, readOnly = READS.test(name) }: AgentTool) => readOnly
const isOffered = (tool: AgentTool, callerId: string) => tool.isOffered?.(callerId) ?? true
const digest = (text: string) => createHash('sha256').update(text).digest()

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length
    if (length > MAX_BODY) throw new Error('The request is too long.')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

/**
 * Gives agents the app's own tools, as an MCP server on localhost. Each thread has a key of its own, by which its calls are
 * recognised.
 */
export class ToolServer {
  private readonly keys = new Map<string, string>()
  private readonly tools = new Map<string, AgentTool>()
  /** Threads whose agents get the `readOnlyHint` of tools (see `LEAVES_OUT`). */
  private readonly choosy = new Set<string>()
  private readonly running = new Map<string, AbortController>()
  /** Returns the rules for a thread's tools. If this isn't set, all tools are allowed. */
  rulesFor: ((callerId: string) => (name: string) => AgentToolRule) | undefined
  /** Asks the person where the tool's rule is "ask", or the tool has a question. Returns false if they declined. */
  askFirst:
    | ((callerId: string, tool: AgentTool, args: Record<string, unknown>) => Promise<boolean>)
    | undefined
  /** Called before a tool runs, with its arguments as JSON without secrets. */
  onCall: ((callerId: string, tool: string, args: string) => void) | undefined
  /** Called after a tool has changed something. */
  onChanged: ((callerId: string, tool: string, args: Record<string, unknown>) => void) | undefined
  private server: Server | undefined
  private ready: Promise<number> | undefined

  constructor(
    tools: readonly AgentTool[],
    /** Removes secrets from a tool's result, before the agent gets it. */
    private readonly clean: (text: string) => string = text => text,
  ) {
    this.add(tools)
  }
  add(tools: readonly AgentTool[]): void {
    for (const tool of tools) this.tools.set(tool.name, tool)
  }

  /** Returns the server's address and the key for a thread, in the form in which agents are told about MCP servers. */
  async describe(threadId: string): Promise<McpServer> {
    const port = await (this.ready ??= this.start())
    const key = this.keys.get(threadId) ?? randomBytes(24).toString('hex')
    this.keys.set(threadId, key)
    return {
      type: 'http',
      name: ownServerName(threadId),
      url: `http://127.0.0.1:${port}/mcp`,
      headers: [{ name: 'Authorization', value: `Bearer ${key}` }],
    }
  }
  private start(): Promise<number> {
    return new Promise((done, reject) => {
      const server = createServer((request, response) => void this.serve(request, response))
      this.server = server
      server.once('error', reject)
      server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port))
      server.unref()
    })
  }
  close(): void {
    this.server?.close()
    this.server?.closeAllConnections()
  }

  private findCaller({ headers }: IncomingMessage): string | null {
    const given = digest((headers.authorization ?? '').replace(/^Bearer /, ''))
    return [...this.keys].find(([, key]) => timingSafeEqual(digest(key), given))?.[0] ?? null
  }
  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const end = (status: number, body?: object) => {
      response.writeHead(status, { 'content-type': 'application/json' })
      response.end(body && JSON.stringify(body))
    }
    // Refuses requests with an Origin header, which only browsers send. No web page may use this server, even with a valid key.
    const callerId = request.headers.origin ? null : this.findCaller(request)
    if (callerId === null) return end(401)
    if (request.method !== 'POST') return end(405)
    try {
      const message = JSON.parse(await readBody(request)) as Message
      if (message.id === undefined || message.id === null) {
        if (message.method === 'notifications/cancelled')
          this.running.get(`${callerId} ${String(message.params?.requestId)}`)?.abort()
        return end(202)
      }
      const abort = new AbortController()
      const key = `${callerId} ${message.id}`
      this.running.set(key, abort)
      response.once('close', () => {
        abort.abort()
        if (this.running.get(key) === abort) this.running.delete(key)
      })
      end(200, { jsonrpc: '2.0', id: message.id, ...(await this.answer(callerId, message, abort.signal)) })
    } catch (error) {
      end(400, { jsonrpc: '2.0', id: null, error: { code: -32700, message: toErrorMessage(error) } })
    }
  }

  private async answer(
    callerId: string,
    { method, params = {} }: Message,
    signal: AbortSignal,
  ): Promise<object> {
    switch (method) {
      case 'initialize':
        if (LEAVES_OUT.test((params.clientInfo as { name?: string } | undefined)?.name ?? ''))
          this.choosy.add(callerId)
        else this.choosy.delete(callerId)
        return {
          result: {
            protocolVersion: params.protocolVersion ?? '2025-06-18',
            capabilities: { tools: {} },
            serverInfo: { name: 'orvo', version: APP_VERSION },
          },
        }
      case 'ping':
        return { result: {} }
      case 'tools/list':
        return {
          result: {
            tools: this.toolsOf(callerId).map(tool => ({
              name: tool.name,
              description: tool.description,
              inputSchema: { type: 'object', properties: tool.properties, required: tool.required ?? [] },
              ...(this.choosy.has(callerId) && { annotations: { readOnlyHint: onlyReads(tool) } }),
            })),
          },
        }
      case 'tools/call':
        return await this.call(callerId, params, signal)
      default:
        return { error: { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` } }
    }
  }
  private toolsOf(callerId: string): AgentTool[] {
    const ruleFor = this.rulesFor?.(callerId)
    return [...this.tools.values()].filter(
      tool => isOffered(tool, callerId) && ruleFor?.(tool.name) !== 'off',
    )
  }
  private async call(
    callerId: string,
    params: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<object> {
    const tool = this.tools.get(String(params.name))
    if (!tool || !isOffered(tool, callerId) || this.rulesFor?.(callerId)(tool.name) === 'off')
      return { error: { code: INVALID_PARAMS, message: 'There is no such tool.' } }
    try {
      const args = (params.arguments ?? {}) as Record<string, unknown>
      const missing = tool.required?.find(name => args[name] === undefined)
      if (missing) throw new Error(`"${missing}" is missing.`)
      requireKnownChoices(tool, args)
      this.onCall?.(callerId, tool.name, this.clean(JSON.stringify(args)))
      if ((await this.askFirst?.(callerId, tool, args)) === false)
        throw new Error('The person did not allow this.')
      const result = (await tool.run(callerId, args, signal)) ?? {}
      if (!onlyReads(tool)) this.onChanged?.(callerId, tool.name, args)
      const { content, output } = result instanceof ToolAnswer ? result : { content: [], output: result }
      const text = this.clean(JSON.stringify(output))
      const shown = content.map(block =>
        block.type === 'text' ? { ...block, text: this.clean(block.text) } : block,
      )
      return {
        result: {
          content: [{ type: 'text', text }, ...shown],
          structuredContent: JSON.parse(text) as unknown,
        },
      }
    } catch (error) {
      const text = this.clean(toErrorMessage(error))
      return { result: { content: [{ type: 'text', text }], isError: true } }
    }
  }
}
