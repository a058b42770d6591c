import type { Readable, Writable } from 'node:stream'
import { LineSplitter } from '@shared/backend-frames.ts'

type Id = string | number
interface Message {
  id?: Id | null
  method?: string
  params?: unknown
  result?: unknown
  error?: { code: number; message: string; data?: unknown }
}

/** An agent's refusal of a request. */
export class AgentRefusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}
export const AUTH_REQUIRED = -32000
const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603

/** Other areas wait while the messages of one agent are read. */
const SLICE_MS = 8
const MAX_LINE = 64 * 1024 * 1024

export interface ConnectionHandlers {
  request(method: string, params: unknown): Promise<unknown>
  notification(method: string, params: unknown): void
  /** The agent broke the protocol in a way after which nothing it says can be relied on. */
  fault(sentence: string): void
  /** Applied to every line before anything reads it. */
  clean(line: string): string
}

/**
 * JSON-RPC over an agent's input and output, one message a line. Messages take effect in the order in which they
 * arrive: the answer to a prompt ends the turn, so nothing said before it may come after it.
 */
export class AgentConnection {
  private lastId = 0
  private readonly waiting = new Map<Id, { resolve(result: unknown): void; reject(error: Error): void }>()
  private closed: Error | undefined
  private lineLength = 0
  private readonly output: Writable
  private readonly handlers: ConnectionHandlers

  constructor(input: Readable, output: Writable, handlers: ConnectionHandlers) {
    this.output = output
    this.handlers = handlers
    const lines = new LineSplitter(line => {
      this.lineLength = 0
      if (!this.closed && line.trim()) this.take(handlers.clean(line))
    })
    let sliceStart = 0
    input.on('data', (chunk: Buffer) => {
      sliceStart ||= performance.now()
      this.lineLength += chunk.length
      if (this.lineLength > MAX_LINE) return this.fail('sent a message that is too long')
      lines.push(chunk)
      if (performance.now() - sliceStart < SLICE_MS) return
      input.pause()
      setImmediate(() => {
        sliceStart = 0
        input.resume()
      })
    })
    output.on('error', () => {})
  }

  request<Result>(method: string, params: unknown): Promise<Result> {
    return new Promise<Result>((resolve, reject) => {
      if (this.closed) return reject(this.closed)
      const id = this.lastId++
      this.waiting.set(id, { resolve: result => resolve(result as Result), reject })
      this.send({ id, method, params })
    })
  }
  notify(method: string, params: unknown): void {
    this.send({ method, params })
  }
  /** Fails all open requests. */
  close(reason: Error): void {
    if (this.closed) return
    this.closed = reason
    for (const request of this.waiting.values()) request.reject(reason)
    this.waiting.clear()
  }

  private send(message: Message): void {
    if (!this.closed) this.output.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  }
  private fail(what: string): void {
    if (!this.closed) this.handlers.fault(what)
  }

  private take(line: string): void {
    // Some agents greet or warn on their output; only a broken message means that something was lost.
    if (!line.trimStart().startsWith('{')) return
    let message: Message
    try {
      message = JSON.parse(line) as Message
    } catch {
      return this.fail('sent a message that could not be read')
    }
    const { id, method, params } = message
    try {
      if (method === undefined) this.settle(message)
      else if (id === undefined || id === null) this.handlers.notification(method, params)
      else void this.answer(id, method, params)
    } catch (error) {
      if (error instanceof TypeError) return this.fail('sent a message with parts missing')
      // The fault is ours; what the agent says next must still be heard.
      setImmediate(() => {
        throw error
      })
    }
  }
  private settle({ id, result, error }: Message): void {
    if (id === undefined || id === null) return this.fail('could not read what it was sent')
    const request = this.waiting.get(id)
    if (!request) return this.fail('answered a question that it was never asked')
    this.waiting.delete(id)
    if (error) request.reject(new AgentRefusal(error.code, String(error.message)))
    else request.resolve(result)
  }
  private async answer(id: Id, method: string, params: unknown): Promise<void> {
    try {
      this.send({ id, result: (await this.handlers.request(method, params)) ?? {} })
    } catch (error) {
      const code = error instanceof AgentRefusal ? error.code : INTERNAL_ERROR
      this.send({ id, error: { code, message: (error as Error).message } })
    }
  }
}

export const methodNotFound = (method: string): AgentRefusal =>
  new AgentRefusal(METHOD_NOT_FOUND, `Method not found: ${method}`)
