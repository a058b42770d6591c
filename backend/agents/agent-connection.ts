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

export class AgentRefusal extends Error {
  constructor(
    readonly code: number,
    message: string,
    readonly data?: unknown,
  ) {
    super(message)
  }
}

/** Returns the reason why an agent has refused a request. Some agents name it only in the error's details. */
function readRefusal({ message, data }: NonNullable<Message['error']>): string {
  const { details, message: inner } = (typeof data === 'object' && data ? data : {}) as Record<
    string,
    unknown
  >
  const reason = [data, details, inner].find(text => typeof text === 'string' && text.trim()) as
    | string
    | undefined
  const told = typeof message === 'string' ? message.replace(/^internal error: (?=\S)/i, '') : ''
  const heading = told.trim() ? told : 'it gave no reason'
  const isComplete = !reason || heading.includes(reason)
  const isEmpty = /^internal error\.?$/i.test(heading)
  return isComplete ? heading : isEmpty ? reason : `${heading}: ${reason}`
}
export const AUTH_REQUIRED = -32000
const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603

/**
 * Replaces half characters, as at the end of a text that was cut off. Codex, for example, can't read a message with one, and never
 * answers it.
 */
const completeText = (_: string, value: unknown) =>
  typeof value === 'string' ? value.replace(/\p{Surrogate}/gu, '\uFFFD') : value

/** How long reading one agent's messages may block the backend at a time. */
const SLICE_MS = 8
const MAX_LINE = 64 * 1024 * 1024
/** If an agent sends more text than this within BURST_MS, reading from it pauses, so that other agents get their turn. */
const BURST = 1_000_000
const BURST_MS = 250

export interface ConnectionHandlers {
  request(method: string, params: unknown): Promise<unknown>
  notification(method: string, params: unknown): void
  /** Called when the agent has broken the protocol, so that none of its messages can be trusted any more. */
  fault(sentence: string): void
  /** Removes secrets, such as keys, from an error message. */
  clean(text: string): string
}

export type AgentWire = Pick<AgentConnection, 'request' | 'notify' | 'close' | 'whenRead'>

/**
 * Exchanges messages with an agent, by JSON-RPC over its standard input and output, one message per line. Messages are handled
 * strictly in order: the response to a prompt ends the turn, so earlier messages must not be handled after it.
 */
export class AgentConnection {
  private lastId = 0
  private readonly waiting = new Map<Id, { resolve(result: unknown): void; reject(error: Error): void }>()
  private closed: Error | undefined
  private lineLength = 0
  /** Lines that were received but not handled yet. */
  private lines: string[] = []
  private isReading = false
  private burst = { taken: 0, end: 0 }
  private onRead: (() => void) | undefined
  private readonly output: Writable
  private readonly handlers: ConnectionHandlers

  constructor(input: Readable, output: Writable, handlers: ConnectionHandlers) {
    this.output = output
    this.handlers = handlers
    const splitter = new LineSplitter(line => {
      this.lineLength = 0
      if (line.trim()) this.lines.push(line)
    })
    input.on('data', (chunk: Buffer) => {
      this.lineLength += chunk.length
      if (this.lineLength > MAX_LINE) return this.fail('sent a message that is too long')
      splitter.push(chunk)
      if (!this.isReading) this.read(input)
    })
    output.on('error', () => {})
  }

  /** Handles received lines, but not for longer than one slice of time. */
  private read(input: Readable): void {
    const start = performance.now()
    if (start >= this.burst.end) this.burst = { taken: 0, end: start + BURST_MS }
    const { burst } = this
    const mayGoOn = () => burst.taken < BURST && performance.now() < start + SLICE_MS
    let next = 0
    while (next < this.lines.length && !this.closed && mayGoOn()) {
      const line = this.lines[next++]!
      burst.taken += line.length
      this.take(line)
    }
    this.lines = this.closed ? [] : this.lines.slice(next)
    this.isReading = this.lines.length > 0
    if (this.isReading) {
      input.pause()
      if (burst.taken < BURST) setImmediate(() => this.read(input))
      else setTimeout(() => this.read(input), Math.max(0, burst.end - performance.now()))
      return
    }
    input.resume()
    this.onRead?.()
  }
  /** Calls `then` as soon as all received lines are handled. */
  whenRead(then: () => void): void {
    if (this.isReading) this.onRead = then
    else then()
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
  close(reason: Error): void {
    if (this.closed) return
    this.closed = reason
    for (const request of this.waiting.values()) request.reject(reason)
    this.waiting.clear()
  }

  private send(message: Message): void {
    if (!this.closed) this.output.write(`${JSON.stringify({ jsonrpc: '2.0', ...message }, completeText)}\n`)
  }
  private fail(what: string): void {
    if (!this.closed) this.handlers.fault(what)
  }

  private take(line: string): void {
    // Ignores lines that aren't JSON, because some agents print greetings or warnings. Only a broken JSON message means that
    // something was lost.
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
      // The error comes from the backend's own code and not from the agent. It is reported, and reading goes on.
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
    if (error)
      request.reject(new AgentRefusal(error.code, this.handlers.clean(readRefusal(error)), error.data))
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
