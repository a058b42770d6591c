import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'

export type Params = Record<string, unknown>
/** One message of the browser's protocol. */
export interface Message {
  id?: number
  method?: string
  params?: Params
  sessionId?: string
  result?: Params
  error?: { code: number; message: string }
}
type Listener = (params: Params, sessionId: string | undefined) => void

/** The browser process and the pipe through which it is driven. */
export class BrowserPipe {
  readonly exited: Promise<number | null>
  /** Sees each message from the browser first, in the pipe's order; true keeps it from everybody else. */
  intercept: ((message: Message) => boolean) | null = null

  private readonly process: ChildProcess
  private readonly waiting = new Map<number, (answer: Message) => void>()
  private readonly listeners = new Map<string, Set<Listener>>()
  private lastId = 0
  private rest: Buffer[] = []

  constructor(command: string, args: string[], env: NodeJS.ProcessEnv) {
    this.process = spawn(command, args, { env, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
    let complaint = ''
    this.process.stderr!.on('data', chunk => (complaint = (complaint + chunk).slice(-2000)))
    ;(this.process.stdio[4] as Readable).on('data', chunk => this.read(chunk))
    ;(this.process.stdio[3] as Writable).on('error', () => {})
    this.exited = new Promise(resolve => {
      this.process.on('error', error => {
        complaint = error.message
        resolve(null)
      })
      this.process.on('exit', code => resolve(code))
    })
    void this.exited.then(() => {
      const error = { code: 0, message: `The browser has ended. ${complaint.trim()}` }
      for (const answer of this.waiting.values()) answer({ error })
      this.waiting.clear()
    })
  }

  /** Sends a request whose answer is handed over inside the pipe's reader, before any later message is read. */
  forward(message: Message, answered: (answer: Message) => void): void {
    const id = ++this.lastId
    this.waiting.set(id, answered)
    ;(this.process.stdio[3] as Writable).write(`${JSON.stringify({ ...message, id })}\0`)
  }

  send<T = Params>(method: string, params: Params = {}, sessionId?: string): Promise<T> {
    return new Promise((resolve, reject) =>
      this.forward({ method, params, sessionId }, ({ result, error }) => {
        if (error) reject(new Error(`${method}: ${error.message}`))
        else resolve(result as T)
      }),
    )
  }

  /** For a request whose failure only means that its target is gone. */
  post(method: string, params: Params = {}, sessionId?: string): void {
    this.forward({ method, params, sessionId }, () => {})
  }

  on(method: string, listener: Listener): () => void {
    const listeners = this.listeners.get(method) ?? new Set()
    this.listeners.set(method, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  kill(): void {
    this.process.kill('SIGKILL')
  }

  private read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.rest, chunk.subarray(start, end)]).toString()
      this.rest = []
      start = end + 1
      this.take(JSON.parse(text) as Message)
    }
    if (start < chunk.length) this.rest.push(chunk.subarray(start))
  }

  private take(message: Message): void {
    if (message.id !== undefined) {
      const answered = this.waiting.get(message.id)
      this.waiting.delete(message.id)
      answered?.(message)
      return
    }
    if (this.intercept?.(message)) return
    for (const listener of this.listeners.get(message.method!) ?? [])
      listener(message.params ?? {}, message.sessionId)
  }
}
