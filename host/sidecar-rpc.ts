import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { BackendFrameReader, type HostFrame } from '@shared/backend-frames.ts'
import { type FailedReply, fromFailedReply } from '@shared/errors.ts'
import { JsonText } from './runtime/json-text.ts'

interface Waiting {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer?: NodeJS.Timeout
  /** The result is forwarded without parsing it. */
  asText: boolean
}
const MAX_LOGGED = 200
/** `data`: binary data that belongs to the payload under this name. */
export type EventRelay = (event: string, payload: unknown, data?: Uint8Array) => void

export class SidecarRpcClient {
  private readonly waiting = new Map<string, Waiting>()
  private relay: EventRelay | null = null
  private hasEnded = false
  /** A reply is being delivered. Later messages wait, so that they are handled after it. */
  private isAnswering = false
  private readonly later: [line: string, data?: Uint8Array][] = []

  constructor(private readonly process: ChildProcess) {
    const frames = new BackendFrameReader((line, data) => this.handleLine(line, data))
    process.stdout!.on('data', chunk => frames.push(chunk))
    process.stdout!.on('end', () => {
      this.hasEnded = true
      frames.end()
    })
    process.stdin!.on('error', () => {})
  }

  invoke(command: string, payload?: unknown, { timeoutMs = 0, asText = false } = {}): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!this.process.stdin!.writable) return reject(new Error('Sidecar is not running'))
      const id = randomUUID()
      const request: Waiting = { resolve, reject, asText }
      if (timeoutMs)
        request.timer = setTimeout(
          // If the host's event loop was blocked, the reply may be in the pipe and is read before this runs.
          () =>
            setImmediate(() =>
              this.settle(id)?.reject(new Error(`${command} timed out after ${timeoutMs}ms`)),
            ),
          timeoutMs,
        )
      this.waiting.set(id, request)
      const frame: HostFrame = { id, kind: 'invoke', name: command, payload: payload ?? null }
      // If the backend no longer reads, it is about to exit, which rejects all pending requests.
      this.process.stdin!.write(`${JSON.stringify(frame)}\n`)
    })
  }

  /** Sends a message without a reply; lost if the process has ended. */
  send(frame: HostFrame): void {
    if (this.process.stdin!.writable) this.process.stdin!.write(`${JSON.stringify(frame)}\n`)
  }

  onEvent(relay: EventRelay | null): void {
    this.relay = relay
  }

  failAllPending(error: Error): void {
    for (const id of this.waiting.keys()) this.settle(id)?.reject(error)
  }

  handleLine(line: string, data?: Uint8Array): void {
    if (this.isAnswering) this.later.push([line, data])
    else this.take(line, data)
  }
  private noteAnswer(): void {
    this.isAnswering = true
    // The messages that were held back are handled after the code that awaits the reply.
    queueMicrotask(() =>
      process.nextTick(() => {
        this.isAnswering = false
        while (!this.isAnswering && this.later.length) this.take(...this.later.shift()!)
      }),
    )
  }
  private take(line: string, data?: Uint8Array): void {
    const text = line.trim()
    if (!text) return
    if (this.handOn(text)) return
    let frame: Record<string, unknown>
    try {
      frame = JSON.parse(text) as Record<string, unknown>
    } catch {
      console.error('[sidecar] non-JSON stdout line:', text.slice(0, MAX_LOGGED))
      return
    }
    const isRecord = typeof frame === 'object' && frame !== null && !Array.isArray(frame)
    if (isRecord && frame.type === 'event' && typeof frame.event === 'string') {
      this.relay?.(frame.event, frame.payload, data)
    } else if (
      isRecord &&
      frame.type !== 'event' &&
      typeof frame.id === 'string' &&
      ('result' in frame || 'error' in frame)
    ) {
      const request = this.settle(frame.id)
      this.noteAnswer()
      if ('error' in frame)
        request?.reject(fromFailedReply({ ...(frame as unknown as FailedReply), error: String(frame.error) }))
      else request?.resolve(frame.result)
    } else {
      console.error('[sidecar] malformed stdout frame')
    }
  }

  /** Resolves a forwarded result without parsing. Not after the process has ended, as its last line may be truncated. */
  private handOn(text: string): boolean {
    const [head, id] = (!this.hasEnded && /^\{"id":"([^"\\]+)","result":/.exec(text)) || []
    if (!id || !this.waiting.get(id)?.asText) return false
    this.noteAnswer()
    this.settle(id)!.resolve(new JsonText(text.slice(head!.length, -1)))
    return true
  }
  private settle(id: string): Waiting | undefined {
    const request = this.waiting.get(id)
    this.waiting.delete(id)
    clearTimeout(request?.timer)
    return request
  }
}
