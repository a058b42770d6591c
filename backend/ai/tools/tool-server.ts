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

/** Something that an agent can ask of this program. */
export interface AgentTool {
  name: string
  description: string
  /** JSON Schema of each argument; those named in `required` must be there. */
  properties: Record<string, object>
  required?: readonly string[]
  /** It changes nothing: agents that only look around have no others. Else its name tells. */
  readOnly?: boolean
  /** False for whom it isn't meant, or while the person doesn't want it. */
  isOffered?(callerId: string): boolean
  /** `signal` tells that the agent doesn't wait for the answer any longer. */
  run(callerId: string, args: Record<string, unknown>, signal?: AbortSignal): unknown
}
/** An answer that holds more than its record. */
export class ToolAnswer {
  constructor(
    readonly output: unknown,
    readonly content: readonly ToolContent[],
  ) {}
}
const READS = /^(find|get|list|read|search)_/
/**
 * Agents that, while they only look around, leave out every tool that doesn't say that it changes nothing. Others ask the
 * person for those that don't, but leave it to a model whether the rest is safe: they aren't told.
 */
const LEAVES_OUT = /^(gemini|qwen)/

interface Message {
  id?: string | number | null
  method?: string
  params?: Record<string, unknown>
}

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

/** Offers our tools to agents, over HTTP on this machine alone. Each thread has a key of its own. */
export class ToolServer {
  private readonly keys = new Map<string, string>()
  private readonly tools = new Map<string, AgentTool>()
  /** Callers that must be told which tools change nothing. */
  private readonly choosy = new Set<string>()
  /** What is being answered, by the caller and the request's own id. */
  private readonly running = new Map<string, AbortController>()
  /** By which rules the agent of a thread has our tools; all of them where nobody decides. */
  rulesFor: ((callerId: string) => (name: string) => AgentToolRule) | undefined
  /** Asks the person where they want to be asked; false when they said no. */
  askFirst: ((callerId: string, name: string, args: unknown) => Promise<boolean>) | undefined
  private server: Server | undefined
  private ready: Promise<number> | undefined

  constructor(
    tools: readonly AgentTool[],
    /** Takes secrets out of what is answered. */
    private readonly clean: (text: string) => string = text => text,
  ) {
    this.add(tools)
  }
  add(tools: readonly AgentTool[]): void {
    for (const tool of tools) this.tools.set(tool.name, tool)
  }

  /** How the agent of a thread reaches its tools. */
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
    // Nothing here is meant for a web page, whatever it knows.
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
            tools: this.toolsOf(callerId).map(
              ({ name, description, properties, readOnly = READS.test(name), required = [] }) => ({
                name,
                description,
                inputSchema: { type: 'object', properties, required },
                ...(this.choosy.has(callerId) && { annotations: { readOnlyHint: readOnly } }),
              }),
            ),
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
      if ((await this.askFirst?.(callerId, tool.name, args)) === false)
        throw new Error('The person did not allow this.')
      const result = (await tool.run(callerId, args, signal)) ?? {}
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
