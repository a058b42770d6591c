import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { BackendFrameReader, type HostFrame } from '@shared/backend-frames.ts'
import { type FailureReason, KnownError } from '@shared/errors.ts'
import { JsonText } from './runtime/json-text.ts'

interface Waiting {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer?: NodeJS.Timeout
  /** The result is only handed on. */
  asText: boolean
}
const MAX_LOGGED = 200
/** `data` are bytes that belong into the payload under this name. */
export type EventRelay = (event: string, payload: unknown, data?: Uint8Array) => void

/** The host's end of the line protocol with one backend process. */
export class SidecarRpcClient {
  private readonly waiting = new Map<string, Waiting>()
  private relay: EventRelay | null = null
  private hasEnded = false
  /** Somebody is about to hear an answer. What came after it is newer, and is told after it. */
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
          // When our own loop was held up, the answer may lie in the pipe: it is read before this runs.
          () =>
            setImmediate(() =>
              this.settle(id)?.reject(new Error(`${command} timed out after ${timeoutMs}ms`)),
            ),
          timeoutMs,
        )
      this.waiting.set(id, request)
      const frame: HostFrame = { id, kind: 'invoke', name: command, payload: payload ?? null }
      // A backend that no longer takes it is about to end, which is told to all that wait.
      this.process.stdin!.write(`${JSON.stringify(frame)}\n`)
    })
  }

  /** For frames that have no answer; lost when the process has ended. */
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
    // By then all that waited for it has run.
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
        request?.reject(new KnownError(String(frame.error), frame.reason as FailureReason))
      else request?.resolve(frame.result)
    } else {
      console.error('[sidecar] malformed stdout frame')
    }
  }

  /** The last line of a backend that was killed may be cut off. */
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
