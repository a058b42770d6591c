import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { findRule } from '@system/browsers.mjs'
import type { Off } from '../types.ts'

export type Params = Record<string, unknown>
/** A message of the DevTools protocol. */
export interface Message {
  id?: number
  method?: string
  params?: Params
  sessionId?: string
  result?: Params
  error?: { code: number; message: string }
}

/** Protocol session of the browser, a window's page or an embedded page. */
export class BrowserSession {
  private readonly listeners = new Map<string, Set<(params: Params) => void>>()

  constructor(
    private readonly pipe: BrowserPipe,
    private readonly id?: string,
  ) {}

  send<T = Params>(method: string, params: Params = {}): Promise<T> {
    return new Promise((resolve, reject) =>
      this.pipe.forward({ method, params, sessionId: this.id }, ({ result, error }) => {
        if (error) reject(new Error(`${method}: ${error.message}`))
        else resolve(result as T)
      }),
    )
  }

  /** Sends a request that can only fail if its target is gone. */
  post(method: string, params: Params = {}): void {
    this.pipe.forward({ method, params, sessionId: this.id }, () => {})
  }

  on(method: string, listener: (params: Params) => void): Off {
    const listeners = this.listeners.get(method) ?? new Set()
    this.listeners.set(method, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  take({ method, params = {} }: Message): void {
    for (const listener of this.listeners.get(method!) ?? []) listener(params)
  }
}

export class BrowserPipe {
  readonly root = new BrowserSession(this)
  readonly exited: Promise<number | null>
  /** Receives each message first, in order; true keeps it from other listeners. */
  intercept: ((message: Message) => boolean) | null = null

  private readonly process: ChildProcess
  /** Without a window, a browser goes on when this process has ended, and blocks the next start. */
  private readonly killAtExit = () => this.kill()
  private readonly sessions = new Map<string, BrowserSession>()
  private readonly waiting = new Map<number, (answer: Message) => void>()
  private lastId = 0
  private rest: Buffer[] = []
  private ending: Message | null = null

  constructor(command: string, args: string[], options: { cwd: string; env: NodeJS.ProcessEnv }) {
    this.process = spawn(command, args, { ...options, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
    process.once('exit', this.killAtExit)
    let complaint = ''
    this.process.stderr!.on('data', chunk => {
      complaint = (complaint + chunk).slice(-2000)
      // The browser would go on with an empty window, without listening to us.
      if (findRule(complaint)) this.kill()
    })
    ;(this.process.stdio[4] as Readable).on('data', chunk => this.read(chunk))
    ;(this.process.stdio[3] as Writable).on('error', () => {})
    this.exited = new Promise(resolve => {
      const end = (code: number | null) => {
        process.off('exit', this.killAtExit)
        this.ending = { error: { code: 0, message: `The browser has ended. ${complaint.trim()}` } }
        for (const answered of this.waiting.values()) answered(this.ending)
        this.waiting.clear()
        resolve(code)
      }
      this.process.on('error', error => {
        complaint = error.message
        end(null)
      })
      this.process.on('exit', end)
    })
  }

  /** Called when the browser has a window. It then ends with this process by itself, and first stores what its pages have written. */
  noteWindow(): void {
    process.off('exit', this.killAtExit)
  }

  get pid(): number {
    return this.process.pid ?? 0
  }
  get hasEnded(): boolean {
    return this.ending !== null
  }

  /** Sends a request. `answered` is called synchronously by the reader, before any later message is handled. */
  forward(message: Message, answered: (answer: Message) => void): void {
    if (this.ending) return answered(this.ending)
    const id = ++this.lastId
    this.waiting.set(id, answered)
    ;(this.process.stdio[3] as Writable).write(`${JSON.stringify({ ...message, id })}\0`)
  }

  async attach(targetId: string): Promise<BrowserSession> {
    const { sessionId } = await this.root.send('Target.attachToTarget', { targetId, flatten: true })
    return this.session(String(sessionId))
  }
  session(id: string): BrowserSession {
    const session = this.sessions.get(id) ?? new BrowserSession(this, id)
    this.sessions.set(id, session)
    return session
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
    } else if (!this.intercept?.(message)) {
      const session = message.sessionId ? this.sessions.get(message.sessionId) : this.root
      session?.take(message)
      if (message.method === 'Target.detachedFromTarget')
        this.sessions.delete(String(message.params?.sessionId))
    }
  }
}
